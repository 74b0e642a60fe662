/*
 * Turns the bytes of a DNS message into typed records, a status and a TTL. DnsReply::parse builds
 * an Answer, which reads the header and sections through a Reader and follows aliases to the final
 * name. take() then decodes the records of that name into the list that emptyRecords chose by
 * type. The TTL is asked for last, since take() lowers it. A ParseException on the way, such as
 * the Reader's at the message's end, becomes kDnsServerFailed.
 */
#include "DnsReply.h"

#include <ares.h>

#include "base/BaseException.h"

namespace resip {
namespace {

constexpr int kInternetClass = 1;
constexpr int kSoa = 6;
constexpr int kMaxAliases = 16;
constexpr std::size_t kMaxRecords = 128;
constexpr std::size_t kLongestName = 255 * 4;  ///< RFC 1035 3.1, each byte written as "\\ddd"

/// Walks through a message; throws a ParseException where it would leave it.
class Reader {
public:
    Reader(std::span<const unsigned char> message, std::size_t at) : mMessage(message), mAt(at) {
        require(0);
    }

    std::size_t position() const { return mAt; }
    void skip(std::size_t bytes) {
        require(bytes);
        mAt += bytes;
    }
    int read8() {
        require(1);
        return mMessage[mAt++];
    }
    int read16() {
        // A statement of its own, because the operands of | have no fixed order of evaluation and
        // the high byte must be read first: 0x01, 0x2C give 300.
        const int high = read8();
        return high << 8 | read8();
    }
    std::uint32_t read32() {
        const std::uint32_t high = static_cast<std::uint32_t>(read16());
        return high << 16 | static_cast<std::uint32_t>(read16());
    }
    Data readName() {
        char* text = nullptr;
        long length = 0;
        require(1);
        // A name may end in a pointer to another place, so c-ares needs the whole message.
        // `length` is what the name takes up here: 2 for a bare pointer, however long the text
        // becomes.
        check(ares_expand_name(mMessage.data() + mAt, mMessage.data(), size(), &text, &length));
        return take(text, length);
    }
    Data readText() {
        const auto length = static_cast<std::size_t>(read8());
        require(length);
        const auto* text = reinterpret_cast<const char*>(mMessage.data() + mAt);
        mAt += length;
        return {text, length};
    }
    template <typename Address>
    GenericIPAddress readAddress() {
        Address address;
        require(sizeof address);
        // Records can start at any offset, so the bytes are copied, not cast to an address. They
        // stay in network order, as in_addr and in6_addr hold them.
        std::memcpy(&address, mMessage.data() + mAt, sizeof address);
        mAt += sizeof address;
        return GenericIPAddress(address);
    }

private:
    int size() const { return static_cast<int>(mMessage.size()); }
    void require(std::size_t bytes) const {
        // Written as a subtraction, which cannot wrap after the first test; mAt + bytes could.
        if (mAt > mMessage.size() || mMessage.size() - mAt < bytes) {
            throw ParseException("DNS message ends early");
        }
    }
    static void check(int status) {
        if (status != ARES_SUCCESS) throw ParseException(ares_strerror(status));
    }
    Data take(char* text, long length) {
        Data name(text);
        // c-ares allocated the text and leaves it to us. It is freed before the length check,
        // whose throw would otherwise leak it.
        ares_free_string(text);
        if (name.size() > kLongestName) throw ParseException("no name is that long");
        mAt += static_cast<std::size_t>(length);
        return name;
    }

    std::span<const unsigned char> mMessage;
    std::size_t mAt;
};

struct ResourceRecord {
    Data owner;
    int type;
    int dnsClass;
    std::uint32_t ttl;
    // Offset of the record's data in the message. A copy of the data alone would not do, since
    // names in it can point to other parts of the message.
    std::size_t content;
};

std::vector<ResourceRecord> readRecords(Reader& in, int count) {
    std::vector<ResourceRecord> records;
    // `count` comes from the message: if it promises more than is there, the Reader throws and the
    // whole reply fails.
    while (count-- > 0) {
        Data owner = in.readName();
        const int type = in.read16();
        const int dnsClass = in.read16();
        const std::uint32_t ttl = in.read32();
        const auto length = static_cast<std::size_t>(in.read16());
        records.push_back({std::move(owner), type, dnsClass, ttl, in.position()});
        // Goes by the stated length, so records of types that are not decoded here are passed over
        // too.
        in.skip(length);
    }
    return records;
}

void read(Reader in, DnsHostRecord& record) {
    record.address = in.readAddress<in_addr>();
}
void read(Reader in, DnsAAAARecord& record) {
    record.address = in.readAddress<in6_addr>();
}
void read(Reader in, DnsCnameRecord& record) {
    record.name = in.readName();
}
void read(Reader in, DnsSrvRecord& record) {
    record.priority = in.read16();
    record.weight = in.read16();
    record.port = in.read16();
    record.target = in.readName();
}
void read(Reader in, DnsNaptrRecord& record) {
    record.order = in.read16();
    record.preference = in.read16();
    record.flags = in.readText();
    record.service = in.readText();
    record.regexp = in.readText();
    record.replacement = in.readName();
}

/// The sections of a message, and the answer that they hold.
class Answer {
public:
    Answer(const DnsQuestion& question, std::span<const unsigned char> message)
        : mMessage(message), mType(question.type), mName(question.name) {
        // Begins behind the two bytes of the message id. The low four bits of the flags are the
        // response code: 0x8183 gives 3, which status() turns into kDnsNoSuchName.
        Reader in(message, 2);
        const int flags = in.read16();
        mCode = flags & 15;
        int questions = in.read16();
        const int answers = in.read16();
        const int authorities = in.read16();
        in.skip(2);
        while (questions-- > 0) {
            mName = in.readName();  // a short one was completed
            in.skip(4);
        }
        mAnswers = readRecords(in, answers);
        mAuthorities = readRecords(in, authorities);
        followAliases();
    }

    DnsStatus status() const {
        switch (mCode) {
            case 0:
                return kDnsOk;
            case 3:
                return kDnsNoSuchName;
            default:
                return kDnsServerFailed;
        }
    }

    template <typename Record>
    void take(std::vector<Record>& records) {
        for (const auto& answer : mAnswers) {
            // mName is the end of the alias chain by now, so only records of that name count. Once
            // kMaxRecords are in, the rest is skipped and no longer touches the TTL.
            if (!answersWith(answer, mType) || records.size() == kMaxRecords) continue;
            read(Reader(mMessage, answer.content), records.emplace_back());
            // A reply holds only as long as its shortest-lived part: an alias with 300 seconds and
            // an address with 60 give 60.
            mTtl = std::min(mTtl, answer.ttl);
        }
    }

    std::uint32_t ttl(bool isEmpty) const { return isEmpty ? negativeTtl() : mTtl; }

private:
    bool answersWith(const ResourceRecord& record, int type) const {
        return record.type == type && record.dnsClass == kInternetClass &&
               record.owner.equalsNoCase(mName);
    }

    void followAliases() {
        // For a CNAME question the alias itself is the answer, not the name behind it.
        if (mType == kDnsType<DnsCnameRecord>) return;
        // When the name asked for leads to a second and that to a third, mName ends as the third
        // and take() looks for its records. The limit ends chains that run in a circle.
        for (int i = 0; i < kMaxAliases; ++i) {
            const auto alias = std::ranges::find_if(mAnswers, [this](const auto& record) {
                return answersWith(record, kDnsType<DnsCnameRecord>);
            });
            if (alias == mAnswers.end()) return;
            mName = Reader(mMessage, alias->content).readName();
            mTtl = std::min(mTtl, alias->ttl);
        }
    }

    /// RFC 2308 5: the zone's SOA record tells how long a name's absence holds.
    std::uint32_t negativeTtl() const {
        for (const auto& record : mAuthorities) {
            if (record.type != kSoa) continue;
            Reader in(mMessage, record.content);
            in.readName();
            in.readName();
            // Behind the two names come serial, refresh, retry and expire, four bytes each; the
            // number read next is the minimum.
            in.skip(16);
            return std::min({mTtl, record.ttl, in.read32()});
        }
        // Without an SOA record nothing tells how long the absence holds. DnsCache::add raises
        // this 0 to its shortest time, one second.
        return 0;
    }

    std::span<const unsigned char> mMessage;
    int mType;
    Data mName;
    int mCode = 0;
    // The largest TTL of RFC 2181. std::min only goes down from here, so a larger number in a
    // record has no effect.
    std::uint32_t mTtl = 0x7FFFFFFF;
    std::vector<ResourceRecord> mAnswers;
    std::vector<ResourceRecord> mAuthorities;
};

std::size_t textOf(const DnsSrvRecord& record) {
    return record.target.size();
}
std::size_t textOf(const DnsNaptrRecord& record) {
    return record.flags.size() + record.service.size() + record.regexp.size() +
           record.replacement.size();
}
std::size_t textOf(const DnsCnameRecord& record) {
    return record.name.size();
}
template <typename Address>
std::size_t textOf(const Address&) {
    return 0;
}

DnsReply::Records emptyRecords(int type) {
    switch (type) {
        case kDnsType<DnsHostRecord>:
            return std::vector<DnsHostRecord>();
        case kDnsType<DnsAAAARecord>:
            return std::vector<DnsAAAARecord>();
        case kDnsType<DnsSrvRecord>:
            return std::vector<DnsSrvRecord>();
        case kDnsType<DnsNaptrRecord>:
            return std::vector<DnsNaptrRecord>();
        // The list chosen here decides, by its element type, which read() decodes the data in
        // take(). Types without a case of their own end up as CNAME.
        default:
            return std::vector<DnsCnameRecord>();
    }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const DnsQuestion& question) {
    switch (question.type) {
        case kDnsType<DnsHostRecord>:
            out << "A ";
            break;
        case kDnsType<DnsAAAARecord>:
            out << "AAAA ";
            break;
        case kDnsType<DnsSrvRecord>:
            out << "SRV ";
            break;
        case kDnsType<DnsNaptrRecord>:
            out << "NAPTR ";
            break;
        default:
            out << "CNAME ";
            break;
    }
    return out << question.name;
}

std::ostream& operator<<(std::ostream& out, DnsStatus status) {
    switch (status) {
        case kDnsOk:
            return out << "ok";
        case kDnsNoSuchName:
            return out << "no such name";
        case kDnsServerFailed:
            return out << "server failed";
        case kDnsNoResponse:
            return out << "no response";
        case kDnsStopped:
            return out << "stopped";
    }
    return out << "unknown";
}

DnsReply::DnsReply(int type, DnsStatus status) : status(status), records(emptyRecords(type)) {}

DnsReply DnsReply::parse(const DnsQuestion& question, std::span<const unsigned char> message) {
    try {
        Answer answer(question, message);
        DnsReply reply(question.type, answer.status());
        std::visit([&](auto& records) { answer.take(records); }, reply.records);
        reply.ttl = answer.ttl(reply.isEmpty());
        return reply;
    } catch (const ParseException&) {
        // Records that were decoded before the exception are dropped.
        return {question.type, kDnsServerFailed};
    }
}

bool DnsReply::isEmpty() const {
    return std::visit([](const auto& records) { return records.empty(); }, records);
}

std::size_t DnsReply::bytes() const {
    return std::visit(
        [](const auto& records) {
            // An estimate for the byte limit of DnsCache: the fixed sizes plus the lengths of the
            // texts that the records hold.
            std::size_t sum = sizeof(DnsReply);
            for (const auto& record : records) sum += sizeof record + textOf(record);
            return sum;
        },
        records);
}

}  // namespace resip
