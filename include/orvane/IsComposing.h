#pragma once

namespace Orvane {
namespace IsComposing {

/// Whether somebody is typing, in every kind of chat.
enum IsComposingState : int {
    IsComposingState_Idle = 1,
    IsComposingState_Active = 2,
};

}  // namespace IsComposing
}  // namespace Orvane
