#include <algorithm>

#include "loopback/router/media/state.h"

namespace loopback {
namespace {

using namespace std::chrono_literals;
using State = MediaRouter::State;
using Wish = SourceWish::State;
using Viewers = std::map<const RoutedSource*, std::vector<Viewer>>;

constexpr double kSilence = -127;
constexpr double kQuietestSpeech = -60;
constexpr auto kShowRepetition = 200ms;

double loudness(const RoutedSource& source, ovra5::Clock::Time now) {
  return source.isVideo() || now - source.heard > 500ms ? kSilence : source.level;
}

void setWanted(RoutedSource& source, MediaClient& receiver, bool wanted) {
  source.subscriptions.at(&receiver).wanted = wanted;
}

// The pictures that it gets, with what it asks of each.
std::map<RoutedSource*, ZarShowRequest> routePictures(MediaClient& receiver, const std::vector<MediaClient*>& others) {
  std::map<RoutedSource*, ZarShowRequest> pictures;
  for (std::uint32_t place = 0; place < others.size(); ++place) {
    auto generation = receiver.generations.find(place);
    for (auto& source : others[place]->sources) {
      if (!source.isVideo()) continue;
      const SourceWish& wish = source.subscriptions.at(&receiver).wish;
      if (wish.state == Wish::On) pictures[&source] = wish.request.value_or(ZarShowRequest{});
      if (source.offered.type == ZAR_SOURCETYPE_InteractiveVideo && generation != receiver.generations.end()) {
        if (wish.state == Wish::Auto) pictures[&source] = generation->second;
        generation = receiver.generations.end();
      }
      setWanted(source, receiver, pictures.contains(&source));
    }
  }
  return pictures;
}

// Gives the bit rate of all that it hears.
std::uint32_t routeSound(MediaClient& receiver, const std::vector<MediaClient*>& others, ovra5::Clock::Time now) {
  std::vector<RoutedSource*> automatic;
  for (MediaClient* other : others) {
    for (auto& source : other->sources) {
      if (source.isVideo()) continue;
      if (const Wish wish = source.subscriptions.at(&receiver).wish.state; wish == Wish::Auto)
        automatic.push_back(&source);
      else
        setWanted(source, receiver, wish == Wish::On);
    }
  }
  std::ranges::stable_sort(automatic, std::greater{},
                           [&](const RoutedSource* source) { return loudness(*source, now); });
  for (std::size_t i = 0; i < automatic.size(); ++i) setWanted(*automatic[i], receiver, i < receiver.audioCount);

  std::uint32_t rate = 0;
  for (MediaClient* other : others)
    for (auto& source : other->sources)
      if (!source.isVideo() && source.subscriptions.at(&receiver).wanted) rate += source.bitRate.rate(now);
  return rate;
}

void routeReceiver(State& state, MediaClient& receiver, Viewers& viewers) {
  const auto others = state.othersOf(receiver);
  std::vector<std::string> selection;
  for (MediaClient* other : others) {
    selection.push_back(other->address);
    for (auto& source : other->sources)
      if (source.subscriptions.try_emplace(&receiver).second)
        ZarMediaConnectionAddLocalSource(receiver.connectionFor(source.offered.type), source.published());
  }
  if (std::exchange(receiver.selection, selection) != selection && state.settings.events.selection)
    state.events.post(
        [&tell = state.settings.events.selection, address = receiver.address, selection] { tell(address, selection); });

  const std::uint32_t sound = routeSound(receiver, others, state.now());
  const auto pictures = routePictures(receiver, others);
  const std::uint32_t bandwidth = std::min(ZarAbaGetSendRate(*receiver.aba).value_or(UINT32_MAX), receiver.bandwidth);
  std::vector<std::uint32_t> rates;
  for (const auto& [source, request] : pictures) rates.push_back(source->bitRate.rate(state.now()));
  const std::uint32_t each = bandwidthPerPicture(bandwidth - std::min(sound, bandwidth), rates);
  for (const auto& [source, request] : pictures) {
    viewers[source].push_back({request, each});
    // A source that is shown anew begins with a key frame by itself.
    const auto& show = source->show;
    if (!source->subscriptions.at(&receiver).from && show.message.enable && show.acknowledged &&
        state.now() - *show.sent > kShowRepetition)
      state.askForIntra(*source);
  }
}

// Repeats the show message until it is acknowledged.
void tellSender(RoutedSource& source, const ZarShowMessage& wanted, ovra5::Clock::Time now) {
  RoutedSource::Show& show = source.show;
  if (!wanted.enable)
    for (auto& [receiver, subscription] : source.subscriptions) subscription.from.reset();
  if (isWorthSending(show.message, wanted)) show = {wanted, static_cast<std::uint8_t>(show.sequence + 1), false};
  ZarMediaConnection& connection = source.sender.connectionFor(source.offered.type);
  if (show.acknowledged || (show.sent && now - *show.sent < kShowRepetition) ||
      !ZarMediaConnectionIsConnected(connection))
    return;
  show.sent = now;
  ZarRtcpSessionSendFeedback(ZarMediaConnectionGetRtcpSession(connection),
                             ZarRtcpPsfbAfbShow{kZarLocalRtcpSsrc, source.offered.stream().ssrc, show.sequence,
                                                ZarShowMessageWrite(show.message)});
}

}  // namespace

std::vector<MediaClient*> State::othersOf(const MediaClient& client) const {
  std::vector<MediaClient*> others;
  for (const auto& other : clients)
    if (client.conference && other->conference == client.conference && other.get() != &client)
      others.push_back(other.get());
  return others;
}

RoutedSource* State::findRouted(const MediaClient& receiver, std::uint32_t ssrc) {
  for (MediaClient* other : othersOf(receiver))
    for (auto& source : other->sources)
      if (source.routed.ssrc == ssrc) return &source;
  return nullptr;
}

void State::unsubscribe(RoutedSource& source, MediaClient& receiver) {
  if (source.subscriptions.erase(&receiver))
    ZarMediaConnectionRemoveLocalSource(receiver.connectionFor(source.offered.type), source.published());
}

void State::route(bool stopsUnseen) {
  Viewers viewers;
  for (const auto& client : clients) routeReceiver(*this, *client, viewers);
  for (const auto& client : clients) {
    for (auto& source : client->sources) {
      if (!source.isVideo())
        tellSender(source, {client->conference.has_value()}, now());
      else if (stopsUnseen || viewers.contains(&source))
        tellSender(source, combineViewers(viewers[&source]), now());
    }
  }
}

void State::findLoudest() {
  const auto time = now();
  const auto levelOf = [&](const MediaClient* client) {
    double level = kSilence;
    for (const auto& source : client->sources) level = std::max(level, loudness(source, time));
    return level;
  };
  for (auto next = clients.begin(); next != clients.end();) {
    const auto client = next++;
    const double level = levelOf(client->get());
    const bool loudest =
        level > kQuietestSpeech &&
        std::ranges::all_of(othersOf(**client), [&](const MediaClient* other) { return levelOf(other) < level; });
    if ((*client)->run.addFrame(loudest, time)) clients.splice(clients.begin(), clients, client);
  }
}

}  // namespace loopback
