/*
 * Checks that a Handle refers to one object for as long as that object lives, and that get()
 * throws a different message for a handle never set than for a stale one.
 */
#include "base/Handle.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

using resip::Handle;
using resip::HandleException;

struct Session : resip::Handled {
    int calls = 0;
};
struct Padding {
    virtual ~Padding() = default;
};
// Padding comes first, so the Session part lies behind the start of the object and converting the
// handle has to adjust the pointer.
struct ClientSession : Padding, Session {};

template <typename T>
std::string refusal(const Handle<T>& handle) {
    try {
        handle.get();
        return "";
    } catch (const HandleException& error) {
        return error.message().toString();
    }
}

TEST(Handle, NamesOneObjectForItsLife) {
    const Handle<Session> never;
    EXPECT_FALSE(never.isValid());
    EXPECT_EQ(refusal(never), "Reference to unitialized handle.");

    std::optional<ClientSession> object(std::in_place);
    const Handle<ClientSession> client(*object);
    const Handle<Session> session = client;
    EXPECT_EQ(session.get(), &*object);
    EXPECT_EQ(session, client);
    EXPECT_NE(session, never);

    // Destroys the object and builds another in the same storage, so the address cannot tell them
    // apart.
    object.emplace();
    EXPECT_FALSE(session.isValid());
    EXPECT_EQ(refusal(session), "Stale handle");
    EXPECT_LT(session, Handle<Session>(*object)) << "same address, another object";
}

}  // namespace
