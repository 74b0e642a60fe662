// Stands in for libFuzzer where that is missing: tries every file of a folder and variations of it,
// the same ones in the same order each time.
#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace {

constexpr int kVariations = 20000;
constexpr std::chrono::seconds kPatience(30);  // the sanitizers make some codecs very slow

std::vector<std::string> readFolder(const char* folder) {
    std::vector<std::filesystem::path> paths;
    for (const auto& file : std::filesystem::directory_iterator(folder)) paths.push_back(file);
    // directory_iterator has no set order, and Variations picks seeds by index, so without sorting
    // the same random numbers could give other texts.
    std::sort(paths.begin(), paths.end());

    std::vector<std::string> texts;
    for (const auto& path : paths) {
        std::ifstream file(path, std::ios::binary);
        texts.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return texts;
}

// Makes new texts by changing randomly chosen seeds. It keeps a reference to the seeds, so they
// have to outlive it, and there has to be at least one: below(0) would divide by zero.
class Variations {
public:
    explicit Variations(const std::vector<std::string>& seeds) : mSeeds(seeds) {}

    std::string next() {
        std::string text = seed();
        // Counts down to 0 inclusive, so a draw of 3 gives four changes and 0 still gives one.
        for (int changes = below(4); changes >= 0; --changes) change(text);
        return text;
    }

private:
    void change(std::string& text) {
        // The place may be the end of the text, and length stops there: with 10 bytes and at = 7,
        // length is 0 to 3.
        const std::size_t at = below(text.size() + 1);
        const std::size_t length = below(std::min<std::size_t>(text.size() - at, 8) + 1);
        const std::string& other = seed();
        switch (below(4)) {
            case 0:
                text.erase(at, length);
                break;
            case 1:
                text.insert(at, text.substr(at, length));
                break;
            case 2:
                text.replace(at, length, 1, static_cast<char>(below(256)));
                break;
            case 3:
                // Takes up to 15 bytes of the other seed, fewer where that seed ends, and none if
                // the start is its end.
                text.replace(at, length, other, below(other.size() + 1), below(16));
                break;
        }
    }

    const std::string& seed() { return mSeeds[below(mSeeds.size())]; }
    std::size_t below(std::size_t limit) { return mRandom() % limit; }

    const std::vector<std::string>& mSeeds;
    // Default-constructed, so it begins with the fixed seed of the standard and gives the same
    // numbers in each run.
    std::mt19937 mRandom;
};

void run(const std::string& text) {
    // A copy of exactly this size, so that the sanitizers see a step behind its end.
    const std::vector<std::uint8_t> bytes(text.begin(), text.end());
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
}

}  // namespace

int main(int argc, char** argv) {
    const auto seeds = argc == 2 ? readFolder(argv[1]) : std::vector<std::string>();
    if (seeds.empty()) {
        std::cerr << "usage: " << argv[0] << " <a folder with files>\n";
        return 2;
    }
    for (const std::string& seed : seeds) run(seed);
    Variations variations(seeds);
    const auto end = std::chrono::steady_clock::now() + kPatience;
    // The time is looked at between runs, so one slow run can go past the limit. The seeds
    // themselves were run before the clock started.
    for (int i = 0; i < kVariations && std::chrono::steady_clock::now() < end; ++i) {
        run(variations.next());
    }
}
