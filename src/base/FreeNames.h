#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

namespace Orvane {

/// Names for files that come together: "plan.pdf", "plan (2).pdf".
class FreeNames {
public:
    std::string take(const std::string& wanted) {
        const std::filesystem::path path(wanted);
        std::string name = wanted;
        for (int& count = mCounts[wanted]; !mTaken.insert(name).second;) {
            name = path.stem().string() + " (" + std::to_string(++count + 1) + ")" +
                   path.extension().string();
        }
        return name;
    }
    void giveBack(const std::string& name) { mTaken.erase(name); }

private:
    std::set<std::string> mTaken;
    std::map<std::string, int> mCounts;
};

/// For all that each sender sends: two cameras give hundreds of photos the same names.
class FreeNamesBySender {
public:
    std::string take(const std::string& sender, const std::string& wanted) {
        // Strangers must not fill the memory.
        constexpr int kMost = 100'000;
        if (++mCount > kMost) {
            mNames.clear();
            mCount = 1;
        }
        return mNames[sender].take(wanted);
    }
    /// No file has come of it.
    void giveBack(const std::string& sender, const std::string& name) {
        const auto names = mNames.find(sender);
        if (names != mNames.end()) names->second.giveBack(name);
    }

private:
    std::map<std::string, FreeNames> mNames;
    int mCount = 0;
};

}  // namespace Orvane
