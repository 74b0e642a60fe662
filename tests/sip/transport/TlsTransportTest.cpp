/*
 * Runs SIP stacks against each other over real TLS handshakes and checks which certificates are
 * accepted, which protocol version is agreed and which connection carries a request. A client
 * sends a request whose forced target names the host that the certificate has to prove. The tests
 * then await either the request at the server or the failure response that the client's own stack
 * makes. Details of the handshake are read from lastConnection() of a security object, so such a
 * check has to follow the await for its connection.
 */
#include <gtest/gtest.h>
#include <openssl/x509_vfy.h>

#include <filesystem>
#include <fstream>

#include "TestAuthority.h"
#include "orvane/SslCipherOptions.h"
#include "security/XWinSecurity.h"
#include "sip/Peer.h"
#include "sip/RawServer.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

class TlsTransportTest : public testing::Test {
protected:
    // The source argument of XWinSecurity is 0 here, where later tests pass FromFolder or
    // FromSystem, so the root added below is what makes certificates of the authority verify. A
    // type that is not supported throws from here, before a Peer exists.
    static SipStackOptions trusting(const TestAuthority& authority,
                                    SecurityTypes::SSLType type = SecurityTypes::TLS_HIGHEST) {
        SipStackOptions options;
        options.security =
            std::make_unique<XWinSecurity>("", 0, Data(Orvane::kDefaultCipherList.c_str()), type);
        options.security->addRootCert(authority.rootDer());
        return options;
    }
    // Starts from the local defaults and adds only the identity. Tests that want mutual
    // authentication set verifyClients on the result before they build the Peer.
    static TransportOptions with(const TestAuthority::Pair& pair) {
        TransportOptions options = Peer::local();
        options.certificatePem = pair.certificate;
        options.privateKeyPem = pair.key;
        return options;
    }
    /// A request to `server`, which has to be example.org.
    static std::unique_ptr<SipMessage> requestTo(const Tuple& server, const Peer& client) {
        auto request = client.request(OPTIONS, server);
        // Only the address part of the tuple is copied, and the transport type is given anew. The
        // domain set next is the name to be proven: the connection goes to the local address, but
        // the certificate is compared with example.org.
        Tuple target(static_cast<const GenericIPAddress&>(server), TransportType::TLS);
        target.setTargetDomain("example.org");
        request->setForceTarget(target);
        return request;
    }

    // Members are initialized in this order: client needs the authority's root, and security
    // refers to an object inside client.
    const TestAuthority authority;
    Peer client{trusting(authority), TransportType::TLS};
    BaseSecurity& security = *client.stack.security();
};

// One client goes through all the cases, while each case gets a new server with its own
// certificate. What varies on the client is therefore just its security settings.
TEST_F(TlsTransportTest, WhoIsAccepted) {
    const char* const name = "URI:sip:example.org";
    const char* const invalid = "Certificate validation failure";
    const auto none = [](BaseSecurity&, const Data&) {};
    const auto bypass = [](BaseSecurity& security, const Data&) {
        security.setVerificationBypass(true);
    };
    // The right key is second in the list, so one match among several is enough.
    const auto acceptKey = [](BaseSecurity& security, const Data& key) {
        security.setAcceptedPublicKeys({"other", key});
    };
    const auto requireKey = [](BaseSecurity& security, const Data& key) {
        security.setRequiredPublicKeys({key});
    };
    // The bypass is set as well, to show that it does not outweigh a required key: a valid
    // certificate with another key still ends as X509_V_ERR_CERT_REJECTED.
    const auto requireOther = [](BaseSecurity& security, const Data&) {
        security.setVerificationBypass(true);
        security.setRequiredPublicKeys({"other"});
    };
    const auto acceptName = [](BaseSecurity& security, const Data&) {
        security.setAdditionalPeerNames({"other.org"});
    };
    const struct {
        // Names, days left and whether it is self-signed: {name, -1} has expired, and {name, 1,
        // true} is current but not issued by the authority.
        TestAuthority::Wish certificate;
        std::function<void(BaseSecurity&, const Data&)> prepare;
        const char* reason;  ///< "": accepted
        // The verification result, which is separate from the decision: with the bypass an expired
        // certificate is accepted, yet X509_V_ERR_CERT_HAS_EXPIRED is still reported.
        int status;
    } cases[] = {
        {{name}, none, "", 0},
        {{"DNS:example.com,DNS:EXAMPLE.org"}, none, "", 0},
        {{name}, requireKey, "", 0},
        {{name}, requireOther, invalid, X509_V_ERR_CERT_REJECTED},
        {{name, -1}, none, invalid, X509_V_ERR_CERT_HAS_EXPIRED},
        {{name, -1}, bypass, "", X509_V_ERR_CERT_HAS_EXPIRED},
        {{name, 1, true}, none, invalid, X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT},
        {{name, 1, true}, acceptKey, "", X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT},
        // An expired one of the right key is still wanted to be valid.
        {{name, -1}, requireKey, invalid, X509_V_ERR_CERT_HAS_EXPIRED},
        {{"DNS:other.org"}, none, "Certificate name mismatch", X509_V_ERR_HOSTNAME_MISMATCH},
        {{"DNS:other.org"}, acceptName, "", 0},
        {{"DNS:*.org"}, none, "", 0},
        // RFC 5922: no users, and DNS names only without a URI.
        {{"URI:sip:bob@example.org"},
         none,
         "Certificate name mismatch",
         X509_V_ERR_HOSTNAME_MISMATCH},
        {{"URI:sip:other.org,DNS:example.org"},
         none,
         "Certificate name mismatch",
         X509_V_ERR_HOSTNAME_MISMATCH},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.certificate.names + ", expecting " + c.reason);
        const auto pair = authority.issue(c.certificate);
        Peer server(trusting(authority), TransportType::TLS, with(pair));
        // The settings outlive a case, so they are cleared before prepare runs. Otherwise the
        // required key "other" of the fourth case would also reject the fifth for a reason that is
        // not its own.
        security.setVerificationBypass(false);
        security.setAcceptedPublicKeys({});
        security.setRequiredPublicKeys({});
        security.setAdditionalPeerNames({});
        // Parsed just for its public key, which the key cases put on their lists; no private key
        // is needed for that.
        const auto identity = TlsIdentity::fromPem(pair.certificate, {}, {});
        c.prepare(security, Certificate::publicKey(*identity.certificate));

        client.stack.send(requestTo(server.transport->tuple(), client), &client);
        // A refusal never reaches the server, so the response is awaited at the client. An
        // accepted request is answered with 200 to show that the connection works in both
        // directions.
        if (*c.reason) {
            const auto response = await(client, server);
            ASSERT_TRUE(response);
            EXPECT_EQ(response->getReason(), c.reason);
        } else {
            const auto request = await(server, client);
            ASSERT_TRUE(request);
            server.stack.send(makeResponse(*request, 200), &server);
            EXPECT_EQ(status(await(client, server)), 200);
        }
        EXPECT_EQ(security.lastConnection().certificateStatus, c.status);
        // Checked for refused certificates too: the version is settled before the certificate is
        // judged.
        EXPECT_EQ(security.lastConnection().protocol, "TLSv1.3");
    }
}

TEST_F(TlsTransportTest, PeersThatDoNotSpeakTheSame) {
    RawServer plain;
    client.stack.send(requestTo(plain.address, client), &client);
    // The client speaks first in TLS, so its opening bytes are taken before the plain text answer
    // is written. That answer is no TLS record, which the client has to report as a mismatch and
    // not as a 400.
    plain.read(client);
    plain.write("SIP/2.0 400 Bad Request\r\n\r\n");
    // The other end has no stack of its own here, so client stands for both sides.
    auto response = await(client, client);
    ASSERT_EQ(status(response), 503);
    EXPECT_EQ(response->getReason(), "Transport Protocol Mismatch");

    // Without TransportOptions this server has no certificate, and so no cipher that needs one can
    // be agreed on, although both sides speak TLS.
    Peer withoutCertificate(trusting(authority), TransportType::TLS);
    client.stack.send(requestTo(withoutCertificate.transport->tuple(), client), &client);
    response = await(client, withoutCertificate);
    ASSERT_EQ(status(response), 503);
    EXPECT_EQ(response->getReason(), "No Shared TLS Cipher");
}

TEST_F(TlsTransportTest, SaysThatTheServerWantsToKnowWhoWeAre) {
    auto options = with(authority.issue({"DNS:example.org"}));
    options.verifyClients = true;
    Peer server(trusting(authority), TransportType::TLS, options);
    // The two versions fail at different moments. In TLS 1.2 the refusal comes within the
    // handshake; in TLS 1.3 the client may have finished its side before it learns that its
    // certificate is missing. Both have to give the same reason.
    for (const auto version : {SecurityTypes::TLSv1_2, SecurityTypes::TLSv1_3}) {
        Peer nobody(trusting(authority, version), TransportType::TLS);
        nobody.stack.send(requestTo(server.transport->tuple(), nobody), &nobody);
        const auto response = await(nobody, server);
        ASSERT_EQ(status(response), 503) << version;
        EXPECT_EQ(response->getReason(), "The server wants a client certificate") << version;
    }
}

TEST_F(TlsTransportTest, SpeaksTheVersionsThatItMay) {
    using namespace SecurityTypes;
    Peer server(trusting(authority, TLS_NON_DEPRECATED), TransportType::TLS,
                with(authority.issue({"DNS:example.org"})));
    const struct {
        SSLType type;
        const char* protocol;
        // An empty reason means that the request arrives; only then is protocol compared.
        const char* reason;
    } cases[] = {
        {TLS_DEFAULT, "TLSv1.3", ""},
        {TLSv1_2, "TLSv1.2", ""},
        {TLSv1_3, "TLSv1.3", ""},
        {TLSv1_1, "", "Transport Protocol Mismatch"},
        {NoSSL, "", "Transport Protocol Mismatch"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Peer other(trusting(authority, c.type), TransportType::TLS);
        other.stack.send(requestTo(server.transport->tuple(), other), &other);
        if (*c.reason) {
            const auto response = await(other, server);
            ASSERT_TRUE(response);
            EXPECT_EQ(response->getReason(), c.reason);
        } else {
            EXPECT_TRUE(await(server, other));
            EXPECT_EQ(other.stack.security()->lastConnection().protocol, c.protocol);
        }
    }
    // SSLv3 is refused while the options are built, so there is no connection to await.
    EXPECT_THROW(trusting(authority, SSLv3), std::invalid_argument);
}

TEST_F(TlsTransportTest, TakesRootsAndItsIdentityFromAFolder) {
    namespace fs = std::filesystem;
    // The process id keeps test programs that run at the same time out of each other's folder.
    const fs::path folder =
        fs::temp_directory_path() / ("certificates-" + std::to_string(getpid()));
    fs::create_directory(folder);
    auto alice = authority.issue({"URI:sip:alice@example.com"});
    // Used to write and read the files only. The user below has its own security object on the
    // same folder, so changes reach it through the disk.
    const Security files(folder.string(), "DEFAULT", SecurityTypes::TLS_HIGHEST);
    files.writePem("root", BaseSecurity::PemKind::TrustedRoot, authority.rootPem());
    // An identity is one PEM file with the certificate followed by its key.
    files.writePem("alice", BaseSecurity::PemKind::Identity, alice.certificate + alice.key);
    // A name must not lead out of the folder, even where the file name itself would exist inside
    // it.
    EXPECT_THROW(files.readPem("../root", BaseSecurity::PemKind::TrustedRoot),
                 BaseSecurity::Exception);

    auto serverOptions = with(authority.issue({"DNS:example.org"}));
    serverOptions.verifyClients = true;
    Peer server(trusting(authority), TransportType::TLS, serverOptions);
    // The first round renews the identity while the user is running. The second makes the key file
    // readable by others, expects no request to arrive, and then restores the permissions. Both
    // times the same user has to succeed without being built again.
    for (const bool isSecret : {true, false}) {
        if (!isSecret) fs::permissions(folder / "alice.pem", fs::perms(0644));
        SipStackOptions options;
        options.security = std::make_unique<XWinSecurity>(folder.string(), XWinSecurity::FromFolder,
                                                          "DEFAULT", SecurityTypes::TLS_HIGHEST);
        options.security->setIdentity("alice@example.com", "");
        Peer user(std::move(options), TransportType::TLS);
        user.stack.send(requestTo(server.transport->tuple(), user), &user);
        // The failing round has to wait out its whole limit, so it gets 200 instead of 2000.
        EXPECT_EQ(await(server, user, isSecret ? 2000 : 200) != nullptr, isSecret);

        if (isSecret) {
            alice = authority.issue({"URI:sip:alice@example.com"});
            files.writePem("alice", BaseSecurity::PemKind::Identity, alice.certificate + alice.key);
        } else {
            fs::permissions(folder / "alice.pem", fs::perms(0600));
        }
        // An open connection would carry the next request without a handshake, and the renewed
        // identity would not be shown.
        user.stack.closeConnections(user.transport);
        user.stack.send(requestTo(server.transport->tuple(), user), &user);
        EXPECT_TRUE(await(server, user));
        const auto shown = TlsIdentity::fromPem(alice.certificate, alice.key, "");
        // The key that the server saw has to be that of the latest alice: in the first round the
        // renewed one, not the one the user started with.
        EXPECT_EQ(server.stack.security()->lastConnection().publicKey,
                  Certificate::publicKey(*shown.certificate));
    }
    fs::remove_all(folder);
}

/// As kamailio and many others do in Contact and Record-Route.
TEST_F(TlsTransportTest, AServerMayNameItselfByItsAddress) {
    Peer server(trusting(authority), TransportType::TLS,
                with(authority.issue({"DNS:example.org"})));
    // Gives the flow key of the connection on which the request arrived, or 0 if none arrived in
    // time. Equal keys thus mean the same connection.
    const auto asked = [&](std::unique_ptr<SipMessage> request) {
        client.stack.send(std::move(request), &client);
        const auto received = await(server, client, 200);
        return received ? received->getSource().flowKey() : 0;
    };
    EXPECT_EQ(asked(client.request(OPTIONS, server)), 0u) << "no name has been proven";
    const auto flow = asked(requestTo(server.transport->tuple(), client));
    EXPECT_NE(flow, 0u);
    // The order matters: this request names only the address, and is let through because the one
    // before proved example.org there. It has to share that connection.
    EXPECT_EQ(asked(client.request(BYE, server)), flow);
    client.stack.closeConnections(client.transport);
    EXPECT_NE(asked(client.request(BYE, server)), 0u) << "the name is still proven";

    // A proven address does not help a request that asks for another name: example.com is not in
    // the certificate.
    Tuple other(static_cast<const GenericIPAddress&>(server.transport->tuple()),
                TransportType::TLS);
    other.setTargetDomain("example.com");
    auto request = client.request(OPTIONS, server);
    request->setForceTarget(other);
    EXPECT_EQ(asked(std::move(request)), 0u);
}

/// As in small containers.
TEST_F(TlsTransportTest, TrustsTheSystemsAuthoritiesInOneFile) {
    const auto folder =
        std::filesystem::temp_directory_path() / ("authorities-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // it is read. OpenSSL's directory lookup goes by hashed names, which all.pem is not, so it
    // finds this root through SSL_CERT_FILE.
    std::ofstream(folder / "all.pem") << authority.rootPem();
    ::setenv("SSL_CERT_DIR", folder.c_str(), 1);
    ::setenv("SSL_CERT_FILE", (folder / "all.pem").c_str(), 1);
    SipStackOptions options;
    options.security = std::make_unique<XWinSecurity>("", XWinSecurity::FromSystem, "DEFAULT",
                                                      SecurityTypes::TLS_HIGHEST);
    Peer user(std::move(options), TransportType::TLS);
    Peer server(trusting(authority), TransportType::TLS,
                with(authority.issue({"DNS:example.org"})));
    user.stack.send(requestTo(server.transport->tuple(), user), &user);
    EXPECT_TRUE(await(server, user));
    ::unsetenv("SSL_CERT_DIR");
    ::unsetenv("SSL_CERT_FILE");
    std::filesystem::remove_all(folder);
}

TEST_F(TlsTransportTest, AProvenPeerTakesRequestsOverItsOwnConnection) {
    auto options = with(authority.issue({"DNS:example.org"}));
    options.verifyClients = true;
    Peer server(trusting(authority), TransportType::TLS, options);
    // The server will address this peer by its IP address, so that is what the certificate has to
    // prove.
    Peer proven(trusting(authority), TransportType::TLS, with(authority.issue({"IP:127.0.0.1"})));
    auto request = requestTo(server.transport->tuple(), proven);
    // Offers the connection for requests in the other direction.
    request->header(h_Vias).front().setFlag("alias");
    proven.stack.send(std::move(request), &proven);
    ASSERT_TRUE(await(server, proven));

    server.stack.send(server.request(OPTIONS, proven), &server);
    const auto back = await(proven, server);
    ASSERT_TRUE(back);
    // The client had connected to the server's listening port. A request from that port came back
    // over the same connection; a new one from the server would normally have a port of its own.
    EXPECT_EQ(back->getSource().getPort(), server.transport->port());
}

}  // namespace
}  // namespace resip
