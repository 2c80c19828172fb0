#pragma once

#include <memory>

#include <boost/shared_ptr.hpp>

namespace ovra5 {

class Clock;
class KtClient;

/// A client whose waiting goes by this clock.
boost::shared_ptr<KtClient> createClient(std::shared_ptr<Clock> clock);

}  // namespace ovra5
