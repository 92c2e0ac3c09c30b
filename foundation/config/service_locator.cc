/*
 * Finds the binding for a type, makes or fetches its object, and calls the ready hook before
 * handing the object out. Single instances live in their bindings, and made_ notes the order in
 * which they were finished, for the destructor to undo.
 */
#include "foundation/config/service_locator.h"

namespace dulm {

BXRServiceLocator::~BXRServiceLocator() {
    for (; !made_.empty(); made_.pop_back()) {  // the last made goes first: it may use those before it
        made_.back()->ready = false;
        made_.back()->instance.reset();
    }
}

void BXRServiceLocator::configureWithModules(std::vector<std::shared_ptr<ServiceModule>> modules) {
    if (configured_) return;
    for (auto& module : modules) module->configure();
    registeredModules_ = std::move(modules);
    // Set last: whoever sees it true also finds the complete list of modules.
    configured_ = true;
}

BXRServiceLocator::Binding* BXRServiceLocator::bindingFor(std::type_index type) const {
    // Searched from the back, so that a later module's binding hides an earlier one's.
    for (auto module = registeredModules_.rbegin(); module != registeredModules_.rend(); ++module)
        if (auto found = (*module)->bindings_.find(type); found != (*module)->bindings_.end()) return found->second.get();
    return nullptr;
}

std::shared_ptr<void> BXRServiceLocator::resolve(Binding& binding) {
    if (!binding.once) return tell(binding.provider(*this));
    if (binding.ready) return binding.instance;
    std::lock_guard guard(binding.lock);
    if (binding.instance) return binding.instance;  // also for the service's own hook, which may look for it again
    auto service = binding.provider(*this);
    binding.instance = service.object;
    {
        std::lock_guard madeGuard(madeLock_);
        // Noted after the provider has returned, so services that it looked up on the way stand
        // earlier in the list and outlive this one.
        made_.push_back(&binding);
    }
    tell(std::move(service));
    // Set after the hook: earlier, another thread could pass the check above the lock and get a
    // service that has not been told yet.
    binding.ready = true;
    return binding.instance;
}

std::shared_ptr<void> BXRServiceLocator::tell(ServiceModule::Service service) {
    if (service.untold) service.untold->serviceIsReady();
    return std::move(service.object);
}

}  // namespace dulm
