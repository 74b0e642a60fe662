#include "Random.h"

#include <pthread.h>
#include <sys/random.h>

#include <cerrno>
#include <climits>
#include <cstring>

#include "BaseException.h"

namespace resip {
namespace {

void askKernel(char* bytes, std::size_t count) {
    while (count > 0) {
        const ssize_t got = getrandom(bytes, count, 0);
        if (got < 0 && errno != EINTR) {
            throw BaseException(Data("no random numbers: ") + std::strerror(errno));
        }
        if (got > 0) {
            bytes += got;
            count -= static_cast<std::size_t>(got);
        }
    }
}

/// Bytes fetched ahead, because a call into the kernel costs a hundred times what an id needs.
class Store {
public:
    static constexpr std::size_t kSize = 256;

    /// `count` is at most kSize.
    void take(char* bytes, std::size_t count) {
        if (count > mLeft) {
            askKernel(mBytes, kSize);
            mLeft = kSize;
        }
        mLeft -= count;
        std::memcpy(bytes, mBytes + mLeft, count);
        explicit_bzero(mBytes + mLeft, count);
    }
    void drop() { mLeft = 0; }

private:
    char mBytes[kSize];
    std::size_t mLeft = 0;
};

thread_local Store tStore;

/// A forked process must not give out the numbers that its parent gives out.
void dropInForkedProcess() {
    [[maybe_unused]] static const int registered =
        pthread_atfork(nullptr, nullptr, [] { tStore.drop(); });
}

void fill(char* bytes, std::size_t count) {
    if (count > Store::kSize) return askKernel(bytes, count);
    dropInForkedProcess();
    tStore.take(bytes, count);
}

}  // namespace

int Random::getRandom() {
    return static_cast<int>(getCryptoRandom() & INT_MAX);
}

std::uint32_t Random::getCryptoRandom() {
    std::uint32_t number;
    fill(reinterpret_cast<char*>(&number), sizeof number);
    return number;
}

Data Random::getCryptoRandom(std::size_t bytes) {
    std::string result(bytes, '\0');
    fill(result.data(), bytes);
    return result;
}

}  // namespace resip
