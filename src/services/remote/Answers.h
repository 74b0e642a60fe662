#pragma once

#include <algorithm>
#include <chrono>
#include <deque>
#include <future>
#include <iterator>
#include <memory>
#include <mutex>

#include "JsonApiClientModule.h"

namespace Orvane::JsonApi {

class AnswersBase {
public:
    virtual void onSession(JsonApiClientModule::Session session) = 0;

protected:
    ~AnswersBase() = default;
};

/// Answers that name no question: they come in the order of the questions, but some never do.
/// Several threads may ask.
///
/// Who has given up keeps his place for a minute, since his answer may be late. While he stands
/// before somebody who waits, an answer may be for either of them, and is kept. When as many have
/// come as were asked for, each gets his own. When the one who waits gives up before that, the
/// answer is his: the other one's is lost.
template <typename Value>
class Answers final : public AnswersBase {
    /// One that is dropped tells its caller that no answer will come.
    using Question = std::shared_ptr<std::promise<Value>>;

public:
    /// `none` is what a caller gets without an answer.
    explicit Answers(Value none, std::chrono::seconds patience = std::chrono::seconds(30))
        : mNone(std::move(none)), mPatience(patience) {}

    const Value& none() const { return mNone; }

    /// Any thread but the worker, which has to call `add` with the question when it has been sent.
    /// `send` hands it on, or returns other than 0.
    template <typename Send>
    Value ask(Send send) {
        const Value none = mNone;  // this object may end while its callers wait
        const auto patience = mPatience;
        const auto places = mPlaces;
        auto question = std::make_shared<std::promise<Value>>();
        const std::weak_ptr<std::promise<Value>> asked = question;
        std::future<Value> answer = question->get_future();
        if (send(std::move(question)) != 0) return none;
        if (answer.wait_for(patience) != std::future_status::ready) places->giveUp(asked.lock());
        if (answer.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return none;
        try {
            return answer.get();
        } catch (const std::future_error&) {
            return none;
        }
    }

    // ---- Worker only.

    void add(Question question) { mPlaces->add(std::move(question)); }

    void answer(const Value& value) {
        mPlaces->answer(value, Clock::now() - mPatience - std::chrono::minutes(1));
    }

    void onSession(JsonApiClientModule::Session session) override {
        switch (session) {
            case JsonApiClientModule::Session::Ended:
                return mPlaces->closeAll();
            case JsonApiClientModule::Session::LoginAsked:
                return mPlaces->addLogin();
            case JsonApiClientModule::Session::LoginAnswered:
                // Whatever was asked before has been answered by now, or never will be.
                return mPlaces->closeUntilLogin();
        }
    }

private:
    using Clock = std::chrono::steady_clock;

    /// Shared with the callers, on their threads.
    class Places {
    public:
        void add(Question question) {
            const std::lock_guard lock(mMutex);
            mPlaces.push_back({State::Waits, std::move(question), Clock::now()});
        }
        void addLogin() {
            const std::lock_guard lock(mMutex);
            mPlaces.push_back({State::Login, nullptr, Clock::now()});
        }
        void answer(const Value& value, Clock::time_point latest) {
            const std::lock_guard lock(mMutex);
            while (!mPlaces.empty() && mPlaces.front().state != State::Waits &&
                   mPlaces.front().asked < latest) {
                mPlaces.pop_front();
            }
            mAnswers.push_back(value);
            handOut();
        }
        void giveUp(const Question& question) {
            const std::lock_guard lock(mMutex);
            const auto place = std::ranges::find(mPlaces, question, &Place::question);
            if (!question || place == mPlaces.end()) return;
            const auto waits = [](const Place& other) { return other.state == State::Waits; };
            if (std::count_if(mPlaces.begin(), place, waits) < std::ssize(mAnswers)) {
                mPlaces.erase(std::stable_partition(mPlaces.begin(), place, waits), place);
            } else {
                place->state = State::HasLeft;
            }
            handOut();
        }
        void closeAll() {
            const std::lock_guard lock(mMutex);
            close(std::ssize(mPlaces));
        }
        void closeUntilLogin() {
            const std::lock_guard lock(mMutex);
            const auto login = std::ranges::find(mPlaces, State::Login, &Place::state);
            if (login != mPlaces.end()) close(login - mPlaces.begin() + 1);
        }

    private:
        enum class State { Waits, HasLeft, Login };
        struct Place {
            State state;
            Question question;  ///< none for the log-in, which has its place among them
            Clock::time_point asked;
        };

        /// Gives away the answers whose owners are certain.
        void handOut() {
            while (!mAnswers.empty() && !mPlaces.empty()) {
                const bool isCertain =
                    mPlaces.front().state != State::HasLeft || mAnswers.size() >= mPlaces.size() ||
                    std::ranges::find(mPlaces, State::Waits, &Place::state) == mPlaces.end();
                if (!isCertain) return;
                if (mPlaces.front().state != State::Login) handOutFirst();
                mPlaces.pop_front();
            }
            mAnswers.clear();
        }
        void handOutFirst() {
            mPlaces.front().question->set_value(mAnswers.front());
            mAnswers.pop_front();
        }
        /// No more answers come for the first `count`.
        void close(std::ptrdiff_t count) {
            for (; count > 0; --count, mPlaces.pop_front()) {
                if (mPlaces.front().state == State::Waits && !mAnswers.empty()) handOutFirst();
            }
            mAnswers.clear();
        }

        std::mutex mMutex;  ///< guards the rest
        std::deque<Place> mPlaces;
        std::deque<Value> mAnswers;  ///< those that are kept
    };

    const Value mNone;
    const std::chrono::seconds mPatience;
    const std::shared_ptr<Places> mPlaces = std::make_shared<Places>();
};

}  // namespace Orvane::JsonApi
