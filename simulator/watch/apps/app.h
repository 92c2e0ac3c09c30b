#pragma once
#include "simulator/watch/data_store.h"

namespace dulm::watch {

/// One thing that the watch does for its wearer. An app is a file of this folder and a line in the table of apps.cc, written from the
/// wire's side. Lives on the watch's queue.
class App : public NSObject {
public:
    App(std::shared_ptr<DataStore> store, std::string name) : name(std::move(name)), store_(std::move(store)) {}
    const std::string name;

    // What comes from the phone. Every app hears everything.
    virtual void connected() {}
    virtual void lost() {}
    virtual void itemChanged(const std::string& /*address*/, const Item&) {}
    virtual void assetArrived(const std::string& /*digest*/) {}
    virtual void called(const std::string& /*action*/, const Data& /*payload*/) {}

    /// The wearer does something, such as "speak". False when the app doesn't know that deed.
    virtual bool act(const std::string& /*deed*/, const Value& /*details*/) { return false; }
    /// What the wearer would see, as JSON can carry it.
    virtual Value report() const { return Dictionary(); }

protected:
    DataStore& store() const { return *store_; }
    void say(const std::string& what) const {
        if (store_->onEvent) store_->onEvent(what);
    }

private:
    const std::shared_ptr<DataStore> store_;
};

}  // namespace dulm::watch
