/*
 * Reads a sequence from text and plays its elements one after another on a channel in place of the
 * microphone. start() takes the time and calls playNext(), which begins an element and sets the
 * timer for its end; onTimer() stops that element and begins the next. This goes on until the list
 * runs out, or from the front again when it repeats. mCurrent marks the element that has to be
 * stopped, so stopCurrent() does nothing between elements and the destructor can call it at any
 * point.
 */
#include "MoHSequenceCtl.h"

#include <algorithm>

#include "StreamLog.h"
#include "base/Clock.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"

namespace webrtc_recon {
namespace {

constexpr int kAttenuationDb = 10;

/// Cuts the text up to the next `separator` off, and that too.
std::string_view takeUpTo(std::string_view& text, std::string_view separator) {
    // Without a separator the word is the whole text and nothing remains, which is what ends the
    // loop in parse().
    const auto end = text.find(separator);
    const std::string_view word = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + separator.size());
    return word;
}

const char* nameOf(MoHSequenceCtl::Element::Kind kind) {
    return kind == MoHSequenceCtl::Element::Kind::Tone ? "DtmfTone" : "Silence";
}

// Negative numbers become 0: playNext() turns the length into an unsigned value, where -1 would be
// an endless wait.
int number(std::string_view text) {
    return std::max(0, resip::Data(text).toInt());
}

}  // namespace

// Each round cuts one element off the front. From "silence=500;tone=440,480,2000" the first takes
// a silence of 500 ms; the second splits "440,480,2000" at its commas into the frequencies 440 and
// 480 and a length of 2000 ms.
std::vector<MoHSequenceCtl::Element> MoHSequenceCtl::parse(std::string_view sequence) {
    std::vector<Element> elements;
    while (!sequence.empty()) {
        const std::string_view word = takeUpTo(sequence, ";");
        std::string_view value = word;
        const std::string_view keyword = takeUpTo(value, "=");
        if (!word.empty()) LOG_AT(Info, kStreamLog, "SetSequence: token = " << word);
        Element element;
        if (keyword == "anno") {
            element.kind = Element::Kind::Announcement;
            // Looks for the whole ",length=", so a file name may have commas and equals signs in
            // it, but no semicolon.
            element.file = takeUpTo(value, ",length=");
            element.ms = number(value);
        } else if (keyword == "tone") {
            element.kind = Element::Kind::Tone;
            element.tone1 = number(takeUpTo(value, ","));
            element.tone2 = number(takeUpTo(value, ","));
            element.ms = number(value);
        } else if (keyword == "silence") {
            // The kind is already Silence by default, and both frequencies stay 0.
            element.ms = number(value);
        } else {
            // An empty word, as between two semicolons, is passed over without a line in the log.
            if (!word.empty()) {
                LOG_AT(Info, kStreamLog, "SetSequence: unknown token " << word);
            }
            continue;
        }
        elements.push_back(std::move(element));
    }
    return elements;
}

// The check for repeating reads the member mElements, which is declared before mRepeat and so
// already filled; the parameter has been moved from by then. If no element lasted longer than 0
// ms, repeating would set off timers without a pause and without an end.
MoHSequenceCtl::MoHSequenceCtl(webrtc::VoEDtmf& dtmf, webrtc::VoEFile& file, int channel,
                               resip::Reactor& worker, std::vector<Element> elements, bool repeat)
    : mDtmf(dtmf),
      mFile(file),
      mChannel(channel),
      mElements(std::move(elements)),
      mRepeat(repeat && std::any_of(mElements.begin(), mElements.end(),
                                    [](const Element& element) { return element.ms > 0; })),
      mTimer(&worker) {
    if (mElements.empty()) LOG_AT(Info, kStreamLog, "StartSeq: Can't Start null size");
}

MoHSequenceCtl::~MoHSequenceCtl() {
    stopCurrent();
}

void MoHSequenceCtl::start() {
    // A due time other than 0 also serves as the mark that playing has begun.
    if (mDueMs != 0) return;
    mDueMs = resip::Clock::monoMs();
    playNext();
}

void MoHSequenceCtl::onTimer(unsigned short, void*) {
    stopCurrent();
    playNext();
}

void MoHSequenceCtl::playNext() {
    // An empty list never repeats, so it ends at the next check and no element is read.
    if (mNext == mElements.size() && mRepeat) mNext = 0;
    if (mNext == mElements.size()) {
        LOG_AT(Info, kStreamLog, "play_func: No tones more --> EXIT");
        return;
    }
    mCurrent = &mElements[mNext++];
    // Whatever is not a file goes out as a tone, a silence with both frequencies 0. If a tone
    // fails, the timer is set all the same and the sequence goes on after its length.
    if (mCurrent->kind == Element::Kind::Announcement) {
        LOG_AT(Info, kStreamLog, "AnnotationTone file name is  " << mCurrent->file);
        LOG_AT(Info, kStreamLog, "AnnotationTone play len = " << mCurrent->ms);
        mFile.StartPlayingFileAsMicrophone(mChannel, mCurrent->file.toString(), false, false);
    } else if (mDtmf.SendDtmfTone(mChannel, mCurrent->tone1, mCurrent->tone2, kAttenuationDb)) {
        LOG_AT(Err, kStreamLog, "Error playing " << nameOf(mCurrent->kind) << "!!!");
    }
    const std::uint64_t now = resip::Clock::monoMs();
    // Adds to the planned end, not to the present time. Started at 1000 with elements of 500 and
    // 2000 ms, the first is due at 1500; if its timer comes at 1520, the second is still due at
    // 3500 and waits 1980 ms. An end that has already passed waits 0.
    mDueMs += static_cast<std::uint64_t>(mCurrent->ms);
    mTimer.expires_from_now(static_cast<std::uint32_t>(mDueMs > now ? mDueMs - now : 0));
    mTimer.async_wait(this, 0, nullptr);
}

void MoHSequenceCtl::stopCurrent() {
    if (!mCurrent) return;
    // Cleared before the engine is called, so one element is not stopped twice.
    const Element::Kind kind = std::exchange(mCurrent, nullptr)->kind;
    if (kind == Element::Kind::Announcement) {
        if (mFile.StopPlayingFileAsMicrophone(mChannel) != 0) {
            LOG_AT(Warning, kStreamLog, "AnnotationTone error when stopping play annotation");
        }
    } else if (mDtmf.StopSendingDtmfTone(mChannel) != 0) {
        LOG_AT(Err, kStreamLog, "Error stopping " << nameOf(kind) << "!!!");
    }
}

}  // namespace webrtc_recon
