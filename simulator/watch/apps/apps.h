#pragma once
#include <span>

#include "simulator/watch/apps/app.h"

namespace dulm::watch {

/// A deed of the wearer's that has a key in the terminal.
struct WearersKey {
    char key;
    const char *app, *deed, *inWords;
};
std::span<const WearersKey> wearersKeys();

/// Lets the app hear the phone, for as long as the app lives. Before the watch is started. A test that wants one app calls this.
void install(const std::shared_ptr<App>& app, Watch& watch, DataStore& store);

/// All apps of a watch, installed. Made before the watch is started; lives on the watch's queue.
class Apps : public NSObject {
public:
    Apps(const std::shared_ptr<Watch>& watch, const std::shared_ptr<DataStore>& store);
    App* named(std::string_view name) const;  // null when there is none

private:
    const std::vector<std::shared_ptr<App>> apps_;
};

}  // namespace dulm::watch
