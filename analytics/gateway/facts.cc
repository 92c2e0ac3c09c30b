/*
 * Keeps the installed facts in one shared holder that starts out with a default instance, so
 * `current()` has an answer even before `install()` is called.
 */
#include "analytics/gateway/facts.h"

#include "platform/base/property.h"

namespace dulm {

struct InstalledAnalyticsFacts : NSObject {
    Property<std::shared_ptr<JEUAnalyticsFacts>> facts{make<JEUAnalyticsFacts>()};
};

std::shared_ptr<JEUAnalyticsFacts> JEUAnalyticsFacts::current() { return shared<InstalledAnalyticsFacts>().facts; }
void JEUAnalyticsFacts::install(std::shared_ptr<JEUAnalyticsFacts> facts) { shared<InstalledAnalyticsFacts>().facts = std::move(facts); }

}  // namespace dulm
