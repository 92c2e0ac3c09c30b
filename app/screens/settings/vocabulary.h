#pragma once
#include "app/screens/settings/list_source.h"
#include "platform/ui/view_controller.h"

namespace dulm {

// What the names in "Preferences.plist" stand for. Each function looks into a table of vocabulary.cc, where a new screen, source,
// condition or computed text is one line; a name that isn't there hides the row that needs it. Main thread.

/// A screen that a row opens. The table makes it by its constructor, which takes the row's entry. That happens when the row is made,
/// so it has to be cheap and may not need a view.
std::shared_ptr<UIViewController> makeSettingsScreen(const std::string& viewController, const Dictionary& entry);  // null: unknown
bool isSettingsScreen(const std::string& viewController);

std::shared_ptr<JEUSettingsMultistringDelegate> makeListSource(const std::string& delegateClass);  // null: unknown
bool isListSource(const std::string& delegateClass);
std::optional<bool> evaluatePredicate(const std::string& predicate, const Dictionary& entry);  // none: unknown
std::optional<std::string> dynamicName(const std::string& name, const Dictionary& entry);      // none: unknown, or nothing to say
void logSettingsTap(const std::string& analytics);                                             // "Analytics" of an entry

/// A screen that says something about itself under the name of the row that opens it.
class JEUSettingsDrillDownViewControllerProtocol {
public:
    virtual ~JEUSettingsDrillDownViewControllerProtocol() = default;
    virtual std::string subtitleText() = 0;
};

}  // namespace dulm
