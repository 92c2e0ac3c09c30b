#pragma once
#include "platform/ui/scroll_view.h"
#include "ui/kit/dialogs/dialog_buttons.h"
#include "ui/kit/dialogs/modal_view_action.h"
#include "ui/kit/table_model/attributed_label.h"

namespace dulm {

/// Any other number: a list like a sheet's, but without margins around the texts, and with its titles on the right.
enum FUEDialogActionLayoutStyle : int64_t { FUEDialogActionLayoutStyleDialog, FUEDialogActionLayoutStyleSheet };

/// A subclass may give its own to the constructor.
struct FUEDialogLooks {
    UIFont dialogTitleFont, dialogBodyFont, dialogButtonFont;
    UIColor dialogTitleColor, dialogBodyColor;
    static FUEDialogLooks standard();
};

/// The white card of every dialog. From the top down: a picture, the title, the subtitle, a text with links, a checkbox, the owner's
/// views, the buttons; what is empty takes no room. What doesn't fit scrolls under the title. Buttons stand in a row when that is
/// preferred and they fit, else in a list. It doesn't notice when a text changes: its owner sizes it. Main thread.
class FUEDialogView : public FUEMultiLineView, public AttributedLabelDelegate {
public:
    explicit FUEDialogView(const CGRect& frame = {}, FUEDialogLooks looks = FUEDialogLooks::standard());

    // The content
    const std::shared_ptr<UIImageView>& imageView() const { return imageView_; }
    const std::shared_ptr<UIImageView>& titleBackgroundImageView() const { return titleBackgroundImageView_; }  // instead of the icon
    UIEdgeInsets titleBackgroundImageViewInsets;  // its top is the room above the first line, also without that picture
    const std::shared_ptr<UIView>& headerBackgroundView() const { return headerBackgroundView_; }  // a band, once it has a colour
    const std::shared_ptr<UILabel>& titleLabel() const { return titleLabel_; }
    const std::shared_ptr<UILabel>& subtitleLabel() const { return subtitleLabel_; }
    bool subtitleScrollable() const { return subtitleLabel_->superviewOrNull() != this; }
    void setSubtitleScrollable(bool scrollable);
    const std::shared_ptr<AttributedLabel>& attributedTextLabel() const { return attributedTextLabel_; }
    void applyLink(const std::string& url, NSRange toAttributedTextInRange) { attributedTextLabel_->addLink(url, toAttributedTextInRange); }
    std::function<void(const std::string& url)> attributedTextLinkDidTapBlock;
    const std::shared_ptr<FUECheckboxButton>& checkboxButton() const { return checkboxButton_; }
    const std::vector<std::shared_ptr<UIView>>& justifiedViews() const { return justifiedViews_; }  // each on a line of its own
    void setJustifiedViews(std::vector<std::shared_ptr<UIView>> views);
    const std::shared_ptr<UIView>& extraContentView() const { return extraContentView_; }  // as large as its first subview wants to be
    const UIEdgeInsets& extraContentViewInsets() const { return extraContentViewInsets_; }
    void setExtraContentViewInsets(const UIEdgeInsets& insets);

    // The buttons. Each runs its block once. Icons show only as long as every action has one.
    void addAction(const FUEModalViewAction& action);
    void addButton(const std::shared_ptr<UIButton>& button, FUEDialogActionStyle style, Job action, bool showHorizontalDivider = true);
    std::vector<std::shared_ptr<UIButton>> buttons() const;  // as they are shown
    void dropBlocks();                                       // with all that they hold

    // How they look; to be set before they are added
    FUEDialogActionLayoutStyle actionLayoutStyle() const { return actionLayoutStyle_; }
    void setActionLayoutStyle(FUEDialogActionLayoutStyle style);  // also sets the next four
    double minimumActionButtonHeight = 48;
    bool useFullWidthButtons = true, colorizeActionButtons = false, preferHorizontallyAlignedButtons = false;
    bool shouldWrapButtonsLabels = false, shouldDrawButtonDividers = false;
    UIControlContentHorizontalAlignment actionButtonsContentHorizontalAlignment = UIControlContentHorizontalAlignmentCenter;

    // These hold for the buttons that are there, too; the colours while `colorizeActionButtons` is on
    const BWLColorGroupRef& actionButtonColorGroup() const { return actionButtonColorGroup_; }  // null after a single colour was set
    void setActionButtonColorGroup(BWLColorGroupRef group);
    const std::optional<UIColor>& actionButtonTitleColor() const { return actionButtonTitleColor_; }
    void setActionButtonTitleColor(std::optional<UIColor> color);
    const std::optional<UIColor>& actionButtonIconColor() const { return actionButtonIconColor_; }
    void setActionButtonIconColor(std::optional<UIColor> color);
    double actionButtonOpacity() const { return actionButtonOpacity_; }
    void setActionButtonOpacity(double opacity);

    // For a button of the owner's that is to look like the others
    void applyDialogButtonStyle(UIButton& toButton, bool shouldWrapButtonLabels) const;
    static void applyDefaultDialogButtonStyle(UIButton& toButton, bool shouldWrapButtonLabels,
                                              FUEDialogActionLayoutStyle layoutStyle = FUEDialogActionLayoutStyleSheet);
    enum Disposition { Horizontal, Vertical };
    static std::shared_ptr<UIView> dividerWithDisposition(Disposition disposition, const std::optional<UIColor>& backgroundColor);

    // The size
    bool fitDialogToContents = true;  // false: as wide as its superview
    double minimumWidth = 0;
    double dialogWidth() const;
    UIEdgeInsets contentInsets() const;
    bool shouldLayoutButtonsHorizontally() const;
    CGSize sizeThatFits(CGSize) const override;
    Lines lines() const override;
    UIEdgeInsets edgeInsets() const override { return {}; }
    void layoutSubviews() override;
    const std::shared_ptr<UIScrollView>& scrollView() const { return scrollView_; }
    void flashScrollIndicators();  // if there is something to scroll

    std::optional<Elements> accessibilityElements() const override;
    std::shared_ptr<UIView> accessibilityElementForVoiceOverPresentation();  // where a screen reader begins

    void attributedLabelDidSelectLink(AttributedLabel&, const std::string& url) override;
    bool attributedLabelShouldPresentActionSheet(AttributedLabel&, const std::string&) override { return !attributedTextLinkDidTapBlock; }

protected:
    void didMake() override;

private:
    struct FUEDialogViewAction {
        std::shared_ptr<UIButton> button;
        FUEDialogActionStyle style;
        Job block;
        std::shared_ptr<UIView> horizontalDivider, verticalDivider;
    };
    void setUpLabels();
    void setUpCheckbox();
    std::optional<UIColor> titleColorOfButton(const UIButton& button, FUEDialogActionStyle style) const;
    void giveIcon(UIButton& button, const std::shared_ptr<UIImage>& icon);
    void updateButtonColors();
    void actionButtonDidTap(UIButton& button);
    void didTapCheckbox() { checkboxButton_->setSelected(!checkboxButton_->isSelected()); }

    // dialog_view_layout.cc
    std::vector<const FUEDialogViewAction*> actionsInOrder(bool inRow) const;
    void addVerticalSpacingToLines(Lines& lines) const;
    void addContentToLines(Lines& lines) const;
    void addExtraContentViewToLines(Lines& lines) const;
    void addActionButtonsToLines(Lines& lines) const;
    UILabel& lastLabelOfHeader() const;
    double headerHeight() const;
    double cutHeaderToHeight(double room);
    void hideUnusedViews();
    void rearrangeButtonsInViewHierarchyIfNeeded(bool inRow);
    void alignButtonTitles(bool inRow);
    void arrangeDividers(bool inRow);
    void updateActionButtonSizes();
    void layOutScrollView(bool inRow);
    double rowHeight() const;
    void putRowAtBottom();

    const FUEDialogLooks looks_;
    const std::shared_ptr<UIScrollView> scrollView_;
    const std::shared_ptr<UIView> headerBackgroundView_ = make<UIView>(), extraContentView_;
    const std::shared_ptr<UIImageView> titleBackgroundImageView_ = make<UIImageView>(), imageView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>(), subtitleLabel_ = make<UILabel>();
    const std::shared_ptr<AttributedLabel> attributedTextLabel_ = make<AttributedLabel>();
    const std::shared_ptr<FUECheckboxButton> checkboxButton_ = make<FUECheckboxButton>();
    std::vector<std::shared_ptr<UIView>> justifiedViews_;
    UIEdgeInsets extraContentViewInsets_;

    std::vector<FUEDialogViewAction> actions_;  // as they were added
    FUEDialogActionLayoutStyle actionLayoutStyle_ = FUEDialogActionLayoutStyleDialog;
    BWLColorGroupRef actionButtonColorGroup_;
    std::optional<UIColor> actionButtonTitleColor_, actionButtonIconColor_;
    double actionButtonOpacity_ = 1;
    bool showsActionImages_ = true;
};

}  // namespace dulm
