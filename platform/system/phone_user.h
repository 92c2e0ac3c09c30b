#pragma once
#include "platform/base/property.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Whose phone it is: one person after another, or a guest. Who decides that says so here before anybody else hears of it, and at every
/// launch. What belongs to a person then needs no listener that takes it back:
///
///     Personal<std::vector<Page>> history_;                                          // as good as new for the next person
///     service.ask(question, forSamePerson(this, [this](const Answer& answer) { … }));  // does nothing once the phone is another's
///
/// What the disk keeps bears the person's ID, or is removed by who decides. Any thread may ask.
class PhoneUser : public NSObject {
public:
    static PhoneUser& current() { return shared<PhoneUser>(); }

    /// Empty for a guest. The first call of a program tells who it has been from its start.
    void becomes(const std::string& userID) {
        const auto before = userID_.get();
        userID_ = userID;
        if (!before || before == userID) return;
        ++*turn_;
        former = *before;
    }

    std::optional<std::string> id() const { return userID_; }  // none before the program knows

    /// Who had the phone before. To be watched, on the main thread, by what has to leave the screen at once.
    Property<std::string> former;

    /// Whether it is still the turn of the person who had the phone when this was made. Who comes back begins a new turn.
    class Turn {
    public:
        Turn() : now_(current().turn_), number_(*now_) {}
        bool isOver() const { return *now_ != number_; }

    private:
        std::shared_ptr<const std::atomic<uint64_t>> now_;  // asked also by destructors, when nothing shared is left
        uint64_t number_;
    };

private:
    const std::shared_ptr<std::atomic<uint64_t>> turn_ = std::make_shared<std::atomic<uint64_t>>(0);
    Property<std::optional<std::string>> userID_;
};

/// A value that belongs to whose phone it is: for the next person it is as new. Looking at it may renew it, so threads that share it need a
/// lock for that, too.
template <class T>
class Personal {
public:
    T& operator*() const {
        if (turn_.isOver()) {
            turn_ = {};
            value_ = T();
        }
        return value_;
    }
    T* operator->() const { return &**this; }

private:
    mutable PhoneUser::Turn turn_;
    mutable T value_{};
};

/// Like `weakly`, and does nothing either once the phone is another person's.
template <class T, class F>
auto forSamePerson(T* object, F function) {
    return weakly(object, [turn = PhoneUser::Turn(), function = std::move(function)](auto&&... arguments) mutable {
        if (!turn.isOver()) function(std::forward<decltype(arguments)>(arguments)...);
    });
}

}  // namespace dulm
