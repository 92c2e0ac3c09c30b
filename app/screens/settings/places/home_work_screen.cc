/*
 * Lets the user pick a home or work address and writes it to the user preferences. The location
 * type selects a row of one table, which supplies the preference key, the title and the text shown
 * while saving. The search itself is done by a child controller, which reports back in two steps:
 * a selected location is stored at once, and when the child has finished, the delegate hears of it
 * and the page may close. A page of type Nowhere has no row, and so has no title and stores
 * nothing.
 */
#include "app/screens/settings/places/home_work_screen.h"

#include "app/screens/settings/entry.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/additions/controllers.h"

namespace dulm {

struct PlaceOfLife {
    const char *preferenceKey, *titleKey, *title, *savingKey, *saving;
};
/// By location type.
constexpr PlaceOfLife placesOfLife[] = {
    {kJEUPrefQuembaVeyTrafficLocationsHome, "HOME_WORK_CHOOSER_CONTROLLER_TITLE_HOME", "Where is home?",
     "HOME_WORK_CHOOSER_CONTROLLER_SAVING_HOME", "Setting home…"},
    {kJEUPrefQuembaVeyTrafficLocationsWork, "HOME_WORK_CHOOSER_CONTROLLER_TITLE_WORK", "Where is work?",
     "HOME_WORK_CHOOSER_CONTROLLER_SAVING_WORK", "Setting work…"},
};

// The cast covers negative values with the same comparison: Nowhere, -1, becomes the largest
// uint64_t, which is not below 2, and gives null.
static const PlaceOfLife* placeOfLife(int64_t type) { return uint64_t(type) < std::size(placesOfLife) ? &placesOfLife[type] : nullptr; }

JEUVeyHomeWorkSelectionViewController::LocationType JEUVeyHomeWorkSelectionViewController::locationPreferencesTypeForKey(
    std::string_view key) {
    // Both types have a row, so the pointer needs no check here.
    for (const LocationType type : {Home, Work})
        if (key == placeOfLife(type)->preferenceKey) return type;
    return Nowhere;
}

std::optional<std::string> JEUVeyHomeWorkSelectionViewController::locationPreferencesKeyForType(LocationType type) {
    const auto* place = placeOfLife(type);
    return place ? std::optional<std::string>(place->preferenceKey) : std::nullopt;
}

std::string JEUVeyHomeWorkSelectionViewController::currentUserLocationForType(LocationType type) {
    const auto key = locationPreferencesKeyForType(type);
    return key ? BXRUserPreferences::defaultUserPreferences().valueForKey(*key).string() : "";
}

JEUVeyHomeWorkSelectionViewController::JEUVeyHomeWorkSelectionViewController(LocationType type) : type_(type) {
    if (const auto* place = placeOfLife(type)) setTitle(localizedStringForKey(place->titleKey, place->title));
    setEdgesForExtendedLayout(UIRectEdgeNone);
}

// An entry without an id, or with one that is no preference key of the table, makes a page of type
// Nowhere.
JEUVeyHomeWorkSelectionViewController::JEUVeyHomeWorkSelectionViewController(const Dictionary& entry)
    : JEUVeyHomeWorkSelectionViewController(locationPreferencesTypeForKey(idOfEntry(entry).value_or(""))) {
    shouldDismissSelfWhenDone_ = true;
}

void JEUVeyHomeWorkSelectionViewController::didMake() {
    JEUViewController::didMake();
    PhoneUser::current().former.watch(this, [this](auto&, auto&) { leaveScreen(*this, false); });
}

void JEUVeyHomeWorkSelectionViewController::viewDidLoad() {
    JEUViewController::viewDidLoad();
    places_ = make<JEULocationSuggestionViewController>();
    places_->delegate = weak(this);
    // From here on places_ is set; the methods below that use it rely on a loaded view.
    addFillingChild(*this, places_);
}

void JEUVeyHomeWorkSelectionViewController::viewWillAppear(bool animated) {
    JEUViewController::viewWillAppear(animated);
    const bool comesBack = !isMovingToParentViewController();  // to what the user has typed
    // On the first showing the stored address becomes the search text, in a later turn of the main
    // queue. If the page has gone by then, nothing happens.
    if (!comesBack) mainQueue()->async(weakly(this, [this] { places_->setUserInput(currentUserLocationForType(type_)); }));
}

std::shared_ptr<UIScrollView> JEUVeyHomeWorkSelectionViewController::navigationPrimaryScrollView() {
    (void)view();
    // The view is loaded first because places_ is null until viewDidLoad.
    return places_->navigationPrimaryScrollView();
}

// Without a value the child shows its own general loading text.
std::optional<std::string> JEUVeyHomeWorkSelectionViewController::loadingTextForSuggestionController(JEULocationSuggestionViewController&) {
    const auto* place = placeOfLife(type_);
    return place ? std::optional(localizedStringForKey(place->savingKey, place->saving)) : std::nullopt;
}

void JEUVeyHomeWorkSelectionViewController::suggestionControllerDidSelectLocation(JEULocationSuggestionViewController& places,
                                                                                  const std::shared_ptr<HXBLocation>& location) {
    // When this is called after a look-up, the overlay is already leaving. The pair then takes the
    // child's count from 0 to 1 and back to 0, and the overlay goes on leaving.
    places.beginShowingActivityIndicator();
    selectedLocation_ = location;
    if (const auto key = locationPreferencesKeyForType(type_))
        BXRUserPreferences::defaultUserPreferences().setValue(location->address(), *key);
    places.endShowingActivityIndicator();  // the settings send it by themselves
}

void JEUVeyHomeWorkSelectionViewController::suggestionControllerDidFinish(JEULocationSuggestionViewController&) {
    // The host comes first and may itself change the navigation. The stack is read only
    // afterwards, and a pop follows only if this page is still on top, for otherwise it would
    // remove another one.
    if (const auto host = delegate.lock()) host->selectionControllerDidSelectLocation(*this, selectedLocation_, type_);
    const auto navigation = navigationController();
    if (shouldDismissSelfWhenDone_ && navigation && navigation->topViewController().get() == this)
        navigation->popViewControllerAnimated(true);
}

}  // namespace dulm
