/*
 * Parses the same bytes as a reply to a question for each of five record types, ignoring the
 * results.
 */
#include "dns/DnsReply.h"

using namespace resip;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    for (const int type :
         {kDnsType<DnsHostRecord>, kDnsType<DnsCnameRecord>, kDnsType<DnsAAAARecord>,
          kDnsType<DnsSrvRecord>, kDnsType<DnsNaptrRecord>}) {
        DnsReply::parse({type, "a.test"}, {data, size});
    }
    return 0;
}
