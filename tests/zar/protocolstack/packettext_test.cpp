#include "zar/protocolstack/packettext.h"

TEST(PacketText, ShowsNoSecrets) {
  struct Case {
    const char *text, *shown;
  };
  for (const Case& c : {
           Case{"<keys><salt>abc</salt><k>def</k><lifeTime>5</lifeTime></keys>",
                "<keys><salt>***</salt><k>***</k><lifeTime>5</lifeTime></keys>"},
           Case{"<s:key a=\"1>2\">x<![CDATA[<y>]]></s:key><key/>z", "<s:key a=\"1>2\">***</s:key><key/>z"},
           Case{"<credentials type='password' key = 'pw>d'/><x monkey=\"seen\"/>",
                "<credentials type='password' key = '***'/><x monkey=\"seen\"/>"},
           Case{"<regAck><uid>me</uid><atoken>t1</atoken><refreshToken>t2</refreshToken></regAck>",
                "<regAck><uid>me</uid><atoken>***</atoken><refreshToken>***</refreshToken></regAck>"},
           Case{"<command><auth>secret</auth><caps><comp><auth><method>SHA-1</method></auth></comp></caps></command>",
                "<command><auth>***</auth><caps><comp><auth><method>SHA-1</method></auth></comp></caps></command>"},
           Case{"<reply><authinfo algorithm=\"a\">secret</authinfo></reply>",
                "<reply><authinfo algorithm=\"a\">***</authinfo></reply>"},
           Case{"<!-- it's --><pw>s</pw><![CDATA[don't]]><k>s</k>",
                "<!-- it's --><pw>***</pw><![CDATA[don't]]><k>***</k>"},
           // Texts that break off, or that are no XML at all.
           Case{"<pw>half a secr", "<pw>***"},
           Case{"<cred key=\"half a secr", "<cred key=\"***"},
           Case{"</k></k><k>s</k>", "</k></k><k>***</k>"},
           Case{"<", "<"},
           Case{"plain", "plain"},
       })
    EXPECT_EQ(ZarPacketTextForLog(c.text), c.shown);
}

// Were each of them searched to the end of the text, this would run into the time limit of the test.
TEST(PacketText, PassesOverWhatOnlyLooksLikeEndTagsInLinearTime) {
  std::string text = "<k><![CDATA[";
  for (int i = 0; i < 500'000; ++i) text += "</";
  EXPECT_EQ(ZarPacketTextForLog(text + "]]></k>"), "<k>***</k>");
}
