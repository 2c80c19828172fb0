#pragma once

#include <memory>

#include <boost/shared_ptr.hpp>

namespace ovra5 {

class Clock;
class KtClient;
namespace translation {
class IMicrophones;
}

/// A client whose waiting goes by this clock, and whose live translation listens to these microphones or the system's.
boost::shared_ptr<KtClient> createClient(std::shared_ptr<Clock> clock,
                                         std::shared_ptr<translation::IMicrophones> microphones = {});

}  // namespace ovra5
