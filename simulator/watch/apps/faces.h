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
    struct Face {
        std::string package, activity, title;
        Data preview;  // its own have none: the phone gets theirs from the store
        double rank = 0;
    };
    void didMake() override;
    void obey(const std::string& address);
    void install(const std::string& package, const Value& description);
    void uninstall(const std::string& package);
    void add(const Face& face);
    void show(const std::string& component);
    void tellOfServices();

    std::map<std::string, Face> faces_;  // by "package/activity"
    std::string active_;
    std::map<std::string, Data> obeyed_;  // the last item of each package that was carried out
    std::map<std::string, int> installations_, refusals_;
    Data homeInfo_;  // without the services
    int32_t servicesVersion_ = 8'300'000;
};

}  // namespace dulm::watch
