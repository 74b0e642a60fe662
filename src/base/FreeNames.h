#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

namespace Orvane {

/// Names for the files of one transfer: "plan.pdf", "plan (2).pdf".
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

private:
    std::set<std::string> mTaken;
    std::map<std::string, int> mCounts;
};

}  // namespace Orvane
