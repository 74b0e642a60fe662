/*
 * Turns enumeration values into the words of the service and back. Each specialization supplies a
 * list, and both function templates do plain arithmetic on it: the word at index i belongs to the
 * value `first` + i. The order of a list is therefore part of the mapping and must follow the
 * consecutive values of its enumeration.
 */
#pragma once

#include <orvane/DovrinConference.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

namespace Orvane::DOVRIN::Conference {

/// How the service calls the values of an enumeration, from `first` on; `other` stands for all that
/// has no word, in both directions.
template <typename Enum>
struct Words;

template <>
struct Words<ParticipantType> {
    static constexpr auto first = ParticipantType_Unknown;
    static constexpr auto other = ParticipantType_Unknown;
    static constexpr const char* list[] = {"UNKNOWN",      "DIAL_IN",     "WEB",
                                           "VELK_DESKTOP", "VELK_MOBILE", "VELK_TABLET"};
};

template <>
struct Words<CallStatus> {
    static constexpr auto first = CallStatus_InConference;
    static constexpr auto other = CallStatus_Unknown;
    static constexpr const char* list[] = {"IN_CONFERENCE", "ENDED", "LOCKED_OUT", "KICKED"};
};

template <>
struct Words<VideoLayout> {
    static constexpr auto first = VideoLayout_Grid;
    static constexpr auto other = VideoLayout_Focus;
    static constexpr const char* list[] = {"grid", "focus", "ribbon", "townhall"};
};

// Position decides, not size: "848x480" at index 12 stands for the value `first` + 12, so sorting
// this list would shift the meaning of its words.
template <>
struct Words<VideoResolutionType> {
    static constexpr auto first = VideoResolution_640x400;
    static constexpr auto other = VideoResolution_1280x720;
    static constexpr const char* list[] = {
        "640x400",   "640x480",  "800x600",   "1024x576",  "1024x768",  "1280x720", "1280x960",
        "1440x1080", "1600x900", "1600x1200", "1920x1080", "1920x1440", "848x480",  "854x480"};
};

template <>
struct Words<ErrorCode> {
    static constexpr auto first = ErrorCode_UnknownCommand;
    static constexpr auto other = ErrorCode_Unknown;
    static constexpr const char* list[] = {
        "UNKNOWN_COMMAND",
        "UNAUTHENTICATED",
        "LOGIN_FAILED",
        "LOCKED_OUT",
        "SERVER_UNEXPECTED_ERROR",
        "SERVER_CONFIGURATION_ERROR",
        "SERVER_DATABASE_PERSIST_ERROR",
        "INVALID_REQUEST",
        "MODERATOR_ONLY",
        "CONFERENCE_NOT_FOUND",
        "CONFERENCE_NOT_ACTIVE",
        "NO_BRIDGES_AVAILABLE",
        "PARTICIPANT_NOT_FOUND",
        "PIN_REQUIRED",
        "CONFERENCE_LOCKED",
        "TOO_MANY_PARTICIPANTS",
    };
};

// Compares whole words, in exact case. An unknown word gives nullopt and not `other`, so the
// caller decides what to fall back on. "ribbon" stands at index 2 and gives VideoLayout_Grid + 2.
template <typename Enum>
std::optional<Enum> fromWord(std::string_view word) {
    // The projection makes a view of each pointer, so that texts are compared and not addresses.
    const auto found = std::ranges::find(Words<Enum>::list, word,
                                         [](const char* one) { return std::string_view(one); });
    if (found == std::end(Words<Enum>::list)) return std::nullopt;
    return static_cast<Enum>(Words<Enum>::first + (found - std::begin(Words<Enum>::list)));
}

template <typename Enum>
const char* toWord(Enum value) {
    static_assert(Words<Enum>::other - Words<Enum>::first < std::ssize(Words<Enum>::list));
    // Negative for a value below `first`, hence the test against 0 as well as against the size.
    const int index = value - Words<Enum>::first;
    const bool hasWord = index >= 0 && index < std::ssize(Words<Enum>::list);
    return Words<Enum>::list[hasWord ? index : Words<Enum>::other - Words<Enum>::first];
}

}  // namespace Orvane::DOVRIN::Conference
