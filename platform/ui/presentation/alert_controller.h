#pragma once
#include "platform/ui/table/table_view_delegate.h"
#include "platform/ui/view_controller.h"

namespace dulm {

enum UIAlertActionStyle { UIAlertActionStyleDefault, UIAlertActionStyleCancel, UIAlertActionStyleDestructive };
enum UIAlertControllerStyle { UIAlertControllerStyleActionSheet, UIAlertControllerStyleAlert };

struct UIAlertAction {
    std::string title;
    UIAlertActionStyle style = UIAlertActionStyleDefault;
    Job handler;            // runs once the alert has gone
    bool isChosen = false;  // already: a sheet marks it, and has it in sight
};

/// The system's question with a few answers, to be presented. An alert stands in the middle; a sheet at the bottom, or on a wide
/// screen at its popover's anchor. A tap beside a sheet, like the escape gesture, is the cancel action. A sheet may have thousands of
/// answers: they scroll, above the cancel action. Main thread.
class UIAlertController : public UIViewController, public UITableViewDataSource, public UITableViewDelegate {
public:
    UIAlertController(const std::string& title, std::string message, UIAlertControllerStyle style);

    const std::string& message() const { return message_; }
    UIAlertControllerStyle preferredStyle() const { return style_; }
    const std::vector<UIAlertAction>& actions() const { return actions_; }
    void addAction(UIAlertAction action);  // before it is presented; a second cancel action raises

    void loadView() override;
    void viewWillAppear(bool animated) override;
    bool accessibilityPerformEscape() override;

protected:
    std::shared_ptr<UIPresentationController> makePresentationController() override;

private:
    bool isPopover() const;
    double addText(UIView& paper, const std::string& text, const UIFont& font, double y) const;
    double addButtons(UIView& paper, double y);
    void addButton(UIView& paper, size_t index, const CGRect& place);
    std::shared_ptr<UIView> sheetWith(const std::shared_ptr<UIView>& texts);
    size_t tableViewNumberOfRowsInSection(UITableView&, size_t) override { return rows_.size(); }
    std::optional<double> tableViewHeightForRow(UITableView& list, const NSIndexPath& path) override;
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& list, const NSIndexPath& path) override;
    void tableViewDidSelectRow(UITableView&, const NSIndexPath& path) override { choose(rows_[path.row()]); }
    void choose(size_t index);

    const std::string message_;
    const UIAlertControllerStyle style_;
    std::vector<UIAlertAction> actions_;
    std::vector<size_t> rows_;  // of a sheet's list: which action each is
    std::shared_ptr<UITableView> list_;
};

}  // namespace dulm
