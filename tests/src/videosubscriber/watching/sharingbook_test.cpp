#include "src/videosubscriber/watching/sharingbook.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/videosubscriber/watching/publishlistrequests.h"

namespace ovra5::core::conference {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Text = std::string;
using Share = SharingBook::Share;
using Kind = SharingVideo::Kind;

SharingVideo video(const Text& id, Kind kind = Kind::RemoteWindowShare) {
  return {kind, id, "participant:" + id + ";1"};
}
Share share(const Text& id, bool isSelf = false, SharingType type = SharingType::Application) {
  return {id, id, type, isSelf};
}
Share startedShare(const Text& id) {
  Share result = share(id);
  result.isFromStartSharing = true;
  return result;
}

/// "own"/"not own", "+id", "-id", "?" for what may no longer agree and "!" for a change of the view.
std::vector<Text> told(const SharingBook::News& news) {
  std::vector<Text> result;
  for (const SharingNews& each : news) {
    switch (each.what) {
      case SharingNews::What::OwnShare:
        result.push_back(each.share.isSelf ? "own" : "not own");
        break;
      case SharingNews::What::Started:
        result.push_back("+" + each.share.participantId);
        break;
      case SharingNews::What::Stopped:
        result.push_back("-" + each.share.participantId);
        break;
      case SharingNews::What::Recheck:
        result.push_back("?");
        break;
      case SharingNews::What::Changed:
        result.push_back("!");
        break;
    }
  }
  return result;
}

/// The videos in their order: each one in turn is taken away.
std::vector<Text> order(SharingBook book) {
  std::vector<Text> ids;
  while (const SharingVideo* front = book.front()) {
    ids.push_back(front->participantId);
    book.removeSharingVideo(Text(front->participantId));
  }
  return ids;
}

TEST(SharingBook, TheNewestVideoComesFirst) {
  SharingBook book;
  EXPECT_THAT(told(book.addSharingVideo(video("a"))), ElementsAre("?", "!"));
  EXPECT_THAT(told(book.addSharingVideo(video("b"))), ElementsAre("?", "!"));
  EXPECT_THAT(told(book.addSharingVideo(video("b", Kind::LocalMonitor))),
              IsEmpty());  // whatever it is, it is shown already
  EXPECT_EQ(book.front()->kind, Kind::RemoteWindowShare);
  EXPECT_THAT(told(book.addSharingVideo(video("a"))), ElementsAre("?", "!"));
  EXPECT_THAT(order(book), ElementsAre("a", "b"));
  EXPECT_THAT(told(book.removeSharingVideo("b")), ElementsAre("?"));  // it wasn't the one in view
  EXPECT_THAT(told(book.removeSharingVideo("a")), ElementsAre("?", "!"));
  EXPECT_THAT(told(book.removeSharingVideo("a")), IsEmpty());

  book.addSharingVideo(video("me", Kind::LocalWindowShare));
  book.addSharingVideo(video("a"));
  EXPECT_THAT(told(book.removeLocalSharingVideo()), ElementsAre("?"));
  EXPECT_THAT(order(book), ElementsAre("a"));
}

TEST(SharingBook, TheFirstListSortsTheVideosItNames) {
  SharingBook book;
  for (const char* id : {"b", "x", "a"}) book.addSharingVideo(video(id));
  book.applyCurrentPublishList({share("a"), share("b"), share("c")});
  EXPECT_THAT(order(book), ElementsAre("x", "a", "b"));

  book.addSharingVideo(video("c"));  // was announced in that list, and takes its place there
  book.addSharingVideo(video("y"));
  EXPECT_THAT(order(book), ElementsAre("y", "x", "a", "b", "c"));
  book.removeSharingVideo("b");
  book.addSharingVideo(video("b"));  // shared anew, so it is the first
  EXPECT_THAT(order(book), ElementsAre("b", "y", "x", "a", "c"));
  book.removeSharingVideo("a");
  book.applyCurrentPublishList({share("c"), share("a")});
  EXPECT_THAT(order(book), ElementsAre("b", "y", "x", "c"));

  book.forgetAnnouncements();
  EXPECT_FALSE(book.hasPublishList());
  book.applyCurrentPublishList({share("c"), share("x")});
  EXPECT_THAT(order(book), ElementsAre("b", "y", "c", "x"));
}

TEST(SharingBook, TellsWhatHasChanged) {
  SharingBook book;
  EXPECT_THAT(told(book.onSharingStarted(share("a"))), ElementsAre("not own", "+a", "!"));
  EXPECT_THAT(told(book.onSharingStarted(share("me", true))), ElementsAre("own", "+me", "!"));
  EXPECT_THAT(told(book.onSharingStarted(share("a"))),
              ElementsAre("not own", "+a", "!"));  // one share for each participant
  EXPECT_THAT(told(book.onSharingStopped("a")), ElementsAre("own", "-a", "!"));
  EXPECT_THAT(told(book.onSharingStopped("a")), IsEmpty());
  EXPECT_THAT(told(book.onSharingStopped("me")), ElementsAre("not own", "-me", "!"));

  // The own share that has just ended, and one whose pictures come later.
  EXPECT_THAT(told(book.applyCurrentPublishList({share("me", true), share("a")})), ElementsAre("not own", "+a", "!"));
  book.addSharingVideo(video("a"));
  book.addSharingVideo(video("b"));
  EXPECT_THAT(told(book.applyCurrentPublishList({share("b"), share("a")})), ElementsAre("not own", "+b", "!"));
  // The share is still announced though its video has ended: the old one is over, and a new one has begun.
  book.removeSharingVideo("a");
  EXPECT_THAT(told(book.applyCurrentPublishList({share("b"), share("a")})), ElementsAre("-a", "not own", "+a", "!"));
  book.removeSharingVideo("b");
  EXPECT_THAT(told(book.applyCurrentPublishList({share("a")})), ElementsAre("-b", "not own", "!"));
}

TEST(SharingBook, ConfirmsWhatMayBeShown) {
  SharingBook book;
  EXPECT_FALSE(book.isConfirmed("a"));
  book.addSharingVideo(video("a"));
  EXPECT_FALSE(book.isConfirmed("a"));  // not announced
  book.onSharingStarted(share("a"));
  EXPECT_TRUE(book.isConfirmed("a"));
  book.onSharingStopped("a");
  EXPECT_FALSE(book.isConfirmed("a"));

  book.onSharingStarted(share("b"));
  EXPECT_FALSE(book.isConfirmed("b"));  // no pictures
  book.addSharingVideo(video("b"));
  EXPECT_TRUE(book.isConfirmed("b"));
  book.applyCurrentPublishList({share("b", false, SharingType::ExApplication), share("a")});
  EXPECT_FALSE(book.isConfirmed("b"));  // an outside application shows it
  EXPECT_TRUE(book.isConfirmed("a"));
}

TEST(SharingBook, KnowsWhetherBothSidesAgree) {
  SharingBook book;
  EXPECT_EQ(book.pattern(), SharingBook::Pattern::NeitherExists);
  EXPECT_TRUE(book.isConsistent());
  book.addSharingVideo(video("a"));
  EXPECT_EQ(book.pattern(), SharingBook::Pattern::OnlyOneExists);
  EXPECT_FALSE(book.isConsistent());
  book.onSharingStarted(share("b"));
  EXPECT_EQ(book.pattern(), SharingBook::Pattern::DifferentSharers);
  EXPECT_FALSE(book.isConsistent());
  book.addSharingVideo(video("b"));
  EXPECT_EQ(book.pattern(), SharingBook::Pattern::SameSharer);
  EXPECT_TRUE(book.isConsistent());

  const auto nameOf = [](const Text& id) { return id == "a" ? std::optional<Text>("Alice") : std::nullopt; };
  book.addSharingVideo(video("stranger"));
  const auto list = book.buildPublishList(nameOf);
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[0].participantId, "b");
  EXPECT_EQ(list[1].displayName, "Alice");
}

TEST(SharingBook, AnnouncesAgainWhoseVideoHadGone) {
  SharingBook book;
  for (const char* id : {"a", "b"}) book.addSharingVideo(video(id));
  book.applyCurrentPublishList({share("a")});
  book.onSharingStarted(startedShare("b"));
  for (const char* id : {"a", "b"}) book.removeSharingVideo(id);
  EXPECT_THAT(told(book.reannounce()), ElementsAre("+a"));  // b was already reported when it started
  EXPECT_THAT(told(book.reannounce()), IsEmpty());
}

TEST(PublishListRequests, AskTenTimesAndThenGiveUp) {
  using enum PublishListRequests::Action;
  PublishListRequests requests;
  requests.begin();
  std::vector<int> sent;
  int tick = 0;
  for (auto action = Wait; action != Stop && tick < 1000;) {
    ++tick;
    action = requests.tick([] { return false; });
    if (action == Send) sent.push_back(tick);
  }
  EXPECT_THAT(sent, ElementsAre(1, 16, 31, 46, 61, 76, 91, 106, 121, 136));
  EXPECT_EQ(tick, 137);

  requests.begin();
  EXPECT_EQ(requests.tick([] { return false; }), Send);
  EXPECT_EQ(requests.tick([] { return false; }), Wait);
  EXPECT_EQ(requests.tick([] { return true; }), Agreed);
}

}  // namespace
}  // namespace ovra5::core::conference
