#include "zar/ice/binding.h"

#include "base/zartimer/timer.h"
#include "zar/ice/stun.h"

// Everything happens among the events of the connection, so there is no lock.
struct ZarStunBinding final : ZarReceiver {
  using Done = std::function<void(std::optional<ZarStunAnswer>)>;

  ZarStunBinding(std::shared_ptr<ZarConnection> connection, std::shared_ptr<ovra5::Clock> clock, Done done)
      : connection(std::move(connection)), clock(std::move(clock)), done(std::move(done)) {}

  void connected(int status) override {
    if (status != 0) return finish(std::nullopt);
    began = clock->now();
    transmit();
  }

  void received(std::string_view data) override {
    const auto arrival = clock->now();
    const auto answer = ZarStunRead(ZarAsBytes(data));
    if (!answer || !answer->isResponse() || answer->id != request.id) return;
    const auto mapped = answer->address(ZarStunAttribute::XorMappedAddress);
    finish(ZarStunAnswer{arrival - began, mapped ? mapped : answer->address(ZarStunAttribute::MappedAddress)});
  }

  void closed(int) override { finish(std::nullopt); }

  void transmit() {
    if (!done) return;
    if (sent == kZarStunTransmissions) return finish(std::nullopt);
    ZarTimerStart(*timer, ZarStunPatience(++sent));
    connection->send(ZarAsText(ZarStunWrite(request)));
  }

  void finish(std::optional<ZarStunAnswer> answer) {
    connection->close();
    if (const Done tell = std::exchange(done, nullptr)) tell(std::move(answer));
  }

  const std::shared_ptr<ZarConnection> connection;
  const std::shared_ptr<ovra5::Clock> clock;
  const ZarStunMessage request{.id = ZarStunTransactionIdGenerate()};
  Done done;  // empty once it has been called
  std::shared_ptr<ZarTimer> timer;
  ovra5::Clock::Time began;
  unsigned sent = 0;
};

std::shared_ptr<ZarStunBinding> ZarStunBindingStart(std::shared_ptr<ZarConnection> connection,
                                                    std::shared_ptr<ovra5::Clock> clock, ZarStunBinding::Done done) {
  const auto binding = std::make_shared<ZarStunBinding>(connection, clock, std::move(done));
  binding->timer = ZarTimerConstruct(clock, [connection = connection.get(), weak = std::weak_ptr(binding)] {
    // `connection` is still valid here: the binding's end waits for this callback before it releases the connection.
    connection->post([weak] {
      if (const auto self = weak.lock()) self->transmit();
    });
  });
  connection->start(binding);
  return binding;
}
