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
/// An item of a bar is shown by a view, which the method may take as its third parameter, or as the sender in the item's stead.
///
/// A target that has gone is not called. Two actions are equal when target and method are, so one can be taken back.
class UIAction {
public:
    template <class T, class C, class... Parameters>
    UIAction(T* target, void (C::*method)(Parameters...)) : target_(strong(static_cast<NSObject*>(target))), type_(typeid(method)) {
        static_assert(sizeof method <= sizeof method_);
        std::memcpy(method_, &method, sizeof method);
        call_ = [target, method](const Occasion& occasion) { call(static_cast<C*>(target), method, occasion); };
    }
    /// Without a target: for the first that has the method, from the sender's view up.
    template <class C, class... Parameters>
    explicit UIAction(void (C::*method)(Parameters...)) : type_(typeid(method)), hasTarget_(false) {
        std::memcpy(method_, &method, sizeof method);
        call_ = [method](const Occasion& occasion) {
            auto responder = std::dynamic_pointer_cast<UIResponder>(strong(occasion.view));
            while (responder && !dynamic_cast<C*>(responder.get())) responder = responder->nextResponder();
            if (responder) call(dynamic_cast<C*>(responder.get()), method, occasion);
        };
    }
    /// Any code, as long as the target lives. Equal to nothing but its copies.
    template <class F>
    requires std::is_invocable_v<F> UIAction(NSObject* target, F code) : target_(strong(target)), type_(typeid(F)) {
        const auto kept = std::make_shared<F>(std::move(code));
        const void* identity = kept.get();
        std::memcpy(method_, &identity, sizeof identity);
        call_ = [kept](const Occasion&) { (*kept)(); };
    }

    void operator()(NSObject& sender, const UIEvent* event = nullptr, NSObject* view = nullptr) const {
        if (auto alive = target_.lock(); alive || !hasTarget_) call_({&sender, event, view ? view : &sender});
    }
    std::shared_ptr<NSObject> target() const { return target_.lock(); }
    friend bool operator==(const UIAction& a, const UIAction& b) {
        return a.type_ == b.type_ && !std::memcmp(a.method_, b.method_, sizeof a.method_) && !a.target_.owner_before(b.target_) &&
               !b.target_.owner_before(a.target_);
    }

private:
    struct Occasion {
        NSObject* sender;
        const UIEvent* event;
        NSObject* view;
        template <class S>
        S& senderAs() const {
            auto* itself = dynamic_cast<S*>(sender);
            return itself ? *itself : dynamic_cast<S&>(*view);
        }
        UIEvent eventOrNone() const { return event ? *event : UIEvent(); }
    };
    template <class C>
    static void call(C* target, void (C::*method)(), const Occasion&) {
        (target->*method)();
    }
    template <class C, class S>
    static void call(C* target, void (C::*method)(S&), const Occasion& occasion) {
        (target->*method)(occasion.senderAs<S>());
    }
    template <class C, class S>
    static void call(C* target, void (C::*method)(S&, const UIEvent&), const Occasion& occasion) {
        (target->*method)(occasion.senderAs<S>(), occasion.eventOrNone());
    }
    template <class C, class S, class V>
    static void call(C* target, void (C::*method)(S&, const UIEvent&, V&), const Occasion& occasion) {
        (target->*method)(occasion.senderAs<S>(), occasion.eventOrNone(), dynamic_cast<V&>(*occasion.view));
    }

    std::weak_ptr<NSObject> target_;
    std::type_index type_;
    char method_[2 * sizeof(void*)] = {};
    bool hasTarget_ = true;
    std::function<void(const Occasion&)> call_;
};

/// A delegate's or a data source's answers, or those of its interface when there is none.
template <class Interface, class T>
std::shared_ptr<Interface> orStandardAnswers(const std::shared_ptr<T>& given) {
    auto answers = std::dynamic_pointer_cast<Interface>(given);
    return answers ? answers : std::make_shared<Interface>();
}

}  // namespace dulm
