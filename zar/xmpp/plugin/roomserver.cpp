#include "zar/xmpp/plugin/roomserver.h"

#include "zar/xmpp/datetime.h"
#include "zar/xmpp/plugin/log.h"
#include "zar/xmpp/refusal.h"
#include "zar/xmpp/session/controltunnel.h"

namespace {

using Error = ZarXmppStanzaError;
using ChatType = ZarChatMessage::Type;

std::optional<ZarXmppHistoryRequest> readRequest(const ZarXmppMucHistoryQuery& query) {
  using Question = ZarXmppMucHistoryGetHistoryType;
  const auto* question = std::get_if<Question>(&query.request);
  if (!question) return std::nullopt;
  ZarXmppHistoryRequest request{.before = question->before.value_or(0), .after = question->after.value_or(0)};
  const auto* id = std::get_if<Question::kApexmessageid>(&question->apex);
  const auto* stamp = std::get_if<Question::kApextimestamp>(&question->apex);
  const auto time = stamp ? ZarXmppDateTimeRead(*stamp) : std::nullopt;
  if (!id && !time) return std::nullopt;
  request.isByTime = !id;
  request.apex = id ? *id : *time;
  return request;
}

ZarXmppMucHistoryItemType writeMessage(const std::string& room, const ZarXmppKeptMessage& message) {
  using Type = ZarXmppMucHistoryMessageType;
  ZarXmppMucHistoryItemType item{.messageid = message.id,
                                 .timestamp = ZarXmppDateTimeFormat(message.time),
                                 .from = message.nickname.empty() ? room : room + '/' + message.nickname,
                                 .type = message.type == ChatType::MediaStart  ? Type::mediastart
                                         : message.type == ChatType::MediaStop ? Type::mediastop
                                                                               : Type::chat,
                                 .body = message.text};
  if (!message.sender.empty()) item.ofrom = message.sender;
  return item;
}

}  // namespace

ZarXmppRoomServer::ZarXmppRoomServer(std::shared_ptr<ZarXmppStream> stream,
                                     std::shared_ptr<ZarCmcpSignalingStack> control)
    : stream_(std::move(stream)), control_(std::move(control)) {}

void ZarXmppRoomServer::setProviders(ZarXmppRoomProviders providers) {
  auto other = std::make_shared<const ZarXmppRoomProviders>(std::move(providers));
  const std::lock_guard guard(lock_);
  providers_.swap(other);
}

std::shared_ptr<const ZarXmppRoomProviders> ZarXmppRoomServer::providers() const {
  const std::lock_guard guard(lock_);
  return providers_;
}

void ZarXmppRoomServer::setConferenceListeners(ZarCmcpServerListeners listeners) {
  ZarCmcpSignalingStackSetListeners(*control_, std::move(listeners));
}

std::vector<std::string> ZarXmppRoomServer::features() const {
  const auto all = providers();
  std::vector<std::string> features;
  if (all->history) features.emplace_back(zar_xmpp_muchistory_xsd.xmlns);
  if (all->cursors) features.emplace_back(zar_xmpp_messagecursor_xsd.xmlns);
  if (all->searchForm) features.emplace_back(zar_xmpp_advancedsearch_xsd.xmlns);
  return features;
}

// ---- to a room

bool ZarXmppRoomServer::sendConference(const std::string& room, const std::string& reflector,
                                       const std::string& conferenceId,
                                       const std::vector<ZarXmppConferenceProperty>& properties) {
  const ZarXmppMucMediaConference conference{
      .reflector = reflector, .id = conferenceId, .prop = ZarXmppConferencePropertiesWrite(properties)};
  return stream_->request({.to = room, .type = ZarXmppIqAttrsType::set, .payload = conference}, [](const auto&) {});
}

bool ZarXmppRoomServer::sendMediaState(const std::string& room, std::uint32_t state) {
  if (state != 0) ZAR_XMPP_LOG(Warning, "Unexpected media state: %u", state);
  using Media = ZarXmppMucMediaStateAttrsMedia;
  const ZarXmppMucMediaState notice{.media = state == 0 ? Media::conferenceFailed : Media::enabled};
  return stream_->request({.to = room, .type = ZarXmppIqAttrsType::set, .payload = notice}, [](const auto&) {});
}

bool ZarXmppRoomServer::sendMessage(const std::string& room, ChatType type, const std::string& text) {
  using Subtype = ZarXmppMessageAttrsSubtype;
  ZarXmppMessage message{
      .to = room, .type = ZarXmppMessageAttrsType::groupchat, .extensions = {ZarXmppBody{.text = text}}};
  if (type == ChatType::MediaStart) message.subtype = Subtype::mediastart;
  if (type == ChatType::MediaStop) message.subtype = Subtype::mediastop;
  return stream_->send(message);
}

// ---- to whoever asks

bool ZarXmppRoomServer::queryReceived(const ZarXmppIq& request) {
  if (const auto* history = std::get_if<ZarXmppMucHistoryQuery>(&request.payload))
    return answerHistory(request, *history);
  if (const auto* cursors = std::get_if<ZarXmppMessageCursorQuery>(&request.payload))
    return answerCursors(request, *cursors);
  const auto* search = std::get_if<ZarXmppAdvancedSearchQuery>(&request.payload);
  return search && answerSearch(request, *search);
}

template <class Value, class Write>
bool ZarXmppRoomServer::answer(const ZarXmppIq& request, const ZarXmppProvided<Value>& provided, Write write) {
  if (const auto* refusal = std::get_if<Error>(&provided)) return stream_->refuse(request, *refusal);
  return stream_->reply(request, write(std::get<Value>(provided)));
}

bool ZarXmppRoomServer::answerHistory(const ZarXmppIq& request, const ZarXmppMucHistoryQuery& query) {
  const auto all = providers();
  if (!all->history) return false;
  const auto question = readRequest(query);
  if (!question) return stream_->refuse(request, ZarXmppRefusal<Error::kBadRequest>());
  const std::string room = request.to.value_or("");
  return answer(request, all->history(room, request.from.value_or(""), *question),
                [&](const ZarXmppKeptMessages& kept) {
                  ZarXmppMucHistoryHistoryType history{.count = kept.count};
                  for (const auto& message : kept.messages) history.item.push_back(writeMessage(room, message));
                  return ZarXmppMucHistoryQuery{.request = std::move(history)};
                });
}

bool ZarXmppRoomServer::answerCursors(const ZarXmppIq& request, const ZarXmppMessageCursorQuery& query) {
  const auto all = providers();
  if (!all->cursors) return false;
  const auto* question = std::get_if<ZarXmppMessageCursorGetCursorType>(&query.request);
  if (!question) return stream_->refuse(request, ZarXmppRefusal<Error::kBadRequest>());
  auto provided = all->cursors(request.to.value_or(""), request.from.value_or(""), question->participant);
  // The answer must hold at least one cursor.
  if (const auto* none = std::get_if<ZarXmppRoomHistory::Cursors>(&provided); none && none->empty())
    provided = ZarXmppRefusal<Error::kItemNotFound>();
  return answer(request, provided, [](const ZarXmppRoomHistory::Cursors& cursors) {
    ZarXmppMessageCursorCursorPosType positions;
    for (const auto& [participant, position] : cursors)
      positions.participantpos.push_back({.participant = participant, .pos = position});
    return ZarXmppMessageCursorQuery{.request = std::move(positions)};
  });
}

bool ZarXmppRoomServer::answerSearch(const ZarXmppIq& request, const ZarXmppAdvancedSearchQuery& query) {
  using Query = ZarXmppAdvancedSearchQuery;
  const auto all = providers();
  const std::string to = request.to.value_or(""), from = request.from.value_or("");
  if (const auto* fields = std::get_if<ZarXmppAdvancedSearchGetFieldsType>(&query.request)) {
    if (!all->searchForm) return false;
    auto provided = all->searchForm(to, from, static_cast<ZarSearchType>(fields->searchtype));
    const auto* form = std::get_if<ZarSearchForm>(&provided);
    // A form that lacks one of these lists means that this kind of search isn't offered.
    if (form && (form->searchFields.empty() || form->returnFields.empty() || form->orderbyFields.empty()))
      provided = ZarXmppRefusal<Error::kFeatureNotImplemented>();
    return answer(request, provided, [](const ZarSearchForm& found) { return Query{ZarSearchFormWrite(found)}; });
  }
  const auto* search = std::get_if<ZarXmppAdvancedSearchSearchType>(&query.request);
  if (!search) return stream_->refuse(request, ZarXmppRefusal<Error::kBadRequest>());
  if (!all->search) return false;
  const ZarSearchRequest question{.serviceAddress = to,
                                  .find = search->find,
                                  .returnFields = search->return_.returnfield,
                                  .orderby = search->return_.orderby,
                                  .searchType = static_cast<ZarSearchType>(search->searchtype)};
  const ZarXmppSearchPage page{search->return_.offset, search->return_.max};
  return answer(request, all->search(to, from, question, page), [](const ZarSearchResult& found) {
    ZarXmppAdvancedSearchResultType result{.count = found.count, .record = found.records};
    if (!found.reported.empty()) result.reported.emplace().fielddescription = found.reported;
    return Query{std::move(result)};
  });
}

// ---- conferences

bool ZarXmppRoomServer::controlReceived(const ZarXmppIq& request) {
  if (!std::holds_alternative<ZarCmcpCommands>(request.payload)) return false;
  const auto tunnel = tunnelOf({request.from.value_or(""), request.to.value_or("")});
  return tunnel->receive(request) || ZarXmppControlTunnelDisown(*stream_, request);
}

std::shared_ptr<ZarCmcpConferenceController> ZarXmppRoomServer::createConferenceCreator(
    const std::string& address, ZarCmcpControllerListener listener) {
  if (stream_->address().empty()) return nullptr;  // the answers would find no tunnel
  return ZarCmcpSignalingStackCreateConferenceCreator(*control_, tunnelOf({address, stream_->address()}),
                                                      std::move(listener));
}

std::shared_ptr<ZarCmcpClientSubscriber> ZarXmppRoomServer::subscribe(const std::string& address,
                                                                      const std::string& package,
                                                                      const std::vector<std::string>& resources,
                                                                      ZarCmcpNotificationListener listener) {
  if (stream_->address().empty()) return nullptr;
  return ZarCmcpSignalingStackCreateClientSubscription(*control_, tunnelOf({address, stream_->address()}), package,
                                                       resources, std::move(listener));
}

std::shared_ptr<ZarXmppControlTunnel> ZarXmppRoomServer::tunnelOf(const Ends& ends) {
  const std::lock_guard guard(lock_);
  std::erase_if(tunnels_, [](const auto& one) { return one.second.expired(); });
  auto tunnel = tunnels_[ends].lock();
  if (!tunnel) tunnels_[ends] = tunnel = ZarXmppControlTunnelConstruct(stream_, control_, ends.first, ends.second);
  return tunnel;
}
