/*
 * Hands out reactors, each with its own resolver, and starts one only when it is needed. The
 * initialize calls merely raise the number wanted; getReactor starts reactors up to that number
 * while it can, then goes round them. Users are counted, and the last release deletes the pool.
 */
#include "MediaTransportsReactorFactoryInterface.h"

#include <system_error>
#include <thread>

#include "Resolver.h"
#include "base/LogSubsystem.h"
#include "base/ThreadPriority.h"
#include "reactor/Reactor.h"

namespace Orvane::Media {
namespace {

constexpr int kPriority = -10;

}  // namespace

MediaTransportsReactorFactory* MediaTransportsReactorFactory::create() {
    return new MediaTransportsReactorFactoryInterface;
}

void MediaTransportsReactorFactoryInterface::initialize() {
    // The system may answer 0 when it does not know.
    add(std::max(1U, std::thread::hardware_concurrency()));
}

void MediaTransportsReactorFactoryInterface::initializeSingleReactor() {
    add(1);
}

void MediaTransportsReactorFactoryInterface::add(unsigned reactors) {
    LOG_AT(Info, LogSubsystem::MEDIA,
           "initializing MediaTransportsReactorFactory with " << reactors << " reactors");
    std::lock_guard lock(mMutex);
    mWanted += reactors;
}

// Called with mMutex held. The reference taken here is given back in the destructor.
void MediaTransportsReactorFactoryInterface::start() {
    auto reactor = std::make_unique<resip::Reactor>("MediaTransportsReactor");
    reactor->addRef();
    reactor->start();
    // Others can wait, media cannot.
    reactor->post(resip::makeStaticReadCallback([] { resip::raiseThisThread(kPriority); }));
    auto resolver = std::make_shared<resip::Resolver>(*reactor);
    mReactors.push_back({reactor.release(), std::move(resolver)});
}

resip::Reactor* MediaTransportsReactorFactoryInterface::getReactor() {
    std::lock_guard lock(mMutex);
    // Large servers have more processors than a container may have threads.
    try {
        if (mReactors.size() < mWanted) start();
    } catch (const std::system_error&) {
        if (mReactors.empty()) throw;
        // No new attempt until add raises the number again.
        mWanted = static_cast<unsigned>(mReactors.size());
    }
    if (mReactors.empty()) return nullptr;
    // With 2 wanted, the first two calls each start a reactor and return it, at 0 and 1; the third
    // has 2 % 2 and returns to the first.
    return mReactors[mNext++ % mReactors.size()].reactor;
}

std::shared_ptr<resip::Resolver> MediaTransportsReactorFactoryInterface::getResolver(
    resip::Reactor* reactor) {
    std::lock_guard lock(mMutex);
    for (const Entry& entry : mReactors) {
        if (entry.reactor == reactor) return entry.resolver;
    }
    return nullptr;
}

void MediaTransportsReactorFactoryInterface::addRef() {
    std::lock_guard lock(mMutex);
    ++mUseCount;
}

void MediaTransportsReactorFactoryInterface::release() {
    {
        std::lock_guard lock(mMutex);
        if (mUseCount == 0 || --mUseCount > 0) return;
    }
    // Outside the lock, for the mutex goes with the pool.
    destroy();
}

void MediaTransportsReactorFactoryInterface::destroy() {
    delete this;
}

MediaTransportsReactorFactoryInterface::~MediaTransportsReactorFactoryInterface() {
    for (Entry& entry : mReactors) {
        // The resolver was built on the reactor, so it goes first.
        entry.resolver.reset();
        entry.reactor->release();
    }
}

}  // namespace Orvane::Media
