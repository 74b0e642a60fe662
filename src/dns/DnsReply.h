#pragma once

#include <compare>
#include <span>
#include <variant>

#include "DnsRecords.h"

namespace resip {

template <typename Record>
inline constexpr int kDnsType = 0;
template <>
inline constexpr int kDnsType<DnsHostRecord> = 1;
template <>
inline constexpr int kDnsType<DnsCnameRecord> = 5;
template <>
inline constexpr int kDnsType<DnsAAAARecord> = 28;
template <>
inline constexpr int kDnsType<DnsSrvRecord> = 33;
template <>
inline constexpr int kDnsType<DnsNaptrRecord> = 35;

struct DnsQuestion {
    int type;
    Data name;  ///< in lower case, without the dot of the root
    friend auto operator<=>(const DnsQuestion&, const DnsQuestion&) = default;
};
std::ostream& operator<<(std::ostream& out, const DnsQuestion& question);

/// Of either kind.
inline bool isForAddresses(const DnsQuestion& question) {
    return question.type == kDnsType<DnsHostRecord> || question.type == kDnsType<DnsAAAARecord>;
}

/// What a name server said to one question.
struct DnsReply {
    using Records = std::variant<std::vector<DnsHostRecord>, std::vector<DnsAAAARecord>,
                                 std::vector<DnsSrvRecord>, std::vector<DnsNaptrRecord>,
                                 std::vector<DnsCnameRecord>>;

    /// A failure, with no records of the question's type.
    DnsReply(int type, DnsStatus status);

    /// Reads a message from the network. What does not make sense is a kDnsServerFailed.
    static DnsReply parse(const DnsQuestion& question, std::span<const unsigned char> message);

    bool isEmpty() const;
    std::size_t bytes() const;  ///< in memory, about

    DnsStatus status;
    std::uint32_t ttl = 0;  ///< seconds for which it holds
    Records records;
};

}  // namespace resip
