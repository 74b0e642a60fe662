/*
 * Describes the fields of three structs in one list each and checks the log, JSON, comparison and
 * copying that work from those lists. A login goes out as JSON and is read into a second object,
 * which is then changed step by step to see which comparison notices.
 */
#include <gtest/gtest.h>
#include <orvane/Vector.h>

#include "base/RecordLog.h"
#include "base/json/CommandWriter.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

namespace Orvane {
namespace {

struct Server {
    orv::string host;
    unsigned port = 0;
};
RECORD(Server) {
    FIELDS(host, port);
}

struct Login {
    orv::string name, password;
    orv::vector<Server> servers;
    int attempts = 3;
};
RECORD(Login) {
    FIELD(name, kNeedsRestart);
    FIELD(password, kSecret | kNeedsRestart);
    FIELDS(servers, attempts);
}

struct Snapshot {
    int attempts = 0;
    orv::string name, servers;
};
RECORD(Snapshot) {
    FIELDS(attempts, name, servers);
}

TEST(Record, LogJsonComparisonAndCopiesFollowFromOneDescription) {
    const Login login{"bob", "hush", {{"a.example", 1}, {"b.example", 2}}, 5};
    std::ostringstream log;
    log << InLines(login);
    // The password is left out for its kSecret flag, and the names are aligned on their right.
    EXPECT_EQ(log.str(),
              "\n    name: bob"
              "\n servers: {host: a.example, port: 1}, {host: b.example, port: 2}"
              "\nattempts: 5");

    std::string text;
    Json::CommandWriter writer(text);
    Json::Write(writer, login);
    rapidjson::Document document;
    ASSERT_TRUE(Json::parse(text, document));
    // Starts with 3 attempts, so the 5 must come from the JSON.
    Login copy;
    Json::Read(document, copy);
    EXPECT_TRUE(isSame(login, copy)) << text;

    copy.servers[1].port = 3;
    EXPECT_FALSE(isSame(login, copy));
    // The port belongs to servers, which has no kNeedsRestart flag.
    EXPECT_TRUE(isSameIn(kNeedsRestart, login, copy));
    copy.password = "other";
    EXPECT_FALSE(isSameIn(kNeedsRestart, login, copy));

    Snapshot snapshot{0, "", "untouched: of another type"};
    // Fields are matched by name, whatever their order. Here servers is a vector on one side and a
    // string on the other, so it is passed over.
    copyFields(login, snapshot);
    EXPECT_EQ(snapshot.attempts, 5);
    EXPECT_EQ(snapshot.name, "bob");
    EXPECT_EQ(snapshot.servers, "untouched: of another type");
}

}  // namespace
}  // namespace Orvane
