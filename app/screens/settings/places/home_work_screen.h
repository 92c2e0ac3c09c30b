/*
 * Declares the page that asks for a home or work address, and the delegate that hears of the
 * choice. The static methods translate between a type and its preference key and read the stored
 * address, so a caller can use them without making a page. The type is fixed when the page is made
 * and decides which preference is read and written.
 */
#pragma once
#include "app/screens/settings/places/place_search_screen.h"

namespace dulm {

class JEUVeyHomeWorkSelectionViewController;

// The page holds it weakly, so whoever sets it has to keep it alive. The method has an empty body
// and may be left out.
class JEUVeyHomeWorkSelectionViewControllerDelegate {
public:
    virtual ~JEUVeyHomeWorkSelectionViewControllerDelegate() = default;
    virtual void selectionControllerDidSelectLocation(JEUVeyHomeWorkSelectionViewController&, const std::shared_ptr<HXBLocation>&,
                                                      int64_t /*type*/) {}
};

/// Asks where the user lives or works, and keeps the address among the assistant's settings. Main thread.
class JEUVeyHomeWorkSelectionViewController : public JEUViewController,
                                              public JEULocationSuggestionControllerDelegate,
                                              public FUENavigationDependency {
public:
    // Home and Work are indexes into a table in the source file; Nowhere lies outside it.
    enum LocationType : int64_t { Nowhere = -1, Home, Work };
    explicit JEUVeyHomeWorkSelectionViewController(LocationType type);
    explicit JEUVeyHomeWorkSelectionViewController(const Dictionary& entry);  // goes back by itself when it is done
    std::weak_ptr<JEUVeyHomeWorkSelectionViewControllerDelegate> delegate;

    // Gives Nowhere for an unknown key.
    static LocationType locationPreferencesTypeForKey(std::string_view key);
    static std::optional<std::string> locationPreferencesKeyForType(LocationType type);
    static std::string currentUserLocationForType(LocationType type);  // the address; empty when there is none
    static bool currentUserHasLocationForType(LocationType type) { return !currentUserLocationForType(type).empty(); }

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override;

    std::optional<std::string> loadingTextForSuggestionController(JEULocationSuggestionViewController&) override;
    void suggestionControllerDidSelectLocation(JEULocationSuggestionViewController& places,
                                               const std::shared_ptr<HXBLocation>& location) override;
    void suggestionControllerDidFinish(JEULocationSuggestionViewController&) override;

private:
    void didMake() override;
    const LocationType type_;
    // Set only by the constructor that takes an entry.
    bool shouldDismissSelfWhenDone_ = false;
    std::shared_ptr<JEULocationSuggestionViewController> places_;  // from the view's loading on
    // Kept from the selection until the child has finished, when the delegate receives it.
    std::shared_ptr<HXBLocation> selectedLocation_;
};

}  // namespace dulm
