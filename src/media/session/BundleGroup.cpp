/*
 * Reads the BUNDLE group out of session descriptions and writes it into ours. The constructor
 * takes from our latest description those lines that still stand in a group, and later
 * descriptions are measured against them without changing them. For an answer, leavesFree is asked
 * about one line of the offer at a time; name comes when all lines of the answer are there, since
 * it may ask leavesFree about them again.
 */
#include "BundleGroup.h"

#include <algorithm>
#include <sstream>

namespace recon {

using resip::Data;
using resip::SdpMedium;
using resip::SdpSession;

namespace {

using Names = std::vector<Data>;

bool has(const Names& names, const Data& name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

Data nameOf(const SdpMedium& line) {
    return line.getFirstValue("mid");
}

Names groupOf(const SdpSession& session) {
    Names names;
    for (const Data& group : session.getValues("group")) {
        std::istringstream words(group.toString());
        std::string word;
        if (!(words >> word) || word != "BUNDLE") continue;
        while (words >> word) names.emplace_back(word);
    }
    return names;
}

/// Those `among` these names whose lines can share a way: reports need one with them.
Names bundled(const SdpSession& session, const Names& among) {
    Names names;
    for (const SdpMedium& line : session.media()) {
        const bool isAccepted = line.port != 0 && line.exists("rtcp-mux");
        if (isAccepted && has(among, nameOf(line))) names.push_back(nameOf(line));
    }
    return names;
}

void write(const Names& members, SdpSession& session) {
    if (members.empty()) return;
    Data group = "BUNDLE";
    for (const Data& name : members) group += " " + name;
    session.addAttribute("group", group);
}

}  // namespace

BundleGroup::BundleGroup(const resip::SdpContents* before) {
    if (!before) return;
    const auto lines = before->session().media();
    // Lines that all have port 0 decide nothing: the next answer is judged as if it were the
    // first.
    mIsDecided = std::any_of(lines.begin(), lines.end(), [](auto& line) { return line.port != 0; });
    mMembers = bundled(before->session(), groupOf(before->session()));
}

void BundleGroup::keep(SdpSession& offer) const {
    write(bundled(offer, mMembers), offer);
}

bool BundleGroup::sharesWay(const SdpSession& theirs, const SdpSession& accepted,
                            std::size_t index) {
    const auto lines = theirs.media();
    const auto way = lines[index].getValues("candidate");
    // A line without candidates shares with none; two empty lists would otherwise count as the
    // same way.
    for (std::size_t i = 0; i < index && !way.empty(); ++i) {
        const bool isUsed = lines[i].port != 0 && accepted.media()[i].port != 0;
        if (isUsed && lines[i].getValues("candidate") == way) return true;
    }
    return false;
}

bool BundleGroup::leavesFree(const SdpSession& offer, const SdpSession& answer,
                             std::size_t index) const {
    const SdpMedium& line = offer.media()[index];
    const Names group = groupOf(offer);
    if (!has(group, nameOf(line))) return true;
    const Names members = bundled(offer, mMembers);
    // Once a group stands, its members may go on, and other lines of the offer's group may not.
    if (!members.empty()) return has(members, nameOf(line));
    if (sharesWay(offer, answer, index)) return false;
    if (mIsDecided) return line.port != 0 || !line.exists("bundle-only");
    // With "max-bundle" the first line alone has candidates, and the others may have no port.
    const auto hasWay = [](const SdpMedium& one) { return one.exists("candidate"); };
    const auto lines = offer.media();
    // With candidates on audio alone, audio is free and video is not; with none on either line,
    // both are free.
    return !line.exists("bundle-only") &&
           (hasWay(line) || std::none_of(lines.begin(), lines.end(), hasWay));
}

void BundleGroup::name(const SdpSession& offer, SdpSession& answer, bool isOnly) const {
    if (mIsDecided) return keep(answer);
    bool isNeeded = isOnly;
    for (std::size_t i = 0; i < offer.media().size(); ++i) {
        isNeeded = isNeeded || !leavesFree(offer, answer, i);
    }
    const Names accepted = bundled(answer, groupOf(offer));
    // Two accepted lines in one group would promise the peer a way that they share, so a group is
    // written for exactly one.
    if (isNeeded && accepted.size() == 1) write(accepted, answer);
}

}  // namespace recon
