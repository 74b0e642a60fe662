#pragma once

#include <functional>

#include "sip/message/Message.h"

namespace recon {

/// Any work for the dialog layer's queue.
class PostedWork final : public resip::DumCommand {
public:
    explicit PostedWork(std::function<void()> work) : mWork(std::move(work)) {}
    void executeCommand() override { mWork(); }
    std::ostream& encodeBrief(std::ostream& out) const override { return out << "work for a call"; }

private:
    const std::function<void()> mWork;
};

}  // namespace recon
