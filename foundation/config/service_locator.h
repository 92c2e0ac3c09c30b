#pragma once
#include <typeindex>
#include <unordered_map>

#include "platform/dispatch/process.h"

namespace dulm {

class BXRServiceLocator;

/// For a service that wants to know when the locator has made it: called once, before anybody gets the object.
class ServiceReadyHook {
public:
    virtual ~ServiceReadyHook() = default;
    virtual void serviceIsReady() = 0;
};

/// Says which object answers when somebody looks for a class or a protocol. An application derives one, whose `configure`
/// calls the binding operations.
class ServiceModule : public NSObject {
public:
    virtual void configure() = 0;
    bool binds(std::type_index classOrProtocol) const { return bindings_.contains(classOrProtocol); }

protected:
    /// The one object that everybody gets.
    template <class T>
    void bindObject(std::shared_ptr<T> object) {
        bind<T>([object](auto&) { return Service{object}; });
    }
    /// Asked again at every look-up.
    template <class T>
    void bindProvider(std::function<std::shared_ptr<T>()> provider) {
        bind<T>([provider](auto&) { return Service{provider()}; });
    }
    /// Made at the first look-up, once whatever thread asks.
    template <class T>
    void bindSingleton() {
        bind<T>([](auto&) { return newService<T>(); }, true);
    }
    /// The same, for what that function makes.
    template <class T>
    void bindSingleton(std::function<std::shared_ptr<T>()> maker) {
        bind<T>([maker](auto&) { return Service{maker()}; }, true);
    }
    /// A new object at every look-up, as for a class that nobody binds.
    template <class T>
    void bindNew() {
        bind<T>([](auto&) { return newService<T>(); });
    }
    /// Whoever looks for the protocol gets what a look-up of the class answers.
    template <class Protocol, class T>
    void bindProtocol() {
        bind<Protocol>([](auto& locator) { return Service{std::shared_ptr<Protocol>(locator.template serviceForClass<T>())}; });
    }

private:
    friend class BXRServiceLocator;
    struct Service {
        std::shared_ptr<void> object;  // for a T it points to exactly a T, so that it can be turned back into one
        ServiceReadyHook* untold = nullptr;
    };
    struct Binding {
        std::function<Service(BXRServiceLocator&)> provider;
        bool once;
        Lock lock;  // one each: a service may need others while it is made
        std::shared_ptr<void> instance;
        std::atomic<bool> ready = false;
    };

    template <class T>
    static Service newService() {
        auto object = make<T>();
        return {object, dynamic_cast<ServiceReadyHook*>(object.get())};
    }
    template <class T>
    void bind(std::function<Service(BXRServiceLocator&)> provider, bool once = false) {
        auto binding = std::make_shared<Binding>();
        binding->provider = std::move(provider);
        binding->once = once;
        bindings_[typeid(T)] = std::move(binding);
    }

    std::unordered_map<std::type_index, std::shared_ptr<Binding>> bindings_;
};

/// Where one part of the application finds the services of another: by class, `serviceInstance<VRNReachability>()`, or by
/// a protocol, without knowing who stands behind it. Configured once at launch; before that nobody finds anything. Any
/// thread may ask.
class BXRServiceLocator : public NSObject {
public:
    static BXRServiceLocator& sharedInstance() { return shared<BXRServiceLocator>(); }
    ~BXRServiceLocator() override;

    /// Only the first call counts. Where two modules bind the same, the later one does.
    void configureWithModules(std::vector<std::shared_ptr<ServiceModule>> modules);

    /// A class that no module binds gives a new object each time.
    template <class T>
    std::shared_ptr<T> serviceForClass() {
        if (!configured_) return nullptr;
        if (auto* binding = bindingFor(typeid(T))) return std::static_pointer_cast<T>(resolve(*binding));
        if constexpr (std::is_default_constructible_v<T>)
            return std::static_pointer_cast<T>(tell(ServiceModule::newService<T>()));
        else
            return nullptr;
    }
    /// Null for a protocol that no module binds.
    template <class Protocol>
    std::shared_ptr<Protocol> serviceForProtocol() {
        auto* binding = configured_ ? bindingFor(typeid(Protocol)) : nullptr;
        return binding ? std::static_pointer_cast<Protocol>(resolve(*binding)) : nullptr;
    }
    template <class T>
    bool hasRegisteredServiceForClass() const {
        return isRegistered(typeid(T));
    }
    template <class Protocol>
    bool hasRegisteredServiceForProtocol() const {
        return isRegistered(typeid(Protocol));
    }

private:
    using Binding = ServiceModule::Binding;
    Binding* bindingFor(std::type_index type) const;
    bool isRegistered(std::type_index type) const { return configured_ && bindingFor(type); }
    std::shared_ptr<void> resolve(Binding& binding);
    static std::shared_ptr<void> tell(ServiceModule::Service service);

    std::atomic<bool> configured_ = false;
    std::vector<std::shared_ptr<ServiceModule>> registeredModules_;
    Lock madeLock_;
    std::vector<Binding*> made_;  // in the order in which the single instances were made
};

/// The usual way to a class's service.
template <class T>
std::shared_ptr<T> serviceInstance() {
    return BXRServiceLocator::sharedInstance().serviceForClass<T>();
}

/// And to a protocol's; null when no module binds it.
template <class Protocol>
std::shared_ptr<Protocol> serviceForProtocol() {
    return BXRServiceLocator::sharedInstance().serviceForProtocol<Protocol>();
}

}  // namespace dulm
