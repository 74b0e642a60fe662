/*
 * Tests the choice of a sending rate and of a picture size in simulated time. NarrowLine steps a
 * SendBudget millisecond by millisecond: it asks what may leave, puts the packets through a queue
 * that drains at the line's rate, and reports loss and delay back. Clock, queue and budget carry
 * over from one run to the next, so tests describe a changing line by a row of runs.
 */
#include "media/engine/video/SendBudget.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "media/engine/video/SizeChoice.h"

namespace webrtc {
namespace {

constexpr int kWayMs = 10, kPacket = 1000;

/// A line with a queue, a peer that reports and asks for what is missing, and pictures that take
/// what they may. Its time is not ours.
class NarrowLine {
public:
    NarrowLine(double loss, int queueMs, int reportMs)
        : mLoss(loss), mQueueMs(queueMs), mReportMs(reportMs) {
        mBudget.setLimits(SendRate::usual(1280, 720));
    }

    struct Outcome {
        int target = 0;  // kbit/s
        double overflowed = 0;
    };
    /// What became of the last half of so many seconds. With 0 kbit/s the line is away.
    Outcome run(int kbps, int seconds) {
        // With 30 seconds the counts are cleared after 15, so the share that overflowed leaves out
        // the time in which the budget was still settling.
        const std::int64_t endMs = mNowMs + 1000 * seconds, halfMs = mNowMs + 500 * seconds;
        for (; mNowMs < endMs; ++mNowMs) {
            if (mNowMs == halfMs) mSent = mOverflowed = 0;
            // One kbit/s is one bit per millisecond: 1500 kbit/s take 187.5 bytes out in each
            // step, and with 0 the queue stands still.
            mQueued = std::max(mQueued - kbps / 8.0, 0.0);
            // A new picture is added only when less than one packet is left of those before, so no
            // backlog grows while the budget holds packets back. At 800,000 bit/s it adds 3.3
            // packets.
            if (mNowMs % 33 == 0 && mPictures < 1) {
                mPictures += mBudget.pictureRate(mNowMs) / 8.0 * 0.033 / kPacket;
            }
            for (; mPictures >= 1 && mBudget.pictureWaitMs(mNowMs) == 0; --mPictures) {
                mBudget.sentPicture(kPacket, mNowMs);
                ++mSentLast;
                if (pass(kbps)) {
                    mComing.push_back({mNowMs + waitMs(kbps), mSentLast});
                } else {
                    mMissing.push_back(mNowMs + 2 * kWayMs + mQueueMs);
                }
            }
            // Each entry gets the same delay, so the times are in order and the front is enough to
            // look at. A repeat that fails goes to the back with a later time, which also ends
            // this loop while the line is away.
            while (!mMissing.empty() && mMissing.front() <= mNowMs && mBudget.mayRepeat(mNowMs)) {
                mMissing.pop_front();
                mBudget.repeated(kPacket, mNowMs);
                if (!pass(kbps)) mMissing.push_back(mNowMs + 2 * kWayMs + mQueueMs);
            }
            if (mNowMs % mReportMs == 0) report(kbps);
        }
        return {mBudget.target(mNowMs) / 1000, double(mOverflowed) / std::max(mSent, 1)};
    }

    double queueMs(int kbps) const { return mQueued / (kbps / 8.0); }

private:
    bool pass(int kbps) {
        if (kbps == 0) return false;
        ++mSent;
        // At 1500 kbit/s and 200 ms the queue is full above 37,500 bytes. The level is tested
        // before the packet is added, so it may end one packet higher.
        const bool isFull = mQueued > kbps / 8.0 * mQueueMs;
        mOverflowed += isFull;
        const bool isLost = isFull || std::uniform_real_distribution<>()(mRandom) < mLoss;
        if (!isFull) mQueued += kPacket + 60;
        return !isLost;
    }
    // Both ways, 20 ms, and the time the queue needs to drain. It divides by kbps, so callers rule
    // out 0 first: run() by a pass() that succeeded, report() by returning early.
    std::int64_t waitMs(int kbps) const {
        return 2 * kWayMs + static_cast<std::int64_t>(mQueued / (kbps / 8.0));
    }
    void report(int kbps) {
        if (kbps == 0) return;
        const std::uint32_t before = mHighest;
        int came = 0;
        for (; !mComing.empty() && mComing.front().atMs <= mNowMs; mComing.pop_front(), ++came) {
            mHighest = mComing.front().number;
        }
        const int sent = static_cast<int>(mHighest - before);
        ReportBlock block;
        block.extendedMax = mHighest;
        // In 256ths: if the number rose by 10 and 8 came, 256 * 2 / 10 gives 51. A loss counts
        // only once a later packet has come, and repeats never enter mComing, so they do not lower
        // the share.
        block.fractionLost = static_cast<std::uint16_t>(256 * (sent - came) / std::max(sent, 1));
        block.rttMs = waitMs(kbps);
        mBudget.reported(block, mNowMs);
    }

    struct Coming {
        std::int64_t atMs;
        std::uint32_t number;
    };

    const double mLoss;
    const int mQueueMs, mReportMs;
    SendBudget mBudget;
    std::mt19937 mRandom{1};
    std::int64_t mNowMs = 1;
    double mQueued = 0, mPictures = 0;
    std::deque<std::int64_t> mMissing;
    std::deque<Coming> mComing;
    std::uint32_t mSentLast = 0, mHighest = 0;
    int mSent = 0, mOverflowed = 0;
};

TEST(SendBudget, FitsIntoItsLine) {
    const struct {
        const char* line;
        double loss;
        std::vector<int> kbps;
        int least, most;
        int queueMs = 200, reportMs = 500;
    } cases[] = {
        {"wide", 0, {10'000}, 1900, 2048},
        {"narrow", 0, {1500}, 900, 1550},
        {"narrower than the least that was wanted", 0, {300}, 150, 330},
        {"it becomes narrow", 0, {3000, 700}, 400, 720},
        {"it becomes wide again", 0, {700, 3000}, 1500, 2048},
        {"it loses packets, but not for want of room", 0.2, {10'000}, 1500, 2048},
        {"both", 0.05, {1000}, 500, 1050},
        {"full from the start, and told of late", 0, {200, 200}, 50, 205, 1000, 5000},
        {"a long queue", 0, {200}, 50, 205, 1000, 1000},
        {"it loses packets, and tells of it late", 0.2, {10'000, 10'000}, 1500, 2048, 200, 5000},
    };
    for (const auto& c : cases) {
        NarrowLine line(c.loss, c.queueMs, c.reportMs);
        NarrowLine::Outcome outcome;
        for (const int kbps : c.kbps) outcome = line.run(kbps, 30);
        EXPECT_GE(outcome.target, c.least) << c.line;
        EXPECT_LE(outcome.target, c.most) << c.line;
        EXPECT_LT(outcome.overflowed, 0.01) << c.line;
    }
}

TEST(SendBudget, ComesBackSoonAfterTheLineWasAway) {
    for (const int reportMs : {250, 1000}) {
        NarrowLine line(0, 200, reportMs);
        line.run(10'000, 30);
        line.run(0, 3);
        EXPECT_GT(line.run(10'000, 5).target, 1200) << reportMs;
    }
}

TEST(SendBudget, BeginsWithoutFillingALongQueue) {
    constexpr int kNarrow = 600;
    NarrowLine line(0, 1500, 500);
    line.run(kNarrow, 1);
    EXPECT_LT(line.queueMs(kNarrow), 300);
}

// The sound of the call waits in it, too.
TEST(SendBudget, EmptiesTheQueueOfALineThatHasBecomeNarrow) {
    constexpr int kNarrow = 150, kTimes = 10;
    double queueMs = 0;
    for (int i = 0; i < kTimes; ++i) {  // it may happen shortly before a report or after it
        NarrowLine line(0, 1500, 500);
        line.run(1000, 25 + i);
        // What drained in 100 ms at 1000 kbit/s takes 667 ms at 150, so the budget must fall well
        // below the line's rate to empty the queue in these 3 seconds.
        line.run(kNarrow, 3);
        queueMs += line.queueMs(kNarrow) / kTimes;
    }
    EXPECT_LT(queueMs, 300);
}

TEST(SizeChoice, HalvesWhatLeavesTooSeldomUntilThereIsRoom) {
    const struct {
        const char* when;
        int seconds;
        unsigned left;
        int rate;
        bool isHalved;
    } steps[] = {
        {"all leave", 10, 28, 500, false},         {"few leave", 1, 10, 500, true},
        {"all leave again", 20, 30, 600, true},    {"the rate has grown", 1, 30, 750, false},
        {"few leave at most", 5, 10, 2000, true},  {"all leave, for long", 20, 30, 2000, false},
        {"few leave once", 1, 10, 1200, true},     {"it never had more", 200, 30, 1200, false},
        {"the line is too slow", 1, 10, 50, true}, {"it stays so", 1000, 30, 100, true},
    };
    SizeChoice choice;
    std::int64_t nowMs = 1;
    for (const auto& step : steps) {
        bool isHalved = false;
        for (int i = 0; i < step.seconds; ++i) {
            // The choice remembers, so the order of the steps matters: 30 left at 600 is still
            // halved, at 750 no longer. Only the answer for a step's last second is checked.
            isHalved = choice.isHalved(30, step.left, step.rate, 2000, nowMs += 1000);
        }
        EXPECT_EQ(isHalved, step.isHalved) << step.when;
    }

    SizeChoice ofBusyMachine;
    ofBusyMachine.isHalved(30, 0, 500, 2000, 1000);
    ofBusyMachine.opened(4000);
    EXPECT_FALSE(ofBusyMachine.isHalved(30, 1, 500, 2000, 4030));
}

}  // namespace
}  // namespace webrtc
