#pragma once
#include <memory>
#include <utility>

namespace net {

/// A pointer that is null once its target says so. It may travel between threads, but only the target's own may look.
template <class T>
class WeakPtr {
public:
    WeakPtr() = default;
    T* get() const { return flag_.expired() ? nullptr : target_; }
    explicit operator bool() const { return get() != nullptr; }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }

    /// A callable that does nothing once the target is gone: `runner->PostTask(weak.Bind([this] { … }));`
    template <class Call>
    auto Bind(Call call) const {
        return [weak = *this, call = std::move(call)](auto&&... arguments) mutable {
            if (weak) call(std::forward<decltype(arguments)>(arguments)...);
        };
    }

private:
    template <class>
    friend class WeakPtrMaker;
    WeakPtr(std::weak_ptr<const void> flag, T* target) : flag_(std::move(flag)), target_(target) {}
    std::weak_ptr<const void> flag_;
    T* target_ = nullptr;
};

/// Stands last among the members of a class that isn't kept in shared pointers, so that its pointers are null before anything
/// else of it is gone.
template <class T>
class WeakPtrMaker {
public:
    explicit WeakPtrMaker(T* target) : target_(target) {}
    WeakPtrMaker(const WeakPtrMaker&) = delete;

    WeakPtr<T> GetWeakPtr() {
        if (!flag_) flag_ = std::make_shared<char>();
        return {flag_, target_};
    }
    void InvalidateWeakPtrs() { flag_.reset(); }  // those that are out; new ones are valid

private:
    T* const target_;
    std::shared_ptr<char> flag_;
};

}  // namespace net
