#include "tests/kit/squid.h"

#include "tests/kit/recordingreceiver.h"
#include "tests/zar/portal/session/fixture.h"

namespace test {
namespace {

TEST_F(PortalTest, SignsInThroughAnotherMakersProxy) {
  const Squid squid(Squid::Scheme::Basic);
  const StackLog log;
  for (const auto& [user, password, result] : {std::tuple<const char*, const char*, const char*>{"", "", "login 1047"},
                                               {Squid::kUser, "wrong", "login 1047"},
                                               {Squid::kUser, Squid::kPassword, "login 200"}}) {
    session = nullptr;
    settings.webProxy = {"127.0.0.1", squid.port(), user, password};
    EXPECT_EQ(logIn(), result) << password << '\n' << log.text();
  }
}

}  // namespace
}  // namespace test
