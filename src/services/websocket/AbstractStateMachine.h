/*
 * Runs a state machine whose states and permitted ways a derived class defines. setCurrentState()
 * checks a request and queues it, and move() works the queue off one step at a time: change the
 * state, tell the listeners, then exit() and enter(). A request made from any of these callbacks
 * waits until the current step is complete, so steps never nest.
 */
#pragma once

#include <algorithm>
#include <deque>
#include <string>
#include <vector>

#include "base/LogSubsystem.h"

namespace Orvane {

template <typename Id>
class AbstractStateMachineListener {
public:
    virtual void onStateTransition(Id previous, Id next, int reason) = 0;

protected:
    // Protected and not virtual: nobody can delete a listener through this interface, and the
    // machine does not own its listeners.
    ~AbstractStateMachineListener() = default;
};

/// Who may follow whom, and who hears of it. `Id` is an enumeration. Of one thread.
template <typename Id>
class AbstractStateMachine {
public:
    using Listener = AbstractStateMachineListener<Id>;

    virtual ~AbstractStateMachine() = default;
    AbstractStateMachine(const AbstractStateMachine&) = delete;
    AbstractStateMachine& operator=(const AbstractStateMachine&) = delete;

    // Has the new state already while listeners, exit() and enter() run. A queued step does not
    // show yet.
    Id getCurrentStateId() const { return mCurrent; }
    const char* stateName() const { return nameOf(mCurrent); }

    /// False, and nothing changes, when no way leads there. Inside another transition this one
    /// comes after it.
    bool setCurrentState(Id next, int reason = 0) {
        // The check starts from where the queue will end, not from the current state. If enter()
        // for A to B asks for C and then D, the ways tested are B to C and C to D.
        const Id last = mSteps.empty() ? mCurrent : mSteps.back().to;
        if (!mayFollow(last, next)) {
            LOG_AT(Err, mLogSubsystem,
                   "AbstractStateMachine("
                       << mName << ")::setCurrentState() Invalid state machine transition from "
                       << nameOf(last) << " to " << nameOf(next));
            return false;
        }
        mSteps.push_back({next, reason});
        // Inside a transition the loop in move() picks the step up later, so true then means
        // accepted, not yet reached.
        if (!mIsMoving) move();
        return true;
    }

    /// False for null, and for one that listens already.
    bool addListener(Listener* listener) {
        if (!listener || isListening(listener)) return false;
        mListeners.push_back(listener);
        return true;
    }
    // Works during a round too: forEachListener() asks again before each call. An unknown listener
    // is ignored.
    void removeListener(Listener* listener) { std::erase(mListeners, listener); }

protected:
    // The first state is simply set, with no enter() and no word to listeners. The log subsystem
    // is kept by reference and must outlive the machine.
    AbstractStateMachine(const LogSubsystem& logSubsystem, std::string name, Id first)
        : mLogSubsystem(logSubsystem), mName(std::move(name)), mCurrent(first) {}

    virtual const char* nameOf(Id state) const = 0;  ///< for the log
    virtual bool mayFollow(Id from, Id to) const = 0;
    // After the listeners have heard of the transition.
    virtual void exit(Id from, Id to) = 0;
    virtual void enter(Id from, Id to) = 0;

    /// For whoever may lose listeners meanwhile.
    template <typename Call>
    void forEachListener(Call call) {
        for (Listener* listener : std::vector(mListeners)) {
            if (isListening(listener)) call(*listener);
        }
    }

    const LogSubsystem& logSubsystem() const { return mLogSubsystem; }
    const std::string& name() const { return mName; }

private:
    struct Step {
        Id to;
        int reason;
    };
    // Clears the flag even when a callback throws, since otherwise later requests would only be
    // queued and never run.
    struct Moving {
        explicit Moving(bool& flag) : flag(flag) { flag = true; }
        ~Moving() { flag = false; }
        bool& flag;
    };

    bool isListening(Listener* listener) const {
        return std::find(mListeners.begin(), mListeners.end(), listener) != mListeners.end();
    }
    void move() {
        const Moving moving(mIsMoving);
        while (!mSteps.empty()) {
            const Step step = mSteps.front();
            // Taken off before the callbacks, which may append to the queue. Once it is empty,
            // mCurrent is the right start for the next check.
            mSteps.pop_front();
            const Id from = std::exchange(mCurrent, step.to);
            LOG_AT(Debug, mLogSubsystem,
                   "AbstractStateMachine("
                       << mName << ")::setCurrentState(): State transition from " << nameOf(from)
                       << " to " << nameOf(step.to) << ", reason " << step.reason);
            forEachListener([&](Listener& listener) {
                listener.onStateTransition(from, step.to, step.reason);
            });
            exit(from, step.to);
            enter(from, step.to);
        }
    }

    const LogSubsystem& mLogSubsystem;
    const std::string mName;
    Id mCurrent;
    std::deque<Step> mSteps;
    bool mIsMoving = false;
    std::vector<Listener*> mListeners;
};

}  // namespace Orvane
