#include "chat/CpimMessage.h"

#include <cstdlib>

#include "chat/IsComposingDocument.h"

using namespace Orvane::CPM;

/// A message that has been written again reads the same, with what it tells of others.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto first = CpimMessage::parse({reinterpret_cast<const char*>(data), size});
    const auto second = CpimMessage::parse(first.encode());
    if (first.body != second.body || !(first.contentType() == second.contentType())) std::abort();
    ImdnDocument::parse(first.body);
    Orvane::IsComposing::parseIsComposingDocument(orv::string(std::string_view(first.body)));
    parseDisposition(first.header("imdn.Disposition-Notification"));
    return 0;
}
