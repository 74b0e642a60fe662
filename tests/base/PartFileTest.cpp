/*
 * Kills a child process while it writes a file in place of an old one, once before finish() and
 * once after it. The old text has to survive the first kill and the new text the second.
 */
#include "base/PartFile.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

namespace Orvane {
namespace {

TEST(PartFile, TakesItsPlaceWhenItIsWholeAndLeavesNothingBehind) {
    const std::filesystem::path folder = testing::TempDir() + "orvane-part-file";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    std::ofstream(folder / "plan") << "old";
    const auto write = [&](const char* text, const auto& then) {
        // The parent waits for the child and returns, so content() looks at the folder after the
        // kill.
        if (const pid_t child = ::fork()) return void(::waitpid(child, nullptr, 0));
        PartFile file(folder / "plan", 3);
        file.write(0, {text, 3});
        then(file);
        ::raise(SIGKILL);
    };
    const auto content = [&] {
        const std::filesystem::directory_iterator files(folder);
        // One entry is "plan" itself, so the killed writer left no second name.
        EXPECT_EQ(std::distance(begin(files), end(files)), 1);
        std::string text;
        std::ifstream(folder / "plan") >> text;
        return text;
    };
    write("bad", [](PartFile&) {});
    EXPECT_EQ(content(), "old");
    write("new", [](PartFile& file) { file.finish(); });
    EXPECT_EQ(content(), "new");
}

}  // namespace
}  // namespace Orvane
