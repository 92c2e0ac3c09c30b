#pragma once
#include "ui/framework/base/font_provider.h"
#include "ui/kit/controls/switch_row.h"
#include "ui/kit/controls/text_field_row.h"
#include "ui/kit/rows/weighted_value_row.h"
#include "ui/kit/tables/checkbox_cell.h"

namespace dulm {

// The rows of the settings: the kit's, in the settings' font and colour. `make<JEUSettingsSubtitleObject>("Units", "Metric")`. Main thread.

/// A view of the kit in the settings' font. Like the kit's own, it lies mirrored where people read from the right.
template <class Self, class KitView>
class SettingsContentView : public KitView {
public:
    using KitView::KitView;
    UIFont textFont() const override { return JEUFontProvider::settingsFont(); }
    void layoutSubviews() override {
        KitView::layoutSubviews();
        this->template mirrorIfExactly<Self>();
    }

protected:
    static constexpr double smallestPart = 0.6;  // of its size, to which a text that is too long shrinks
};

template <class KitRow, class View>
class SettingsRow : public KitRow {
public:
    template <class... Arguments>
    explicit SettingsRow(Arguments&&... arguments) : KitRow(std::forward<Arguments>(arguments)...) {
        this->textColor = FUEResources::sharedInstance().mediumTextColor();
    }
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<View>(); }
};

class JEUTextContentView : public SettingsContentView<JEUTextContentView, FUETextContentView> {
public:
    using SettingsContentView::SettingsContentView;
};
using JEUTextContentViewObject = SettingsRow<FUETextContentViewObject, JEUTextContentView>;

/// The subtitle shrinks to fit.
class JEUSettingsSubtitleView : public SettingsContentView<JEUSettingsSubtitleView, FUETextContentView> {
public:
    using SettingsContentView::SettingsContentView;
    double minimumDetailTextFontSize() const override { return detailTextFont().pointSize() * smallestPart; }
};
using JEUSettingsSubtitleObject = SettingsRow<FUETextContentViewObject, JEUSettingsSubtitleView>;

/// Title and detail shrink to fit.
class JEUSettingsSwitchView : public SettingsContentView<JEUSettingsSwitchView, FUESwitchContentView> {
public:
    using SettingsContentView::SettingsContentView;
    double minimumTextFontSize() const override { return textFont().pointSize() * smallestPart; }
    double minimumDetailTextFontSize() const override { return detailTextFont().pointSize() * smallestPart; }
};
using JEUSettingsSwitchObject = SettingsRow<FUESwitchContentViewObject, JEUSettingsSwitchView>;

class JEUTextFieldContentView : public SettingsContentView<JEUTextFieldContentView, FUETextFieldContentView> {
public:
    using SettingsContentView::SettingsContentView;
};
using JEUTextFieldContentViewObject = SettingsRow<FUETextFieldContentViewObject, JEUTextFieldContentView>;

/// A title, and at the end of the row a short value such as "On".
class JEUSettingsDetailCell : public SettingsContentView<JEUSettingsDetailCell, FUEWeightedValueContentView> {
public:
    using SettingsContentView::SettingsContentView;
    double leftTextWeight() const override { return 3; }
    UIEdgeInsets textInsetsFromObject(const NSObject& object) const override;
};
class JEUSettingsDetailObject : public SettingsRow<FUEWeightedValueContentViewObject, JEUSettingsDetailCell> {
public:
    explicit JEUSettingsDetailObject(std::string title = "", std::string value = "");
    double leftInset = 0;
};

/// The value takes what the title leaves free.
class JEUSettingsDetailCellRightText : public JEUSettingsDetailCell {
public:
    using JEUSettingsDetailCell::JEUSettingsDetailCell;
    ViewToExpand viewToExpandIfNecessary() const override { return ExpandDetailText; }
    void layoutSubviews() override;
};
class JEUSettingsDetailObjectRightText : public JEUSettingsDetailObject {
public:
    using JEUSettingsDetailObject::JEUSettingsDetailObject;
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<JEUSettingsDetailCellRightText>(); }
};

/// A choice with a check mark while it is on.
class JEUSettingsCheckboxCell : public FUECheckboxCell {
public:
    using FUECheckboxCell::FUECheckboxCell;
    UIFont textFont() const override { return JEUFontProvider::settingsFont(); }

protected:
    void didMake() override;
};
class JEUSettingsCheckboxObject : public FUECheckboxCellObject {
public:
    using FUECheckboxCellObject::FUECheckboxCellObject;
    CellClass cellClass() const override { return CellClass::of<JEUSettingsCheckboxCell>(); }
};

class BXEAttributedTextContentView;

/// A text with looks of its own, as long as it needs.
class BXEAttributedTextContentViewObject : public FUETextContentViewObject {
public:
    explicit BXEAttributedTextContentViewObject(NSAttributedString attributedText) : attributedText(std::move(attributedText)) {}
    ContentViewClass contentViewClass() const override;
    NSAttributedString attributedText;
    std::weak_ptr<BXEAttributedTextContentView> contentView;  // that shows it
};
class BXEAttributedTextContentView : public SettingsContentView<BXEAttributedTextContentView, FUETextContentView> {
public:
    using SettingsContentView::SettingsContentView;
    UIFont textFont() const override { return FUETextContentView::textFont(); }
    int64_t numberOfTextLines() const override { return 0; }
    bool textLabelIsAttributed() const override { return true; }
    LabelText textFromObject(const NSObject& object) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
};

/// An explanation in light grey, with parts of it darker: each one's first occurrence.
NSAttributedString createAttributedStringFromText(const std::string& text, const std::vector<std::string>& boldTexts);

/// Who is signed in, with their picture; else an invitation to sign in. It follows the profile by itself.
class JEUSettingsAccountCell : public FUETextContentViewObject {
public:
    ContentViewClass contentViewClass() const override;
};
class JEUSettingsAccountCellContentView : public SettingsContentView<JEUSettingsAccountCellContentView, FUETextContentView> {
public:
    using SettingsContentView::SettingsContentView;
    UIFont textFont() const override { return FUETextContentView::textFont(); }
    LabelText textFromObject(const NSObject& object) const override;
    LabelText detailTextFromObject(const NSObject& object) const override;
    std::shared_ptr<UIImage> imageFromObject(const NSObject& object) const override;
    std::optional<double> heightForObject(const NSObject&, double) const override { return 90; }
    void layoutSubviews() override;

protected:
    void didMake() override;
};

}  // namespace dulm
