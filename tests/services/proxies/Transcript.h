#pragma once

#include <filesystem>
#include <fstream>
#include <tuple>

#include "base/json/WriteMember.h"
#include "services/remote/RemotePhone.h"

namespace Orvane::JsonApi {

/// Gives numbers and texts of which no two are alike; a record gets them member by member.
struct MakeUp {
    static constexpr int kMaxDepth = 4;
    int next = 1;
    int depth = 0;

    template <typename T>
    void operator()(T& value) {
        if constexpr (std::is_same_v<T, bool>) {
            value = true;
        } else if constexpr (std::is_pointer_v<T>) {
            value = reinterpret_cast<T>(static_cast<std::intptr_t>(next++));
        } else if constexpr (std::is_floating_point_v<T>) {
            value = next++ + 0.5;
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            value = static_cast<T>(next++);
        } else if constexpr (std::is_array_v<T>) {
            std::snprintf(value, sizeof value, "t%d", next++);
        } else if constexpr (DescribedRecord<T>) {
            forEachField(value, [&](const char*, auto& field, unsigned) { (*this)(field); });
        } else if constexpr (
            requires { value.push_back(value[0]); } && !requires { value.c_str(); }) {
            value.clear();
            if (depth == kMaxDepth) return;  // a record may hold a list of its own kind
            ++depth;
            typename T::value_type element{};
            (*this)(element);
            value.push_back(element);
            --depth;
        } else {
            value = ("t" + std::to_string(next++)).c_str();
        }
    }
};

/// with<int, bool>(&Thing::change) is the one of its forms that has these parameters.
template <typename... Args>
struct With {
    template <typename Result, typename Class>
    constexpr auto operator()(Result (Class::*operation)(Args...)) const {
        return operation;
    }
};
template <typename... Args>
constexpr With<Args...> with{};

/// What goes over the wire for each operation of a proxy, and what its handler hears of each event:
/// a text that stands in a file beside the test, for people to read and for changes to be seen.
class Transcript {
public:
    /// `module` is the name by which the server knows the proxy.
    explicit Transcript(std::string module) : mModule(std::move(module)) { remote.connect(server); }

    /// call(accounts, &SipAccountManagerJsonProxy::enable), with made-up arguments.
    template <typename Proxy, typename Result, typename Class, typename... Args>
    Result call(Proxy* proxy, Result (Class::*operation)(Args...)) {
        const Result result = invoke(proxy, operation);
        write(server.await("message")["message"]);
        return result;
    }
    /// The same for an operation that returns a new handle, and sends these functions with it.
    template <typename Proxy, typename Result, typename Class, typename... Args>
    void make(std::initializer_list<const char*> functions, Proxy* proxy,
              Result (Class::*operation)(Args...)) {
        const Result handle = invoke(proxy, operation);
        for (const char* function : functions) {
            MockService::Json message = server.next(function);
            for (auto& member : message["functionObject"]) {
                if (member == handle) member = "new";
            }
            write(std::move(message));
        }
    }
    /// The server answers `name` from now on with `function`.
    void answer(const char* name, MockService::Json function) {
        server.answer(name, {{{"moduleId", mModule}, {"functionObject", std::move(function)}}});
    }

    /// Sends an event with a made-up record under `key`, "" for beside the name. What is heard
    /// comes to `hear`.
    template <typename Event>
    void tell(const char* name, const char* key, MockService::Json function = {}) {
        Event event;
        if constexpr (!std::is_empty_v<Event>) {
            MakeUp()(event);
            auto record = MockService::Json::parse(textOf(event));
            if (*key) {
                function[key] = std::move(record);
            } else {
                function.update(record);
            }
        }
        function["functionName"] = name;
        server.send({{"moduleId", mModule}, {"functionObject", function}});
    }
    template <typename Event>
    int hear(const char* name, const Event& event) {
        if constexpr (std::is_empty_v<Event>) {
            write(name, "");
        } else {
            write(name, textOf(event));
        }
        ++mHeard;
        return 0;
    }
    /// Runs the proxy's events until so many have come in all.
    template <typename Proxy>
    void await(Proxy* proxy, int events) {
        const auto end = resip::Clock::monoMs() + 10'000;
        while (mHeard < events && resip::Clock::monoMs() < end) proxy->process(10);
        EXPECT_EQ(mHeard, events);
    }

    /// Compares all that was written with the file of that name.
    void expect(const std::string& name) const {
        std::ifstream file(MOCK_SERVICES "/proxies/" + name);
        const std::string expected{std::istreambuf_iterator<char>(file), {}};
        EXPECT_EQ(mText, expected);
        if (mText != expected) std::ofstream(testing::TempDir() + name) << mText;
    }

    MockService server;
    RemotePhone remote;

private:
    template <typename Proxy, typename Result, typename Class, typename... Args>
    static Result invoke(Proxy* proxy, Result (Class::*operation)(Args...)) {
        std::tuple<std::decay_t<Args>...> arguments{};
        MakeUp makeUp;
        return std::apply(
            [&](auto&... argument) {
                (makeUp(argument), ...);
                return (proxy->*operation)(argument...);
            },
            arguments);
    }
    void write(MockService::Json message) {
        MockService::Json& function = message["functionObject"];
        const std::string name = function["functionName"];
        function.erase("functionName");
        write(std::string(message["moduleId"]) + " " + name, function.dump());
    }
    template <typename Event>
    static std::string textOf(const Event& event) {
        std::string text;
        Json::CommandWriter writer(text);
        Json::Write(writer, event);
        return text;
    }
    void write(const std::string& name, const std::string& members) {
        mText += name + (members.empty() ? "" : " ") + members + "\n";
    }

    const std::string mModule;
    std::string mText;
    int mHeard = 0;
};

}  // namespace Orvane::JsonApi

/// An operation of a handler that a Transcript hears, and the event for it. One list of events
/// makes both: THINGS(HEARS) inside the handler, THINGS(TELL) in the test.
#define HEARS(name, Event) HEARS_OF(unsigned, name, Event)
#define HEARS_OF(Handle, name, Event)               \
    int name(Handle, const Event& event) override { \
        return transcript.hear(#name, event);       \
    }
