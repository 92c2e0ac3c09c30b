#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "platform/base/fail.h"

namespace dulm {

/// A class as a value: `Class(typeid(KJEvent))`, `object->isa()`. Its parent is read from the compiler's own type
/// information, so nobody declares anything.
class Class {
public:
    Class(const std::type_info& type) : type_(&type) {}
    std::string name() const;             // without its namespace
    std::optional<Class> parent() const;  // NSObject has none
    bool isKindOf(Class other) const;
    friend bool operator==(Class a, Class b) { return *a.type_ == *b.type_; }
    size_t hash() const { return type_->hash_code(); }

private:
    const std::type_info* type_;
};

/// Whatever has an identity. Objects live in std::shared_ptr, are made by `make<T>(…)` and are reached backwards
/// through std::weak_ptr. Interfaces don't derive from it.
class NSObject : public std::enable_shared_from_this<NSObject> {
public:
    virtual ~NSObject();
    NSObject(const NSObject&) = delete;
    NSObject& operator=(const NSObject&) = delete;

    Class isa() const { return typeid(*this); }
    virtual bool isEqual(const NSObject& other) const { return this == &other; }
    virtual size_t hash() const { return std::hash<const void*>()(this); }
    virtual std::string description() const;  // "<BXRNode: 0x55…>"

    /// Things kept with the object under a key (the address of a static variable), released last of all, on the thread
    /// that dropped the last reference. Null removes.
    void attach(const void* key, std::shared_ptr<void> value);
    std::shared_ptr<void> attachment(const void* key) const;
    /// The attachment of that key, made if there is none yet, once whatever thread asks.
    std::shared_ptr<void> attachment(const void* key, const std::function<std::shared_ptr<void>()>& makeIfAbsent);

protected:
    NSObject() = default;
    /// Called by `make` once the object may hand itself out. Call the parent's first.
    virtual void didMake() {}

private:
    struct Attachments;
    Attachments& attachments();
    mutable std::atomic<Attachments*> attachments_{nullptr};
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
};

/// The only way to make an object. (Not std::make_shared: there a weak reference keeps the dead object's memory, and the
/// address checker sees no dangling use.)
template <class T, class... A>
std::shared_ptr<T> make(A&&... arguments) {
    std::shared_ptr<T> object(new T(std::forward<A>(arguments)...));
    static_cast<NSObject&>(*object).didMake();
    return object;
}

/// `this` as a shared pointer.
template <class T>
std::shared_ptr<T> strong(T* object) {
    auto owner = object->weak_from_this().lock();
    if (!owner) fail("strong(this) or weakly(this) in a constructor, in a destructor, or on an object not made by make()");
    return {std::move(owner), object};
}

template <class T>
std::weak_ptr<T> weak(T* object) {
    return strong(object);
}

/// A callable that does nothing once the object is gone, and keeps it alive while it runs:
/// `queue->async(weakly(this, [this] { … }))`.
template <class T, class F>
auto weakly(T* object, F function) {
    return [weak = std::weak_ptr<T>(strong(object)), function = std::move(function)](auto&&... arguments) mutable -> void {
        static_assert(std::is_void_v<std::invoke_result_t<F&, decltype(arguments)...>>, "weakly() would drop the result: use weaklyOr()");
        if (auto alive = weak.lock()) function(std::forward<decltype(arguments)>(arguments)...);
    };
}

/// The same for a function with a result, which is `whenGone` once the object is gone:
/// `.onSuccess(weaklyOr(this, Promise<Image>::failed(cancelled), [this](const Data& bytes) { return decode(bytes); }))`.
template <class T, class R, class F>
auto weaklyOr(T* object, R whenGone, F function) {
    return [weak = std::weak_ptr<T>(strong(object)), whenGone = std::move(whenGone),
            function = std::move(function)](auto&&... arguments) mutable -> std::decay_t<std::invoke_result_t<F&, decltype(arguments)...>> {
        if (auto alive = weak.lock()) return function(std::forward<decltype(arguments)>(arguments)...);
        return whenGone;
    };
}

/// Two references to equal objects, or two nulls.
inline bool equal(const std::shared_ptr<const NSObject>& a, const std::shared_ptr<const NSObject>& b) {
    return a == b || (a && b && a->isEqual(*b));
}

}  // namespace dulm
