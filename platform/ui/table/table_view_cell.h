#pragma once
#include "platform/ui/button.h"
#include "platform/ui/list/list_cell.h"

namespace dulm {

class UIPanGestureRecognizer;
class UITableView;

enum UITableViewCellStyle {
    UITableViewCellStyleDefault,
    UITableViewCellStyleValue1,  // the detail at the right edge
    UITableViewCellStyleValue2,  // a small title, and the detail beside it
    UITableViewCellStyleSubtitle
};
enum UITableViewCellSelectionStyle {
    UITableViewCellSelectionStyleNone,
    UITableViewCellSelectionStyleBlue,
    UITableViewCellSelectionStyleGray,
    UITableViewCellSelectionStyleDefault
};
enum UITableViewCellAccessoryType {
    UITableViewCellAccessoryNone,
    UITableViewCellAccessoryDisclosureIndicator,
    UITableViewCellAccessoryDetailDisclosureButton,
    UITableViewCellAccessoryCheckmark
};
enum UITableViewCellEditingStyle { UITableViewCellEditingStyleNone, UITableViewCellEditingStyleDelete, UITableViewCellEditingStyleInsert };
enum UITableViewCellStateMask : unsigned {
    UITableViewCellStateDefaultMask = 0,
    UITableViewCellStateShowingEditControlMask = 1,
    UITableViewCellStateShowingDeleteConfirmationMask = 2
};

/// One row of a table: a picture, a title and a detail, each made when it is first asked for, and an accessory at the right edge.
/// While the table is edited it shows the controls to delete, insert and move it.
class UITableViewCell : public UIListCell {
public:
    explicit UITableViewCell(UITableViewCellStyle style = UITableViewCellStyleDefault, std::string reuseIdentifier = "");

    virtual std::shared_ptr<UILabel> textLabel();
    virtual std::shared_ptr<UILabel> detailTextLabel();  // none in the default style
    const std::shared_ptr<UIImageView>& imageView();

    UITableViewCellSelectionStyle selectionStyle() const { return selectionStyle_; }
    void setSelectionStyle(UITableViewCellSelectionStyle style);
    UITableViewCellAccessoryType accessoryType() const { return accessoryType_; }
    virtual void setAccessoryType(UITableViewCellAccessoryType type);
    const std::shared_ptr<UIView>& accessoryView() const { return accessoryView_; }  // shows in place of the type's mark
    virtual void setAccessoryView(std::shared_ptr<UIView> view);

    int64_t indentationLevel = 0;  // of picture and texts
    double indentationWidth = 10;  // of each level

    bool isEditing() const { return editing_; }
    virtual void setEditing(bool editing, bool animated = false);
    UITableViewCellEditingStyle editingStyle() const { return editingStyle_; }
    bool showingDeleteConfirmation() const { return state_ & UITableViewCellStateShowingDeleteConfirmationMask; }
    virtual void willTransitionToState(unsigned /*state*/) {}
    virtual void didTransitionToState(unsigned /*state*/) {}

    void prepareForReuse() override;
    void layoutSubviews() override;

protected:
    virtual CGRect roomForEditingControls() const { return bounds(); }
    bool looksSelected() const override { return selectionStyle_ != UITableViewCellSelectionStyleNone && UIListCell::looksSelected(); }

private:
    friend class UITableView;
    std::shared_ptr<UITableView> table() const;
    std::shared_ptr<UILabel> addLabel(double size, const UIColor& color);
    void replaceControl(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view);
    void showAccessoryMark();
    void setSeparator(const std::optional<UIColor>& color, const UIEdgeInsets& inset);
    void transitionTo(unsigned state, bool animated);
    void makeEditingControls();
    void editControlTapped();
    void confirmDeletion(bool confirms, bool animated);
    void layOutTexts();

    const UITableViewCellStyle style_;
    UITableViewCellSelectionStyle selectionStyle_ = UITableViewCellSelectionStyleDefault;
    UITableViewCellAccessoryType accessoryType_ = UITableViewCellAccessoryNone;
    std::shared_ptr<UILabel> textLabel_, detailTextLabel_;
    std::shared_ptr<UIImageView> imageView_;
    std::shared_ptr<UIView> accessoryView_, accessoryMark_, separator_;
    UIEdgeInsets separatorInset_;

    // The table sets the first three before it has the cell edited
    UITableViewCellEditingStyle editingStyle_ = UITableViewCellEditingStyleNone;
    bool indentsWhileEditing_ = true, movable_ = false, editing_ = false;
    unsigned state_ = UITableViewCellStateDefaultMask;
    std::shared_ptr<UIView> editControl_, reorderControl_, deleteButton_;
};

}  // namespace dulm
