// The five policies that an application may choose.
#include <boost/make_shared.hpp>

#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/layout/gridlayoutpolicies.h"
#include "src/videosubscriber/layout/mobilelayoutpolicies.h"

namespace ovra5 {
namespace {

using Policy = boost::shared_ptr<videoLayout::LayoutPolicy>;

// Before all others, so that an application may use the constants in its own static objects.
#define KT_FIRST __attribute__((init_priority(101)))
const Policy activeSpeaker KT_FIRST = boost::make_shared<videoLayout::ActiveSpeakerLayoutPolicy>();
const Policy flat KT_FIRST = boost::make_shared<videoLayout::FlatLayoutPolicy>();
const Policy fullFlat KT_FIRST = boost::make_shared<videoLayout::FullFlatLayoutPolicy>();
const Policy mobileFlat KT_FIRST = boost::make_shared<videoLayout::MobileFlatLayoutPolicy>();
const Policy mobileFullFlat KT_FIRST = boost::make_shared<videoLayout::MobileFullFlatLayoutPolicy>();

}  // namespace

const Policy& IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY = activeSpeaker;
const Policy& IVideoSubscriber::FLAT_LAYOUT_POLICY = flat;
const Policy& IVideoSubscriber::FULL_FLAT_LAYOUT_POLICY = fullFlat;
const Policy& IVideoSubscriber::Mobile_FLAT_LAYOUT_POLICY = mobileFlat;
const Policy& IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY = mobileFullFlat;

}  // namespace ovra5
