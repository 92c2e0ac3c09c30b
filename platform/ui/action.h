#pragma once
#include <cstring>
#include <typeindex>

#include "platform/base/object.h"
#include "platform/ui/responder.h"

namespace dulm {

/// What to call on whom when a control is used or a gesture seen: `{this, &BWLButton::touchDragEnter}`. The method takes
/// nothing, the sender, or the sender and the event:
///
///     void touchDragEnter(UIControl& sender, const UIEvent& event);
///
/// A target that has gone is not called. Two actions are equal when target and method are, so one can be taken back.
class UIAction {
public:
    template <class T, class C, class... Parameters>
    UIAction(T* target, void (C::*method)(Parameters...)) : target_(strong(static_cast<NSObject*>(target))), type_(typeid(method)) {
        static_assert(sizeof method <= sizeof method_);
        std::memcpy(method_, &method, sizeof method);
        call_ = [target, method](NSObject& sender, const UIEvent* event) { call(static_cast<C*>(target), method, sender, event); };
    }
    /// Any code, as long as the target lives. Equal to nothing but its copies.
    template <class F>
    requires std::is_invocable_v<F> UIAction(NSObject* target, F code) : target_(strong(target)), type_(typeid(F)) {
        const auto kept = std::make_shared<F>(std::move(code));
        const void* identity = kept.get();
        std::memcpy(method_, &identity, sizeof identity);
        call_ = [kept](NSObject&, const UIEvent*) { (*kept)(); };
    }

    void operator()(NSObject& sender, const UIEvent* event = nullptr) const {
        if (auto alive = target_.lock()) call_(sender, event);
    }
    std::shared_ptr<NSObject> target() const { return target_.lock(); }
    friend bool operator==(const UIAction& a, const UIAction& b) {
        return a.type_ == b.type_ && !std::memcmp(a.method_, b.method_, sizeof a.method_) && !a.target_.owner_before(b.target_) &&
               !b.target_.owner_before(a.target_);
    }

private:
    template <class C>
    static void call(C* target, void (C::*method)(), NSObject&, const UIEvent*) {
        (target->*method)();
    }
    template <class C, class S>
    static void call(C* target, void (C::*method)(S&), NSObject& sender, const UIEvent*) {
        (target->*method)(dynamic_cast<S&>(sender));
    }
    template <class C, class S>
    static void call(C* target, void (C::*method)(S&, const UIEvent&), NSObject& sender, const UIEvent* event) {
        (target->*method)(dynamic_cast<S&>(sender), event ? *event : UIEvent());
    }

    std::weak_ptr<NSObject> target_;
    std::type_index type_;
    char method_[2 * sizeof(void*)] = {};
    std::function<void(NSObject&, const UIEvent*)> call_;
};

/// A delegate's or a data source's answers, or those of its interface when there is none.
template <class Interface, class T>
std::shared_ptr<Interface> orStandardAnswers(const std::shared_ptr<T>& given) {
    auto answers = std::dynamic_pointer_cast<Interface>(given);
    return answers ? answers : std::make_shared<Interface>();
}

/// Calls a method of the first object that has it, from the first responder on. False when there is none.
template <class T>
bool sendActionToFirstResponder(void (T::*method)()) {
    for (auto responder = UIResponder::firstResponder(); responder; responder = responder->nextResponder())
        if (auto* target = dynamic_cast<T*>(responder.get())) {
            (target->*method)();
            return true;
        }
    return false;
}

}  // namespace dulm
