#pragma once
#include "simulator/watch/apps/app.h"

namespace dulm::watch {

/// The watch's faces, and the packages that bring more of them or newer platform services. It has three of its own, installs and removes
/// what the phone's package items say, and shows the face that the phone chooses.
///
/// "next" shows the next face; "poll" asks the phone for news, as a watch does now and then. Reports the titles of its "faces", the
/// "active" one, how many "installations" of each package there have been, and the version of its "services".
class Faces : public App {
public:
    explicit Faces(const std::shared_ptr<DataStore>& store) : App(store, "faces") {}

    void itemChanged(const std::string& address, const Item& item) override;
    void assetArrived(const std::string& digest) override;
    void called(const std::string& action, const Data& payload) override;
    bool act(const std::string& deed, const Value& details) override;
    Value report() const override;

private:
    void didMake() override;
    void obey(const std::string& address);
    void install(const std::string& package, const Value& description);
    void uninstall(const std::string& package);
    void add(const std::string& component, const std::string& title, const Data& preview);
    void show(const std::string& component);
    void remember(const char* what, const std::string& package, const Value& value);
    void count(const char* outcome, const std::string& package);

    // As the watch's items say.
    std::map<std::string, std::string> titles() const;  // by "package/activity"
    std::string active() const;
};

}  // namespace dulm::watch
