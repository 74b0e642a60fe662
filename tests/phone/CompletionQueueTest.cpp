/*
 * Registers callbacks under a URI and completes them, to show that a registration gets one result
 * and then frees its URI; a last registration with a promise tells the test when the strings may
 * be read.
 */
#include <gtest/gtest.h>
#include <orvane/CompletionQueue.h>
#include <orvane/PhoneInternal.h>

#include <future>
#include <string>

namespace Orvane {
namespace {

TEST(CompletionQueue, GivesEachRegistrationOneResult) {
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    CompletionQueue* const queue = CompletionQueue::getInterface(phone);

    // Contexts are passed by address, so both must outlive the callbacks. Refused registrations
    // get other, which therefore has to stay empty.
    std::string heard, other;
    const CompletionCallback note = [](const CompletionResult& result, void* context) {
        *static_cast<std::string*>(context) +=
            std::string(result.uri.view()) + '=' + std::to_string(result.status) +
            std::string(result.error.view()) + std::string(result.result.view()) + ' ';
        if (result.status) throw 0;  // must not end the thread
    };
    EXPECT_TRUE(queue->registerWebhook("a", note, &heard));
    EXPECT_FALSE(queue->registerWebhook("a", note, &other));
    EXPECT_FALSE(queue->registerWebhook("", note, &other));
    EXPECT_FALSE(queue->registerWebhook("b", nullptr, &other));
    queue->completeWebhookError("a", {-7, "failed"});
    // The error above has used up the registration, so this result finds none and "lost" is not
    // heard.
    queue->completeWebhook("a", 0, "", "lost");
    queue->completeWebhook("unknown", 0, "", "lost");
    EXPECT_TRUE(queue->registerWebhook("a", note, &heard));  // free again
    queue->completeWebhook("a", 0, "", "{}");

    std::promise<void> done;
    queue->registerWebhook(
        "end",
        [](const CompletionResult&, void* end) {
            static_cast<std::promise<void>*>(end)->set_value();
        },
        &done);
    // Completed last: once its promise is set, the callbacks before it have run.
    queue->completeWebhook("end", 0, "", "");
    done.get_future().wait();
    EXPECT_EQ(heard, "a=-7failed a=0{} ");
    EXPECT_EQ(other, "");
    Phone::release(phone);
}

}  // namespace
}  // namespace Orvane
