#include "platform/url/url_protocol.h"

namespace dulm {

namespace {
struct Registry : NSObject {
    Lock lock;
    std::vector<NSURLProtocolClass> classes;  // the newest first
};
}  // namespace

void NSURLProtocol::registerClass(const NSURLProtocolClass& protocolClass) {
    auto& registry = shared<Registry>();
    std::lock_guard guard(registry.lock);
    registry.classes.insert(registry.classes.begin(), protocolClass);
}

void NSURLProtocol::unregisterClass(Class type) {
    auto& registry = shared<Registry>();
    std::lock_guard guard(registry.lock);
    std::erase_if(registry.classes, [&](auto& one) { return one.type == type; });
}

std::vector<NSURLProtocolClass> NSURLProtocol::registeredClasses() {
    auto& registry = shared<Registry>();
    std::lock_guard guard(registry.lock);
    return registry.classes;
}

}  // namespace dulm
