#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/rows.h"
#include "app/screens/settings/vocabulary.h"

namespace dulm {

/// Switches the mail on the watch on which its wearer can act, and keeps the phone's other mail applications from sending the same mail
/// again. Without an account, a tap on the switch leads to the sign-in. Main thread.
class BXERichEmailCardsViewController : public JEUAbstractSettingsViewController, public JEUSettingsDrillDownViewControllerProtocol {
public:
    explicit BXERichEmailCardsViewController(const Dictionary& entry = {});
    bool richZirpoCardsEnabled() const;
    void setRichZirpoCardsEnabled(bool enabled);
    bool blockOtherEmailCardsEnabled() const;
    void setBlockOtherEmailCardsEnabled(bool enabled);

    TableViewModel::List list() override;
    std::string subtitleText() override;
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;
    std::optional<bool> shouldShowVeyConsentScreen() override { return false; }  // mail needs no assistant

protected:
    void didMake() override;

private:
    TableViewModel::List rowsForBlockingOtherApps();
    void setBlockOtherAppsSectionVisible(bool visible);
    void richZirpoCardsToggleTapped();

    std::shared_ptr<UITapGestureRecognizer> signInRecognizer_;  // on the row of the first switch
};

/// An explanation above three pictures.
class BXERichEmailCardsContentViewObject : public FUETextContentViewObject {
public:
    BXERichEmailCardsContentViewObject(NSAttributedString title, std::vector<std::shared_ptr<UIImage>> icons);
    ContentViewClass contentViewClass() const override;
    const NSAttributedString attributedTitle;
    const std::vector<std::shared_ptr<UIImage>> icons;  // at most three show
};

class BXERichEmailCardsContentView : public FUEBaseContentView {
public:
    using FUEBaseContentView::FUEBaseContentView;
    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    const std::array<std::shared_ptr<UIImageView>, 3> iconViews_{make<UIImageView>(), make<UIImageView>(), make<UIImageView>()};
};

}  // namespace dulm
