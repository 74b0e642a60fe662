/*
 * Turns a list of short steps into a sipp scenario and runs sipp with it for one call. The
 * constructor chooses callerScenario() or calleeScenario(), writes the XML to a file and starts
 * the process. Both go through the steps in order: parse() splits a step, then receive(),
 * request() and send() write its XML, while a few counters carry over from step to step. Bracketed
 * words such as [branch] are filled in by sipp when it runs. A test then calls wait() for the exit
 * code.
 */
#pragma once

#include <unistd.h>

#include <cctype>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "Program.h"

namespace resip {

/// The other end of one call, played by sipp. Its part is a list of steps:
///
///     "< INVITE"              waits for a request
///     "<? 100"                takes a response if it comes
///     "> 183 sdp|RSeq: 5"     answers, with a session description and more headers
///     "> 200 INVITE"          answers the INVITE, though other requests came after it
///     "> 180 elsewhere"       another place that the call has reached
///     "> BYE"                 sends a request
///     "> INFO|Content-Type: text/plain||line|line"       with a body
///     "> INFO|CSeq: 9 INFO"   out of its turn
///     "> INVITE|Contact: <sip:sipp@127.0.0.2>"   from another address
///     "< 180|RSeq"            keeps a number from that header for "[$kept]" in later steps
///     "pause 200"             milliseconds
///
/// It ends with 0 when everything came as it should, and nothing else.
class Sipp {
public:
    /// `remotePort` 0: it waits to be called.
    Sipp(const std::vector<std::string>& steps, int remotePort = 0)
        : mFile("sipp-" + std::to_string(::getpid()) + ".xml"), port(freePort()) {
        std::ofstream(mFile) << (remotePort ? callerScenario(steps) : calleeScenario(steps));
        // One call, then sipp exits. A message that does not come ends its wait after 6 s, and the
        // whole run is cut off after 8 s with an error, so a test cannot hang on it.
        std::vector<std::string> options{"sipp",
                                         "-sf",
                                         mFile,
                                         "-m",
                                         "1",
                                         "-i",
                                         "127.0.0.1",
                                         "-p",
                                         std::to_string(port),
                                         "-nostdin",
                                         "-timeout",
                                         "8s",
                                         "-timeout_error",
                                         "-recv_timeout",
                                         "6000"};
        if (remotePort) options.push_back("127.0.0.1:" + std::to_string(remotePort));
        mProgram.emplace(std::move(options));
        if (!remotePort) ::usleep(300'000);  // it says nowhere when it listens
    }
    ~Sipp() {
        // The process ends before its scenario is removed.
        mProgram.reset();
        std::filesystem::remove(mFile);
    }
    static bool isInstalled() { return Program::isInstalled("sipp"); }

    bool isRunning() const { return mProgram->isRunning(); }
    int wait() { return mProgram->wait(); }

private:
    struct Step {
        bool sends;
        bool optional;
        std::string name;  ///< a method or a status code
        // Set by any further word other than "sdp" and "elsewhere".
        bool answersInvite;
        bool hasSdp;
        bool isElsewhere;
        // Lines that each end in a newline, or empty. In a step that receives, it is the name of
        // the header to keep a number from.
        std::string headers;
        std::string body;
        bool isResponse() const { return std::isdigit(name[0]); }
    };

    // The words before the first bar say what to do, the rest is headers and body. ">
    // INFO|Content-Type: text/plain||line|line" gives the name INFO, the headers "Content-Type:
    // text/plain\n" and the body "line\nline\n".
    static Step parse(const std::string& text) {
        std::istringstream words(text.substr(0, text.find('|')));
        std::string direction, word;
        Step step{};
        words >> direction >> step.name;
        step.sends = direction == ">";
        step.optional = direction == "<?";
        // The conditional yields one of the three flags itself, and the assignment sets it.
        while (words >> word) {
            (word == "sdp"         ? step.hasSdp
             : word == "elsewhere" ? step.isElsewhere
                                   : step.answersInvite) = true;
        }
        std::string rest = text.find('|') == text.npos ? "" : text.substr(text.find('|') + 1);
        for (char& c : rest) c = c == '|' ? '\n' : c;
        // Two bars in a row have become an empty line, which parts headers from body. The body is
        // copied first, since the resize cuts it off.
        if (const auto blank = rest.find("\n\n"); blank != rest.npos) {
            step.body = rest.substr(blank + 2) + "\n";
            rest.resize(blank);
        }
        step.headers = rest.empty() ? "" : rest + "\n";
        return step;
    }

    // With `repeats`, sipp sends the message again, first after 500 ms, until something answers
    // it. CDATA keeps the angle brackets of SIP addresses from being read as XML.
    static std::string send(const std::string& message, const Step& step, bool repeats) {
        const std::string sdp =
            "v=0\no=- 1 1 IN IP4 127.0.0.1\ns=-\nc=IN IP4 127.0.0.1\nt=0 0\n"
            "m=audio 5000 RTP/AVP 0\n";
        // A step's own Contact replaces the usual one only when it is the first of its headers;
        // further down, both would be sent. With "sdp" the step's own body is left out. sipp works
        // out [len].
        return std::string("<send") + (repeats ? " retrans=\"500\"" : "") + "><![CDATA[\n" +
               message +
               (step.headers.starts_with("Contact:")
                    ? ""
                    : "Contact: <sip:sipp@[local_ip]:[local_port]>\n") +
               step.headers +
               (step.hasSdp ? "Content-Type: application/sdp\nContent-Length: [len]\n\n" + sdp
                            : "Content-Length: [len]\n\n" + step.body) +
               "]]></send>\n";
    }

    // With rrs, sipp keeps the route and the Contact of what it receives, which is where
    // [next_url] in later requests comes from.
    static std::string receive(const Step& step, const std::string& actions) {
        return std::string("<recv ") + (step.isResponse() ? "response" : "request") + "=\"" +
               step.name + "\" rrs=\"true\"" + (step.optional ? " optional=\"true\"" : "") + ">" +
               actions + "</recv>\n";
    }

    // `number` is used unless the step's headers begin with a CSeq of their own. A branch that is
    // not given is a new one for each message.
    static std::string request(const Step& step, const std::string& uri, const std::string& from,
                               const std::string& to, int number,
                               const std::string& branch = "[branch]") {
        return step.name + " " + uri +
               " SIP/2.0\nVia: SIP/2.0/UDP [local_ip]:[local_port];branch=" + branch +
               "\nFrom: " + from + "\nTo: " + to + "\nCall-ID: [call_id]\nMax-Forwards: 70\n" +
               (step.headers.starts_with("CSeq:")
                    ? ""
                    : "CSeq: " + std::to_string(number) + " " + step.name + "\n");
    }

    static std::string scenario(const std::string& steps) {
        return "<?xml version=\"1.0\" encoding=\"ISO-8859-1\" ?>\n<scenario name=\"test\">\n" +
               steps + "</scenario>\n";
    }

    static std::string pause(const std::string& step) {
        // Skips the six characters of "pause ", so "pause 200" gives 200.
        return "<pause milliseconds=\"" + step.substr(6) + "\"/>\n";
    }

    static std::string callerScenario(const std::vector<std::string>& steps) {
        std::string out;
        // The CSeq of the latest request that counts; ACK and CANCEL do not.
        int number = 0;
        // Steps since the last INVITE. Pauses and receptions count too, because sipp makes a
        // branch from the message's place in the scenario.
        int sinceInvite = 0;
        for (const auto& text : steps) {
            ++sinceInvite;
            if (text.starts_with("pause")) {
                out += pause(text);
                continue;
            }
            const Step step = parse(text);
            if (!step.sends && !step.headers.empty()) {
                // "< 180|RSeq" searches the header "RSeq:" for digits; the cut takes off the
                // newline that parse() added. With check_it the call fails when there are none.
                // sipp refuses a variable that is used just once, so a later step has to use
                // "[$kept]".
                out += receive(step, "<action><ereg regexp=\"[0-9]+\" search_in=\"hdr\" header=\"" +
                                         step.headers.substr(0, step.headers.size() - 1) +
                                         ":\" check_it=\"true\" assign_to=\"kept\"/></action>");
            } else if (!step.sends) {
                out += receive(step, "");
            } else if (step.isResponse()) {
                // Answers the last request received by copying its headers. The reason phrase is
                // just "x".
                out += send("SIP/2.0 " + step.name +
                                " x\n[last_Via:]\n[last_From:]\n[last_To:]\n[last_Call-ID:]\n"
                                "[last_CSeq:]\n",
                            step, false);
            } else {
                // These two go out once, without a timer, and with CSeq 1. They therefore fit an
                // INVITE that was the first request; after a later one the step must bring its own
                // CSeq.
                const bool repeats = step.name == "ACK" || step.name == "CANCEL";
                if (!repeats) ++number;
                if (step.name == "INVITE") sinceInvite = 0;
                // For "> INVITE", "< 100", "> CANCEL" the count is 2, and [branch-2] is the branch
                // made two messages earlier.
                const std::string branch =  // a CANCEL has that of its INVITE
                    step.name == "CANCEL" ? "[branch-" + std::to_string(sinceInvite) + "]"
                                          : "[branch]";
                // The first request goes to the address under test, as do an ACK or CANCEL before
                // the next one. Later requests go to the Contact that the peer gave.
                const std::string uri =
                    number == 1 ? "sip:bob@[remote_ip]:[remote_port]" : "[next_url]";
                // The To of a CANCEL has to equal that of its INVITE, which had no tag yet; other
                // requests take the tag as soon as the peer has given one.
                out += send(request(step, uri, "<sip:sipp@[local_ip]>;tag=s",
                                    step.name == "CANCEL" ? "<sip:bob@[remote_ip]>"
                                                          : "<sip:bob@[remote_ip]>[peer_tag_param]",
                                    repeats ? 1 : number, branch),
                            step, !repeats);
            }
        }
        return scenario(out);
    }

    static std::string calleeScenario(const std::vector<std::string>& steps) {
        // Keeps a whole header in a sipp variable, where messages that arrive later do not replace
        // it as they do the [last_...] words.
        const auto keep = [](const char* header, const char* name) {
            return std::string("<ereg regexp=\".*\" search_in=\"hdr\" header=\"") + header +
                   ":\" assign_to=\"" + name + "\"/>";
        };
        std::string out;
        // Whether the last step that received something was an INVITE. It decides which headers a
        // response copies.
        bool answersInvite = true;
        int number = 0;
        for (const auto& text : steps) {
            if (text.starts_with("pause")) {
                out += pause(text);
                continue;
            }
            const Step step = parse(text);
            if (!step.sends) {
                // Only an INVITE has its headers kept. So "> 200 INVITE" can still answer it
                // after, say, a PRACK has come and been answered.
                answersInvite = step.name == "INVITE";
                out += receive(step, answersInvite
                                         ? "<action>" + keep("Via", "via") + keep("From", "from") +
                                               keep("To", "to") + keep("CSeq", "cseq") + "</action>"
                                         : "");
            } else if (!step.isResponse()) {
                // Its own requests count from 1, apart from the caller's numbers. They go to the
                // From kept from the INVITE, so that must have come before.
                const bool repeats = step.name == "ACK";
                if (!repeats) ++number;
                out += send(
                    request(step, "[next_url]", "<sip:bob@[local_ip]>;tag=s", "[$from]", number),
                    step, !repeats);
            } else if (answersInvite || step.answersInvite) {
                // The tag is "s", or "e" for another place, which gives the caller a second dialog
                // from the same INVITE. Only a 200 is repeated, since over UDP it has to be sent
                // until the ACK comes.
                out +=
                    send("SIP/2.0 " + step.name + " x\nVia:[$via]\nFrom:[$from]\nTo:[$to];tag=" +
                             (step.isElsewhere ? "e" : "s") + "\n[last_Call-ID:]\nCSeq:[$cseq]\n",
                         step, step.name == "200");
            } else {
                // Other requests are answered from the last one received, and no tag is added to
                // its To.
                out += send("SIP/2.0 " + step.name +
                                " x\n[last_Via:]\n[last_From:]\n[last_To:]\n[last_Call-ID:]\n"
                                "[last_CSeq:]\n",
                            step, false);
            }
        }
        // sipp refuses a scenario with a variable that is set but not used; naming them here
        // counts as a use, whatever the steps do.
        return scenario(out + "<Reference variables=\"via,from,to,cseq\"/>\n");
    }

    // Named after the process and put in the working directory, so one process can have one Sipp
    // at a time.
    const std::string mFile;
    std::optional<Program> mProgram;

public:
    const int port;
};

}  // namespace resip
