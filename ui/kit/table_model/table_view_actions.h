#pragma once
#include "ui/kit/table_model/table_view_model.h"

namespace dulm {

/// A table's delegate that knows what a tap on each row does, by the row's object in the table's model. Every call goes on to another
/// delegate, which it doesn't own. Main thread.
///
///     actions->attachNavigationAction(row, [this](auto&, auto&) { showDetails(); return false; });
///     table->setDelegate(actions->forwardingTo(strong(this)));
class TableViewActions : public NSObject, public UITableViewDelegate {
public:
    using Object = TableViewModel::Object;
    /// True deselects the row at once; else it stays selected.
    using Action = std::function<bool(const Object& object, const NSIndexPath& path)>;
    struct Actions {
        Action tap;
        Action detail;    // of a button at the row's end
        Action navigate;  // on a tap too; the row shows that it leads somewhere
    };

    // To one object, or to every object of a class and its subclasses that has none of its own. Each answers the object, for a list.
    Object attachTapAction(Object object, Action action) { return attach(std::move(object), &Actions::tap, std::move(action)); }
    Object attachDetailAction(Object object, Action action) { return attach(std::move(object), &Actions::detail, std::move(action)); }
    Object attachNavigationAction(Object object, Action action) { return attach(std::move(object), &Actions::navigate, std::move(action)); }
    void attachToClass(Class type, Actions actions);

    const Actions* actionForObjectOrClassOfObject(const Object& object) const;  // null: none
    bool isObjectActionable(const Object& object) const { return actionForObjectOrClassOfObject(object) != nullptr; }
    UITableViewCellAccessoryType accessoryTypeForObject(const Object& object) const;

    std::shared_ptr<TableViewActions> forwardingTo(std::weak_ptr<UITableViewDelegate> delegate);
    void removeForwarding() { next_.reset(); }

    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;
    void tableViewDidSelectRow(UITableView& table, const NSIndexPath& path) override;
    void tableViewAccessoryButtonTapped(UITableView& table, const NSIndexPath& path) override;

    // Only handed on
    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath& path) override {
        return next()->tableViewHeightForRow(table, path);
    }
    std::optional<double> tableViewHeightForHeader(UITableView& table, size_t section) override {
        return next()->tableViewHeightForHeader(table, section);
    }
    std::optional<double> tableViewHeightForFooter(UITableView& table, size_t section) override {
        return next()->tableViewHeightForFooter(table, section);
    }
    std::shared_ptr<UIView> tableViewViewForHeader(UITableView& table, size_t section) override {
        return next()->tableViewViewForHeader(table, section);
    }
    std::shared_ptr<UIView> tableViewViewForFooter(UITableView& table, size_t section) override {
        return next()->tableViewViewForFooter(table, section);
    }
    void tableViewDidEndDisplayingCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override {
        next()->tableViewDidEndDisplayingCell(table, cell, path);
    }
    bool tableViewShouldHighlightRow(UITableView& table, const NSIndexPath& path) override {
        return next()->tableViewShouldHighlightRow(table, path);
    }
    std::optional<NSIndexPath> tableViewWillSelectRow(UITableView& table, const NSIndexPath& path) override {
        return next()->tableViewWillSelectRow(table, path);
    }
    void tableViewDidDeselectRow(UITableView& table, const NSIndexPath& path) override { next()->tableViewDidDeselectRow(table, path); }
    UITableViewCellEditingStyle tableViewEditingStyleForRow(UITableView& table, const NSIndexPath& path) override {
        return next()->tableViewEditingStyleForRow(table, path);
    }
    bool tableViewShouldIndentWhileEditingRow(UITableView& table, const NSIndexPath& path) override {
        return next()->tableViewShouldIndentWhileEditingRow(table, path);
    }
    void scrollViewDidScroll(UIScrollView& view) override { next()->scrollViewDidScroll(view); }
    void scrollViewWillBeginDragging(UIScrollView& view) override { next()->scrollViewWillBeginDragging(view); }
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) override {
        next()->scrollViewWillEndDragging(view, velocity, target);
    }
    void scrollViewDidEndDragging(UIScrollView& view, bool glides) override { next()->scrollViewDidEndDragging(view, glides); }
    void scrollViewWillBeginDecelerating(UIScrollView& view) override { next()->scrollViewWillBeginDecelerating(view); }
    void scrollViewDidEndDecelerating(UIScrollView& view) override { next()->scrollViewDidEndDecelerating(view); }
    void scrollViewDidEndScrollingAnimation(UIScrollView& view) override { next()->scrollViewDidEndScrollingAnimation(view); }
    bool scrollViewShouldScrollToTop(UIScrollView& view) override { return next()->scrollViewShouldScrollToTop(view); }
    void scrollViewDidScrollToTop(UIScrollView& view) override { next()->scrollViewDidScrollToTop(view); }

private:
    std::shared_ptr<UITableViewDelegate> next() const { return orStandardAnswers<UITableViewDelegate>(next_.lock()); }
    Object attach(Object object, Action Actions::*which, Action action);

    std::weak_ptr<UITableViewDelegate> next_;
    std::map<std::weak_ptr<NSObject>, Actions, std::owner_less<>> ofObjects_;  // they last as long as their objects
    std::vector<std::pair<Class, Actions>> ofClasses_;
};

}  // namespace dulm
