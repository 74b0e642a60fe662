#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "../Forward.h"
#include "../Limiter.h"
#include "../ModuleThread.h"
#include "RecordingWriter.h"
#include "base/LooseThread.h"

namespace webrtc {
inline namespace engine {

class Channel;

/// Records its channels: what goes to them, and what comes from them.
class FileRecorder final : private ModuleThread::Module {
public:
    FileRecorder(int id, std::vector<std::string> files, VoEFileRecorderObserver& observer,
                 ModuleThread& modules);

    /// Returns when the observer is not being called.
    ~FileRecorder();

    /// First the local one.
    static std::vector<std::string> fileNames(const std::string& file, bool separate);

    // The owner's thread, which never waits long for a disk.

    /// The files, once. False, with errno, when one cannot be made. A disk that sleeps makes them
    /// later, and takes then what was said meanwhile.
    bool open();

    /// After a stop the recording goes on without a gap. False when a file has ended.
    bool start();
    void stop() { mWriter->stop(); }

    /// Lets `close` find the files closed, once the observer hears so.
    void finish();

    /// For good. False when the disk has not taken all yet, or refuses what is left.
    bool close();
    void attach(Channel& channel);
    void detach(Channel& channel);

    /// The record thread. What peers hear is written: the microphone once, and the files for each.
    void microphone(BlockView block);

    // The playout thread: what each channel has received, then the end of these 10 ms.
    void received(const Channel& channel, BlockView block);
    void endOfReceived();

private:
    void process() override;

    const int mId;
    VoEFileRecorderObserver& mObserver;
    ModuleThread& mModules;
    const std::shared_ptr<RecordingWriter> mWriter;
    std::optional<resip::LooseThread> mWriting;
    int mOpenError = 0;
    std::future<int> mOpening;            ///< the module thread's while `mOpensLate`
    std::atomic<bool> mOpensLate{false};  ///< nobody waits for it any more
    std::atomic<bool> mHasTold{false};    ///< that the end is missing
    std::atomic<bool> mIsFinishing{false};
    std::chrono::steady_clock::time_point mFinishesBy;  ///< set before `mIsFinishing`
    bool mHasToldFinish = false;                        ///< the module thread's

    std::mutex mSending, mReceiving;  // each held by its audio thread for a block
    std::vector<Channel*> mChannels;
    WideBlock mReceived{};
    Limiter mFilesLimiter, mSaidLimiter, mReceivedLimiter;
};

}  // namespace engine
}  // namespace webrtc
