/*
 * Joins a phone to a mock service and turns the client's callbacks into words in `heard`, so that
 * a test can wait for them in order. The constructor registers the handler before connect() can be
 * called, and hears() then runs the client's process() until the wanted words turn up.
 */
#pragma once

#include <gtest/gtest.h>
#include <orvane/JsonApiClient.h>
#include <orvane/Phone.h>

#include "services/MockService.h"

namespace Orvane::JsonApi {

/// A phone and the server that it is connected to.
class RemotePhone : JsonApiClientHandler {
public:
    RemotePhone() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        client = JsonApiClient::getInterface(phone);
        client->setHandler(this);
    }
    ~RemotePhone() { release(); }
    void release() {
        // Empties `phone` before the release, so the destructor finds nothing left to do after a
        // test has called release() itself.
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }

    void connect(MockService& to) {
        client->connect(to.url().c_str());
        EXPECT_TRUE(hears("connecting connected "));
    }
    /// Waits until it has heard `text`, and forgets all up to there.
    ::testing::AssertionResult hears(const std::string& text, int ms = 10'000) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        while (heard.find(text) == std::string::npos) {
            if (resip::Clock::monoMs() > end) {
                return ::testing::AssertionFailure() << "heard only: " << heard;
            }
            client->process(5);
        }
        // Drops what came before `text` too: with "login logout " heard, waiting for "logout "
        // leaves nothing.
        heard.erase(0, heard.find(text) + text.size());
        return ::testing::AssertionSuccess();
    }

    Phone* phone = Phone::create();
    JsonApiClient* client;
    std::string heard;

private:
    int onLoginResult(int, const LoginResultEvent& event) override {
        heard += event.success ? "login " : "refused ";
        return 0;
    }
    int onLogoutResult(int, const LogoutResultEvent& event) override {
        heard += event.success ? "logout " : "stays ";
        return 0;
    }
    int onStatusChanged(int handle, const StatusChangedEvent& event) override {
        // Indexed by the status, so the order must follow the enumeration's values.
        constexpr const char* kNames[] = {"", "connected ", "connecting ", "failed ",
                                          "disconnected "};
        heard += kNames[event.status];
        EXPECT_EQ(handle, event.status == StatusChangedEvent::Status_Disconnected ? -1 : 1);
        return 0;
    }
};

}  // namespace Orvane::JsonApi
