// Any bytes as the reply to an action of each kind raise exactly one signal.
#include <cstdlib>

#include "ktlite/dovanportal.h"
#include "src/dovanportal/request.h"
#include "tests/src/dovanportal/noclient.h"

namespace {

using namespace ovra5::core::dovanportal::user;

/// A request that is answered again and again: making one takes longer than reading a reply.
class Answered {
 public:
  template <class Action>
  explicit Answered(Action action) {
    const auto count = [this](auto&, long, const auto&) { ++signals_; };
    action.connectCompleteSignal(count);
    action.connectApiErrorSignal(count);
    action.connectParseErrorSignal(count);
    request_ = action.release();
  }

  int signalsFor(const std::string& body) {
    test::NoClient client;
    signals_ = 0;
    request_->onResponse(client, 200, body);
    return signals_;
  }

 private:
  std::unique_ptr<ovra5::core::network::utilities::WebServiceRequest> request_;
  int signals_ = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static Answered requests[] = {
      Answered(ActionLoginWithAccount("", "", "", "")),
      Answered(ActionLoginWithPinCode("", "")),
      Answered(ActionUpdate("")),
      Answered(ActionGetRoomList("")),
      Answered(ActionGetRoomStatus("", {})),
      Answered(ActionGetCountryList()),
      Answered(ActionGetBoxPlan("")),
      Answered(meeting::ActionStart("", "")),
      Answered(meeting::ActionGetRegionList("", "")),
      Answered(meeting::ActionGetDialinNumberList("", "")),
      Answered(addressbook::ActionGetVideoConfList("")),
      Answered(box::ActionGetBoxConfiguration("", "")),
  };
  const std::string body(data, data + size);
  for (auto& request : requests)
    if (request.signalsFor(body) != 1) std::abort();
  return 0;
}
