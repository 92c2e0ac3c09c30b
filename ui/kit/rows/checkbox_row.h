#pragma once
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/sprited_animation_view.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

class FUECheckboxContentViewObject;

class FUECheckboxContentViewDelegate {
public:
    virtual ~FUECheckboxContentViewDelegate() = default;
    virtual void checkboxObjectDidUpdateChecked(FUECheckboxContentViewObject& object, bool checked, bool animated) = 0;
};

enum FUECheckboxPosition { FUECheckboxPositionLeading, FUECheckboxPositionTrailing };

/// A text row with a checkbox. A tap doesn't check it: the screen does, and the view that shows it follows at once. Main thread.
class FUECheckboxContentViewObject : public FUETextContentViewObject {
public:
    explicit FUECheckboxContentViewObject(std::string text = "", std::string detailText = "", bool checked = false, int64_t elementID = 0,
                                          FUECheckboxPosition position = FUECheckboxPositionTrailing);
    ContentViewClass contentViewClass() const override;

    bool checked() const { return checked_; }
    void setChecked(bool checked, bool animated = false);
    const BWLColorGroupRef& colorGroup() const { return colorGroup_; }
    void setColorGroup(BWLColorGroupRef group);  // and the checkbox's colour with it

    static constexpr CGSize checkboxSize{24, 24};
    bool checkboxIsLeading;
    int64_t elementID;  // by which the screen knows the row
    std::optional<UIColor> checkboxColor;
    std::weak_ptr<FUECheckboxContentViewDelegate> delegate;  // the view that shows it

private:
    bool checked_ = false;
    BWLColorGroupRef colorGroup_;
};

class FUECheckboxContentView : public FUETextContentView, public FUECheckboxContentViewDelegate {
public:
    using FUETextContentView::FUETextContentView;

    /// A film that starts on the picture of that state and ends on the other's.
    static std::shared_ptr<UIImage> checkboxSpriteSheetForChecked(bool checked);
    const std::shared_ptr<NRVSpritedAnimationView>& animationView() const { return animationView_; }
    void updateCheckmarkWithChecked(bool checked, bool animated = false);
    virtual CGRect frameForCheckboxView() const;

    UIEdgeInsets textInsetsFromObject(const NSObject& object) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    void checkboxObjectDidUpdateChecked(FUECheckboxContentViewObject& object, bool checked, bool animated) override;

protected:
    void didMake() override;

private:
    const std::shared_ptr<NRVSpritedAnimationView> animationView_ = make<NRVSpritedAnimationView>(checkboxSpriteSheetForChecked(false));
    uint64_t updates_ = 0;  // a later one makes the end of an earlier film void
};

}  // namespace dulm
