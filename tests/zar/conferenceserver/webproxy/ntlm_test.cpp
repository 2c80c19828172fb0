#include "zar/conferenceserver/webproxy/ntlm.h"

#include "base/bytes/hex.h"

namespace {

// The values of MS-NLMP, section 4.2.1.
const ZarCsWebProxyLogin kLogin{"Domain", "User", "Password"};
constexpr std::array<std::uint8_t, 8> kClientChallenge{0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa};

ZarBytes challenge(bool isExtended) {
  ZarBytes message{'N', 'T', 'L', 'M', 'S',  'S',  'P',  0,    2,    0,    0,    0,    0,    0,    0,    0,
                   0,   0,   0,   0,   0x33, 0x82, 0x02, 0x82, 0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
  if (isExtended) message[22] |= 0x08;
  message.resize(48);
  return message;
}

std::string answer(const ZarBytes& message, const ZarCsWebProxyLogin& login = kLogin) {
  const auto made = ZarCsWebProxyNtlmConstructAuthenticate(message, login, kClientChallenge);
  return made ? ZarHexEncode(*made) : "refused";
}

}  // namespace

TEST(Ntlm, MakesThePublishedResponses) {
  EXPECT_EQ(ZarHexEncode(ZarCsWebProxyNtlmConstructNegotiate()),
            "4e544c4d53535000"
            "01000000"
            "07820800"
            "0000000020000000"
            "0000000020000000");
  const std::string header =
      "4e544c4d53535000"
      "03000000"
      "1800180040000000"
      "1800180058000000"
      "0c000c0070000000"
      "080008007c000000"
      "0000000084000000"
      "0000000084000000"
      "05820800";
  const std::string names =
      "44006f006d00610069006e00"
      "5500730065007200";
  EXPECT_EQ(answer(challenge(false)), header + "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13" +
                                          "67c43011f30298a2ad35ece64f16331c44bdbed927841f94" + names);
  EXPECT_EQ(answer(challenge(true)), header + "aaaaaaaaaaaaaaaa00000000000000000000000000000000" +
                                         "7537f803ae367128ca458204bde7caf81e97ed2683267232" + names);
}

TEST(Ntlm, RefusesWhatItCannotAnswer) {
  const auto with = [](std::size_t at, std::uint8_t value) {
    auto message = challenge(true);
    message[at] = value;
    return message;
  };
  auto cut = challenge(true);
  cut.pop_back();
  EXPECT_EQ(answer(cut), "refused");
  EXPECT_EQ(answer(with(0, 'M')), "refused");
  EXPECT_EQ(answer(with(8, 3)), "refused");
  EXPECT_NE(answer(with(7, 1)), "refused");
  EXPECT_EQ(answer(challenge(true), {"", "u", ""}), "refused");
  EXPECT_EQ(answer(challenge(false), {"", "u", "fifteen letters"}), "refused");
  EXPECT_NE(answer(challenge(true), {"", "u", "fifteen letters"}), "refused");
  EXPECT_EQ(answer(challenge(true), {"", std::string(488, 'u'), "p"}).size(), 2 * 1088u);
  EXPECT_EQ(answer(challenge(true), {"d", std::string(488, 'u'), "p"}), "refused");
}

TEST(Ntlm, SplitsTheLogin) {
  for (const auto& [text, parts] : {std::pair{"user:pa:ss", "|user|pa:ss"},
                                    {"dom\\user:pw", "dom|user|pw"},
                                    {"us:er\\x", "|us|er\\x"},
                                    {"user", "refused"}}) {
    const auto login = ZarCsWebProxyLoginParse(text);
    EXPECT_EQ(login ? login->domain + '|' + login->user + '|' + login->password : "refused", parts);
  }
}
