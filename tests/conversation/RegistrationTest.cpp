/*
 * Removes a registration while its first REGISTER is still unanswered, with a bare SIP peer as the
 * registrar. The test reads and answers each request by hand, so it decides when the phone learns
 * the outcome. The peer's stack is processed only inside the phone's wait loop, so both sides move
 * forward together.
 */
#include "conversation/RegistrationManager.h"

#include "CallingPhone.h"
#include "sip/Peer.h"
#include "sip/message/Responses.h"

namespace recon {
namespace {

/// Given up before the registrar has answered, it ends as soon as that does.
TEST(Registration, EndsThoughTheRegistrarIsSlow) {
    CallingPhone phone;
    resip::Peer registrar;
    RegistrationManager registrations(*phone.manager);
    phone.sip.dum->setClientRegistrationHandler(&registrations);
    const auto next = [&](int ms = 3000) {
        std::unique_ptr<resip::SipMessage> message;
        phone.wait(
            [&] {
                resip::FdSet fds;
                registrar.stack.buildFdSet(fds);
                fds.wait(0);
                registrar.stack.process(fds);
                return (message = registrar.next()) != nullptr;
            },
            ms);
        return message;
    };
    // Echoes the Contact and Expires of the request, so one helper confirms both the registration
    // and its removal, which asks for 0 seconds.
    const auto accept = [&](const resip::SipMessage& request) {
        auto response = resip::makeResponse(request, 200);
        response->header(resip::h_To).setParam("tag", "r");
        response->header(resip::h_Contacts) = request.header(resip::h_Contacts);
        response->header(resip::h_Expires).setNumber(request.header(resip::h_Expires).number());
        registrar.stack.send(std::move(response), &registrar);
    };

    const auto profile = std::make_shared<ConversationProfile>(phone.sip.profile);
    const std::string host = "127.0.0.1:" + std::to_string(registrar.transport->port());
    profile->setDefaultFrom(resip::NameAddr("<sip:desk@" + host + ">"));
    const auto handle = phone.manager->addConversationProfile(profile);
    registrations.addRegistration(handle);
    const auto first = next();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->method(), resip::REGISTER);
    registrations.removeRegistration(handle);
    // No second REGISTER may go out while the first is open; the removal follows once accept has
    // answered it.
    EXPECT_FALSE(next(50));
    accept(*first);
    const auto last = next();
    ASSERT_TRUE(last);
    EXPECT_EQ(last->header(resip::h_Expires).number(), 0u);
    accept(*last);
    // Gives the phone time to take in the last 200 before the profile is looked up.
    next(50);

    auto call = registrar.request(resip::INVITE, phone.sip.transport->tuple());
    call->header(resip::h_RequestLine).setUri(profile->getDefaultFrom().uri());
    EXPECT_EQ(phone.manager->getIncomingConversationProfile(*call), profile);
    // registrations is declared after phone and so destroyed before it; the phone must let go of
    // the handler first.
    phone.sip.dum->setClientRegistrationHandler(nullptr);
}

}  // namespace
}  // namespace recon
