#pragma once

#include <chrono>
#include <deque>
#include <future>
#include <memory>

#include "JsonApiClientModule.h"

namespace Orvane::JsonApi {

class AnswersBase {
public:
    virtual void onSession(JsonApiClientModule::Session session) = 0;

protected:
    ~AnswersBase() = default;
};

/// Answers that name no question: the n-th belongs to the n-th question since the connection or the
/// log-in began. Several threads may ask. Who has given up keeps his place for a minute, so that a
/// late answer finds it, and nobody there.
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
        auto question = std::make_shared<std::promise<Value>>();
        std::future<Value> answer = question->get_future();
        if (send(std::move(question)) != 0) return none;
        if (answer.wait_for(patience) != std::future_status::ready) return none;
        try {
            return answer.get();
        } catch (const std::future_error&) {
            return none;
        }
    }

    // ---- Worker only.

    void add(Question question) { mPlaces.push_back({std::move(question), Clock::now()}); }

    void answer(const Value& value) {
        const auto latest = Clock::now() - mPatience - std::chrono::minutes(1);
        while (!mPlaces.empty() && (!mPlaces.front().question || mPlaces.front().asked < latest)) {
            mPlaces.pop_front();
        }
        if (mPlaces.empty()) return;
        mPlaces.front().question->set_value(value);
        mPlaces.pop_front();
    }

    void onSession(JsonApiClientModule::Session session) override {
        switch (session) {
            case JsonApiClientModule::Session::Ended:
                return mPlaces.clear();
            case JsonApiClientModule::Session::LoginAsked:
                return add(nullptr);
            case JsonApiClientModule::Session::LoginAnswered:
                // Whatever was asked before has been answered by now, or never will be.
                const auto login = std::find_if(mPlaces.begin(), mPlaces.end(),
                                                [](const Place& place) { return !place.question; });
                if (login != mPlaces.end()) mPlaces.erase(mPlaces.begin(), login + 1);
        }
    }

private:
    using Clock = std::chrono::steady_clock;
    struct Place {
        Question question;  ///< null for the log-in, which has its place among them
        Clock::time_point asked;
    };

    const Value mNone;
    const std::chrono::seconds mPatience;
    std::deque<Place> mPlaces;
};

}  // namespace Orvane::JsonApi
