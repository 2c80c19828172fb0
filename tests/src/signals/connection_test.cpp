#include <gtest/gtest.h>

#include <boost/signals2/shared_connection_block.hpp>
#include <boost/signals2/signal.hpp>

#include "ktlite/signals.h"

using ovra5::signals::Connection;

TEST(SignalConnection, FollowsItsSlot) {
  boost::signals2::signal<void()> signal;
  int calls = 0;
  boost::signals2::connection raw = signal.connect([&] { ++calls; });
  Connection second = signal.connect([] {});
  const Connection none;
  Connection first(raw);
  {
    const Connection copy = first;  // its end leaves the slot alone
    EXPECT_TRUE(copy == first && copy != second && copy != none);
  }
  signal();
  EXPECT_EQ(calls, 1);
  EXPECT_TRUE(none < first && !(first < none) && (first < second) != (second < first));
  {
    const boost::signals2::shared_connection_block block(raw);
    EXPECT_TRUE(first.blocked() && first.connected() && !second.blocked());
  }
  EXPECT_FALSE(first.blocked());

  const Connection other = first;
  first.disconnect();
  for (const Connection* handle : {&std::as_const(first), &other, &none})
    EXPECT_TRUE(!handle->connected() && handle->blocked() && *handle == none && *handle < second);
  signal();
  EXPECT_EQ(calls, 1);
}

TEST(SignalConnection, MovesAndSwaps) {
  boost::signals2::signal<void()> signal;
  Connection live = signal.connect([] {}), none;
  live.swap(none);
  EXPECT_TRUE(none.connected() && !live.connected());
  live = std::move(none);
  EXPECT_TRUE(live.connected() && !none.connected());

  Connection taken(std::move(live));
  EXPECT_TRUE(taken.connected());
  EXPECT_TRUE(!live.connected() && live.blocked() && live == none);  // NOLINT: an empty handle, as any other
  live.disconnect();
  live = taken;
  signal.disconnect_all_slots();
  EXPECT_FALSE(live.connected());
}
