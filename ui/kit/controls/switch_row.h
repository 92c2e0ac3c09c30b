#pragma once
#include "ui/kit/controls/switch.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

class FUESwitchContentView;
class FUESwitchContentViewObject;

class FUESwitchContentViewDelegate {
public:
    virtual ~FUESwitchContentViewDelegate() = default;
    virtual void switchObjectDidUpdateSwitch(FUESwitchContentViewObject& /*object*/, bool /*on*/) {}
};

/// A text row with a switch at its end. When the user flips it, the object has the new state, and block and delegate are told. Main thread.
class FUESwitchContentViewObject : public FUETextContentViewObject {
public:
    using SwitchBlock = std::function<void(FUESwitchContentViewObject& object, int64_t elementID, bool on)>;
    explicit FUESwitchContentViewObject(std::string text = "", std::string detailText = "", bool on = false, int64_t elementID = 0,
                                        SwitchBlock switchBlock = {});
    FUESwitchContentViewObject(std::string text, std::string detailText, BWLColorGroupRef colorGroup, bool on, int64_t elementID,
                               std::weak_ptr<FUESwitchContentViewDelegate> delegate);
    ContentViewClass contentViewClass() const override;

    bool isOn() const { return on_; }
    void setOn(bool on) { on_ = on; }                                                         // shows when the row is reloaded
    std::shared_ptr<FUESwitchContentView> switchContentView() const { return view_.lock(); }  // null while no view shows it

    int64_t elementID;  // by which the screen knows the row
    SwitchBlock switchBlock;
    std::weak_ptr<FUESwitchContentViewDelegate> delegate;
    BWLColorGroupRef colorGroup;  // null: blue

private:
    friend class FUESwitchContentView;
    bool on_;
    std::weak_ptr<FUESwitchContentView> view_;
};

/// The text keeps clear of the switch, whatever insets a subclass gives it.
class FUESwitchContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;

    const std::shared_ptr<BWLSwitch>& switchControl() const { return switchControl_; }
    void setOn(bool on, bool animated = false);  // the object's state, too; nobody is told
    void setSwitchEnabled(bool enabled) { switchControl_->setEnabled(enabled); }

    double textHeightForObject(const NSObject& object, double width) const override;
    CGRect boundsForText() const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    std::optional<std::string> accessibilityValue() const override;

protected:
    void didMake() override;

private:
    void letGoOfObject();
    void switchDidChange();
    const std::shared_ptr<BWLSwitch> switchControl_ = BWLSwitch::switchControl();
};

}  // namespace dulm
