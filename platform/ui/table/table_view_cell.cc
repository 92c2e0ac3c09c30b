#include "platform/ui/table/table_view_cell.h"

#include "platform/system/device.h"
#include "platform/ui/marks.h"
#include "platform/ui/table/table_view.h"

namespace dulm {

constexpr double cellMargin = 15, cellGap = 8, reorderControlWidth = 44, deleteButtonWidth = 80;
constexpr double editControlMargin = 2, editControlWidth = 38;
constexpr double cellStateDuration = 0.3;

UITableViewCell::UITableViewCell(UITableViewCellStyle style, std::string reuseIdentifier) : UIListCell({0, 0, 320, 44}), style_(style) {
    setReuseIdentifier(std::move(reuseIdentifier));
    UIView::setBackgroundColor(UIColor::whiteColor());
    const auto selected = make<UIView>();
    selected->setBackgroundColor(UIColor::colorWithWhite(0.85));
    UIListCell::setSelectedBackgroundView(selected);
}

std::shared_ptr<UITableView> UITableViewCell::table() const { return std::dynamic_pointer_cast<UITableView>(superview()); }

// What it shows

static void layOutCellAround(const UIView& view) {
    const UIView* content = view.superviewOrNull();
    if (content && content->superviewOrNull()) content->superviewOrNull()->setNeedsLayout();
}

namespace {

/// A label or a picture of a cell, which is laid out anew when it shows something else.
class CellLabel : public UILabel {
    void setText(const std::string& text) override {
        if (text != this->text()) layOutCellAround(*this);
        UILabel::setText(text);
    }
    void setAttributedText(const NSAttributedString& text) override {
        if (text.string() != this->text()) layOutCellAround(*this);
        UILabel::setAttributedText(text);
    }
};

class CellImageView : public UIImageView {
    void setImage(std::shared_ptr<UIImage> image) override {
        if (image != this->image()) layOutCellAround(*this);
        UIImageView::setImage(std::move(image));
    }
};

}  // namespace

std::shared_ptr<UILabel> UITableViewCell::addLabel(double size, const UIColor& color) {
    const auto label = make<CellLabel>();
    label->setFont(UIFont::systemFontOfSize(size));
    label->setTextColor(color);
    contentView()->addSubview(label);
    setNeedsLayout();
    return label;
}

std::shared_ptr<UILabel> UITableViewCell::textLabel() {
    if (!textLabel_) textLabel_ = style_ == UITableViewCellStyleValue2 ? addLabel(13, tintColor()) : addLabel(17, UIColor::blackColor());
    return textLabel_;
}

std::shared_ptr<UILabel> UITableViewCell::detailTextLabel() {
    if (!detailTextLabel_ && style_ != UITableViewCellStyleDefault)
        detailTextLabel_ = addLabel(style_ == UITableViewCellStyleValue1 ? 17 : 13, UIColor::colorWithWhite(0.45));
    return detailTextLabel_;
}

const std::shared_ptr<UIImageView>& UITableViewCell::imageView() {
    if (imageView_) return imageView_;
    imageView_ = make<CellImageView>();
    contentView()->addSubview(imageView_);
    return imageView_;
}

void UITableViewCell::setSelectionStyle(UITableViewCellSelectionStyle style) {
    selectionStyle_ = style;
    showSelection(false);
}

void UITableViewCell::replaceControl(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view) {
    if (place == view) return;
    if (place && place->superviewOrNull() == this) place->removeFromSuperview();
    place = std::move(view);
    if (place) addSubview(place);
    setNeedsLayout();
}

void UITableViewCell::setAccessoryType(UITableViewCellAccessoryType type) {
    if (std::exchange(accessoryType_, type) != type) showAccessoryMark();
}

void UITableViewCell::setAccessoryView(std::shared_ptr<UIView> view) {
    if (accessoryView_ == view) return;
    replaceControl(accessoryView_, std::move(view));
    showAccessoryMark();
}

static std::shared_ptr<UIButton> cellButtonWithMark(UIMark mark, const std::string& name, UIAction action) {
    const auto button = make<UIButton>(CGRect(0, 0, 32, 44));
    button->setImage(imageOfMark(mark), UIControlStateNormal);
    button->setAccessibilityLabel(name);
    button->addTarget(std::move(action), UIControlEventTouchUpInside);
    return button;
}

void UITableViewCell::showAccessoryMark() {
    const UITableViewCellAccessoryType type = accessoryView_ ? UITableViewCellAccessoryNone : accessoryType_;
    std::shared_ptr<UIView> mark;
    if (type == UITableViewCellAccessoryDisclosureIndicator) mark = make<UIImageView>(imageOfMark(UIMark::Chevron));
    if (type == UITableViewCellAccessoryCheckmark) mark = make<UIImageView>(imageOfMark(UIMark::Check));
    if (type == UITableViewCellAccessoryDetailDisclosureButton) {
        mark = cellButtonWithMark(UIMark::Info, "More Info", {contentView().get(), [this] {
                                                                  if (const auto owner = table()) owner->accessoryTapped(*this);
                                                              }});
    }
    replaceControl(accessoryMark_, mark);
}

void UITableViewCell::setSeparator(const std::optional<UIColor>& color, const UIEdgeInsets& inset) {
    if (color.has_value() != bool(separator_)) replaceControl(separator_, color ? make<UIView>() : nullptr);
    if (separator_) separator_->setBackgroundColor(color);
    separatorInset_ = inset;
}

void UITableViewCell::prepareForReuse() {
    UIListCell::prepareForReuse();
    if (editing_ || state_) setEditing(false);
    setNeedsLayout();
}

// Editing

void UITableViewCell::setEditing(bool editing, bool animated) {
    editing_ = editing;
    transitionTo(editing ? UITableViewCellStateShowingEditControlMask : UITableViewCellStateDefaultMask, animated);
}

void UITableViewCell::confirmDeletion(bool confirms, bool animated) {
    const unsigned bit = UITableViewCellStateShowingDeleteConfirmationMask;
    transitionTo(confirms ? state_ | bit : state_ & ~bit, animated);
}

void UITableViewCell::transitionTo(unsigned state, bool animated) {
    if (state == state_) return;
    willTransitionToState(state);
    state_ = state;
    makeEditingControls();
    setNeedsLayout();
    if (!animated) return didTransitionToState(state);
    animateWithDuration(
        cellStateDuration, 0, UIViewAnimationOptionAllowUserInteraction, [&] { layoutIfNeeded(); },
        weakly(this, [this, state](bool) { didTransitionToState(state); }));
}

/// They start outside the cell, from where the layout brings them in.
void UITableViewCell::makeEditingControls() {
    const auto keep = [&](std::shared_ptr<UIView>& place, bool wanted, double x, const std::function<std::shared_ptr<UIView>()>& makeIt) {
        if (wanted == bool(place)) return;
        replaceControl(place, wanted ? makeIt() : nullptr);
        if (place) performWithoutAnimation([&] { place->setFrame({x, 0, editControlWidth, bounds().height}); });
    };
    keep(editControl_, editing_ && editingStyle_ != UITableViewCellEditingStyleNone, -editControlWidth, [&] {
        const bool deletes = editingStyle_ == UITableViewCellEditingStyleDelete;
        const std::string title = textLabel_ && !textLabel_->text().empty() ? textLabel_->text() : "row";
        return cellButtonWithMark(deletes ? UIMark::Remove : UIMark::Add, (deletes ? "Delete " : "Insert ") + title,
                                  {this, &UITableViewCell::editControlTapped});
    });
    keep(reorderControl_, editing_ && movable_ && !showingDeleteConfirmation(), bounds().width, [&] {
        const auto grip = make<UIImageView>(imageOfMark(UIMark::Grip));
        grip->setContentMode(UIViewContentModeCenter);
        grip->setUserInteractionEnabled(true);
        const auto pan = make<UIPanGestureRecognizer>();
        pan->addTarget({this, [this, dragging = pan.get()] {
                            if (const auto owner = table()) owner->dragRow(*this, *dragging);
                        }});
        grip->addGestureRecognizer(pan);
        return grip;
    });
    keep(deleteButton_, showingDeleteConfirmation(), bounds().width, [&] {
        const auto button = make<UIButton>();
        button->setBackgroundColor(UIColor::colorWithRed(0.9, 0.2, 0.2));
        button->setTitle("Delete", UIControlStateNormal);
        button->addTarget({this,
                           [this] {
                               if (const auto owner = table()) owner->commitEditing(*this, UITableViewCellEditingStyleDelete);
                           }},
                          UIControlEventTouchUpInside);
        return button;
    });
}

void UITableViewCell::editControlTapped() {
    const auto owner = table();
    if (!owner) return;
    if (editingStyle_ == UITableViewCellEditingStyleInsert) return owner->commitEditing(*this, editingStyle_);
    owner->askToConfirmDeletion(showingDeleteConfirmation() ? nullptr : this);
}

// Layout

void UITableViewCell::layoutSubviews() {
    const double height = bounds().height;
    const double left = editing_ && (editControl_ || indentsWhileEditing_) ? editControlWidth : 0;
    double right = bounds().width;
    const CGRect room = state_ ? roomForEditingControls() : bounds();
    if (editControl_) editControl_->setFrame({room.x + editControlMargin, room.y, editControlWidth, room.height});
    for (auto [control, width] : {std::pair(deleteButton_.get(), deleteButtonWidth), {reorderControl_.get(), reorderControlWidth}}) {
        if (!control) continue;
        right = std::min(right, room.maxX()) - width;
        control->setFrame({right, room.y, width, room.height});
    }
    if (const auto& accessory = accessoryView_ ? accessoryView_ : accessoryMark_) {
        const CGSize size = accessory->bounds().size();
        right -= cellMargin + size.width;
        accessory->setFrame({{right, std::round((height - size.height) / 2)}, size});
    }
    contentView()->setFrame({left, 0, std::max(right - left, 0.0), height});
    for (auto& background : {backgroundView(), selectedBackgroundView()})
        if (background) background->setFrame(bounds());
    const double pixel = 1 / UIDevice::current().screenScale;
    if (separator_) separator_->setFrame(bounds().insetBy({height - pixel, separatorInset_.left, 0, separatorInset_.right}));
    layOutTexts();
}

void UITableViewCell::layOutTexts() {
    const bool endsAtEdge = contentView()->frame().maxX() >= bounds().width;
    CGRect room = contentView()->bounds().insetBy(
        {0, cellMargin + double(indentationLevel) * indentationWidth, 0, endsAtEdge ? cellMargin : cellGap});
    if (imageView_ && imageView_->image()) {
        const CGSize size = imageView_->image()->size();
        const double scale = std::min(room.height / size.height, 1.0);
        imageView_->setFrame({room.x, std::round((room.height - size.height * scale) / 2), size.width * scale, size.height * scale});
        room = room.insetBy({0, size.width * scale + cellMargin, 0, 0});
    }
    CGRect title = room, detail;
    const CGSize detailSize = detailTextLabel_ ? detailTextLabel_->sizeThatFits({room.width, 0}) : CGSize();
    if (!detailSize.isEmpty()) {
        const CGSize titleSize = textLabel_ ? textLabel_->sizeThatFits({room.width, 0}) : CGSize();
        if (style_ == UITableViewCellStyleSubtitle) {
            title = {room.x, std::round((room.height - titleSize.height - detailSize.height) / 2), room.width, titleSize.height};
            detail = {room.x, title.maxY(), room.width, detailSize.height};
        } else {
            const double wanted = std::max(room.width - detailSize.width - cellGap, std::min(titleSize.width, room.width / 2));
            title.width = std::floor(style_ == UITableViewCellStyleValue1 ? wanted : room.width / 3);
            detail = room.insetBy({0, title.width + cellGap, 0, 0});
        }
    }
    if (textLabel_) textLabel_->setFrame(title);
    if (detailTextLabel_) detailTextLabel_->setFrame(detail);
}

}  // namespace dulm
