#pragma once

#include <orvane/PeerConnectionSettings.h>

#include <string>

namespace Orvane {
namespace PeerConnection {

/// {"mediaInfo":[...]}: what a completion URI hears of a description that was set.
std::string mediaInfoJson(const orv::vector<PeerConnectionMediaInfo>& media);

/// "Audio" and "SendRecv", as the log has them.
const char* shortName(MediaType type);
const char* shortName(MediaDirection direction);

}  // namespace PeerConnection
}  // namespace Orvane
