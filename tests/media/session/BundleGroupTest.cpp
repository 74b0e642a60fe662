#include "media/session/BundleGroup.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>

namespace recon {
namespace {

using resip::SdpContents;

/// "0c 1 2o 3x 4s | 0 1 2": lines by their names, the first with a candidate, the third for a group
/// alone, the fourth refused, the last with the candidate of all others with an "s"; and who is in
/// the group.
SdpContents describe(const std::string& text) {
    SdpContents description;
    const auto bar = text.find(" |");
    std::istringstream lines(text.substr(0, bar));
    for (std::string line; lines >> line;) {
        const bool isOpen = line.find_first_of("ox") == line.npos;
        resip::SdpMedium medium("audio", isOpen ? 9 : 0, "UDP/TLS/RTP/SAVPF");
        medium.addAttribute("mid", line.substr(0, 1));
        medium.addAttribute("rtcp-mux");
        if (line.find_first_of("cs") != line.npos) {
            const std::string port = line.ends_with('s') ? "7" : "400" + line.substr(0, 1);
            medium.addAttribute("candidate", "1 1 UDP 1 192.0.2.1 " + port + " typ host");
        }
        if (line.ends_with('o')) medium.addAttribute("bundle-only");
        description.session().addMedium(std::move(medium));
    }
    if (bar + 2 < text.size())
        description.session().addAttribute("group", "BUNDLE" + text.substr(bar + 2));
    return description;
}

TEST(BundleGroup, IsNamedOnlyToThoseWhoNeedIt) {
    struct Case {
        const char* before;  ///< our latest description; null: none
        const char* offer;
        bool isOnly;
        const char* answer;
    };
    for (const auto& c : std::initializer_list<Case>{
             {nullptr, "0c 1c | 0 1", false, "0 1 |"},
             {nullptr, "0 1 | 0 1", false, "0 1 |"},  // their candidates come later
             {nullptr, "0c | 0", false, "0 |"},
             {nullptr, "0c | 0", true, "0 | 0"},

             // "max-bundle" in chromium, and in firefox and GStreamer
             {nullptr, "0c 1 | 0 1", false, "0 1x | 0"},
             {nullptr, "0c 1o | 0 1", false, "0 1x | 0"},

             // Conference servers
             {nullptr, "0s 1s | 0 1", false, "0 1x | 0"},
             {"0 |", "0s 1s | 0 1", false, "0 1x |"},
             {"0x 1 | 1", "0s 1s | 0 1", false, "0x 1 | 1"},

             // A camera joins.
             {"0 |", "0c 1 | 0 1", false, "0 1 |"},
             {"0 | 0", "0c 1c | 0 1", false, "0 1x | 0"},
             {"0 1 | 0", "0c 1c | 0 1", false, "0 1x | 0"},  // ours
             {"0 | 0", "0x 1c | 1", false, "0x 1 |"},
         }) {
        const SdpContents before = describe(c.before ? c.before : " |");
        const SdpContents offer = describe(c.offer);
        const BundleGroup group(c.before ? &before : nullptr);
        SdpContents answer;
        std::string text;
        for (std::size_t i = 0; i < offer.session().media().size(); ++i) {
            auto line = offer.session().media()[i];
            if (!group.leavesFree(offer.session(), answer.session(), i)) line.port = 0;
            text += line.getFirstValue("mid").toString() + (line.port == 0 ? "x " : " ");
            answer.session().addMedium(std::move(line));
        }
        group.name(offer.session(), answer.session(), c.isOnly);
        const std::string named = answer.session().getFirstValue("group").toString();
        text += "|" + (named.empty() ? "" : named.substr(std::strlen("BUNDLE")));
        EXPECT_EQ(text, c.answer) << c.offer;
    }
}

}  // namespace
}  // namespace recon
