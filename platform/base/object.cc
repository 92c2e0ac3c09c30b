#include "platform/base/object.h"

#include <cxxabi.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>

namespace dulm {

std::string Class::name() const {
    int status = 0;
    char* text = abi::__cxa_demangle(type_->name(), nullptr, nullptr, &status);
    std::string result = text ? text : type_->name();
    std::free(text);
    const size_t arguments = result.find('<');  // only what stands before them is a namespace
    const size_t colon = result.rfind(':', arguments);
    return colon == std::string::npos ? result : result.substr(colon + 1);
}

/// The base through which a type is an NSObject.
static const std::type_info* baseObject(const std::type_info* type) {
    auto isObject = [](const std::type_info* t) { return *t == typeid(NSObject) || baseObject(t); };
    if (*type == typeid(NSObject)) return nullptr;
    if (auto* one = dynamic_cast<const abi::__si_class_type_info*>(type)) return isObject(one->__base_type) ? one->__base_type : nullptr;
    if (auto* many = dynamic_cast<const abi::__vmi_class_type_info*>(type))
        for (unsigned i = 0; i < many->__base_count; ++i)
            if (isObject(many->__base_info[i].__base_type)) return many->__base_info[i].__base_type;
    return nullptr;
}

std::optional<Class> Class::parent() const {
    if (auto* base = baseObject(type_)) return Class(*base);
    return std::nullopt;
}

bool Class::isKindOf(Class other) const {
    for (std::optional<Class> one = *this; one; one = one->parent())
        if (*one == other) return true;
    return false;
}

struct NSObject::Attachments {
    std::recursive_mutex mutex;  // a leaf: making an attachment may only read others
    std::map<const void*, std::shared_ptr<void>> values;
};

NSObject::~NSObject() {
    if (attachments_.load(std::memory_order_acquire)) delete attachments_.exchange(nullptr);  // few have any
}

std::string NSObject::description() const {
    char address[32];
    std::snprintf(address, sizeof address, "%p", static_cast<const void*>(this));
    return "<" + isa().name() + ": " + address + ">";
}

NSObject::Attachments& NSObject::attachments() {
    Attachments* all = attachments_.load(std::memory_order_acquire);
    if (!all) {
        auto fresh = std::make_unique<Attachments>();
        if (attachments_.compare_exchange_strong(all, fresh.get())) all = fresh.release();
    }
    return *all;
}

void NSObject::attach(const void* key, std::shared_ptr<void> value) {
    if (!value && !attachments_.load(std::memory_order_acquire)) return;
    Attachments& all = attachments();
    std::lock_guard guard(all.mutex);
    std::swap(all.values[key], value);  // the old value dies with the parameter, outside the lock
    if (!all.values[key]) all.values.erase(key);
}

std::shared_ptr<void> NSObject::attachment(const void* key) const {
    Attachments* all = attachments_.load(std::memory_order_acquire);
    if (!all) return nullptr;
    std::lock_guard guard(all->mutex);
    auto found = all->values.find(key);
    return found == all->values.end() ? nullptr : found->second;
}

std::shared_ptr<void> NSObject::attachment(const void* key, const std::function<std::shared_ptr<void>()>& makeIfAbsent) {
    Attachments& all = attachments();
    std::lock_guard guard(all.mutex);
    auto& place = all.values[key];
    if (!place) place = makeIfAbsent();
    return place;
}

}  // namespace dulm
