#include <orvane/AudioExt.h>

namespace Orvane {
namespace Media {

AudioExt* AudioExt::getInterface(MediaManager*) { return nullptr; }

}  // namespace Media
}  // namespace Orvane
