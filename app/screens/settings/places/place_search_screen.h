#pragma once
#include "app/screens/settings/lists/suggestion_screen.h"
#include "app/screens/settings/places/place_suggestions.h"
#include "messages/assistant/location.proto.h"
#include "messages/assistant/payload.proto.h"
#include "ui/framework/base/view_controller.h"
#include "ui/framework/progress/activity_overlay_view.h"

namespace dulm {

class JEULocationSuggestionViewController;

class JEULocationSuggestionControllerDelegate {
public:
    virtual ~JEULocationSuggestionControllerDelegate() = default;
    virtual std::optional<std::string> loadingTextForSuggestionController(JEULocationSuggestionViewController&) { return std::nullopt; }
    virtual void suggestionControllerDidSelectLocation(JEULocationSuggestionViewController&, const std::shared_ptr<HXBLocation>&) {}
    virtual void suggestionControllerDidFinish(JEULocationSuggestionViewController&) {}  // the overlay has gone after a selection
};

/// Lets the user search for a place, and looks up where the picked one is. Meanwhile an overlay takes the touches. When the look-up fails
/// the user learns why, and can go on searching. Main thread.
class JEULocationSuggestionViewController : public JEUViewController, public JEUGenericSuggestionDelegate, public FUENavigationDependency {
public:
    JEULocationSuggestionViewController();
    std::weak_ptr<JEULocationSuggestionControllerDelegate> delegate;

    std::string userInput() const { return search_->userInput(); }
    void setUserInput(const std::string& text) { search_->setUserInput(text); }

    /// For the delegate's own work after a selection. The overlay goes when every begin has had its end.
    void beginShowingActivityIndicator();
    void endShowingActivityIndicator();

    std::optional<std::string> promptText() override { return places_->promptText(); }
    std::optional<std::string> textForObject(const Value& place) override { return places_->textForObject(place); }
    std::optional<std::string> subtextForObject(const Value& place) override { return places_->subtextForObject(place); }
    void userDidType(const std::string& text, Suggestions ready) override { places_->userDidType(text, std::move(ready)); }
    void userDidSelectSuggestion(const Value& place) override;

    void viewDidLoad() override;
    void viewWillDisappear(bool animated) override;
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override;

protected:
    void didMake() override;

private:
    void lookUpWasAnswered(const std::shared_ptr<HXBPlaceSuggestion>& place, const Result<std::shared_ptr<HXBResponsePayload>>& response);
    void showActivityOverlay();
    void hideActivityOverlay();

    const std::shared_ptr<JEUGenericSuggestionViewController> search_ = make<JEUGenericSuggestionViewController>();
    const std::shared_ptr<JEUPlacesSuggestionDelegate> places_ = make<JEUPlacesSuggestionDelegate>();
    const std::shared_ptr<JEUActivityOverlayView> activityOverlay_ = make<JEUActivityOverlayView>();
    std::shared_ptr<HXBPlaceSuggestion> currentSuggestionLookup_;
    FUESlowServerNotice slowServer_;
    int lookups_ = 0;  // begins without an end
    enum { Hidden, Showing, Leaving } overlay_ = Hidden;
    bool hasSelected_ = false;
};

}  // namespace dulm
