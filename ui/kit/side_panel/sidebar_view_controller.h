#pragma once
#include "ui/kit/side_panel/sidebar_cells.h"
#include "ui/kit/side_panel/sidebar_views.h"
#include "ui/kit/table_model/table_view_actions.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm {

class FUESidebarViewController;

class FUESidebarViewControllerDelegate {
public:
    virtual ~FUESidebarViewControllerDelegate() = default;
    virtual void sidebarViewControllerDidSelectCellObject(FUESidebarViewController&, const std::shared_ptr<FUESidebarCellObject>&) {}
    virtual void didTapSettingsInSidebarViewController(FUESidebarViewController&) {}
};

/// A ready-made panel for `FUEPanelViewController`: a title, and rows of which one is marked. The dark one has a button for the settings at
/// its foot; the light one a picture behind the title, which scrolls with the rows. What a row means is for the delegate. Main thread.
class FUESidebarViewController : public FUETableViewController {
public:
    using Object = TableViewModel::Object;
    explicit FUESidebarViewController(FUESidebarAppearance appearance = FUESidebarAppearanceAttic);

    const FUESidebarAppearance sideBarAppearance;
    std::weak_ptr<FUESidebarViewControllerDelegate> delegate;
    std::shared_ptr<UIImage> headerBackgroundImage;  // of the light one, from when its view is loaded

    const std::vector<Object>& cellObjects() const { return cellObjects_; }
    void setCellObjects(std::vector<Object> objects);
    const Object& selectedObject() const { return selectedObject_; }  // null: none
    void setSelectedObject(const Object& object) { selectObject(object, false); }
    // What isn't among the rows ends the selection.
    void selectObject(const Object& object, bool animated);
    void selectObjectAtIndex(std::optional<size_t> index, bool animated);
    void selectItemWithTag(int64_t tag, bool animated);

    void setTitle(const std::string& title) override;
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;

    // For subclasses with a header or a footer of their own
    virtual double heightForHeaderView() const { return isAttic() ? 160 : 60; }
    virtual double heightForFooterView() const;
    virtual std::shared_ptr<UIView> headerWithFrame(const CGRect& frame) const;
    virtual std::shared_ptr<UIView> footerWithFrame(const CGRect& frame) const { return make<FUESidebarFooterView>(frame); }

protected:
    void didMake() override;

private:
    bool isAttic() const { return sideBarAppearance == FUESidebarAppearanceAttic; }
    void didTapItem(const Object& object);
    void didTapSettings();
    void updateHeaderText();

    const std::shared_ptr<TableViewActions> actions_ = make<TableViewActions>();
    std::shared_ptr<UIView> headerView_;
    std::vector<Object> cellObjects_;
    Object selectedObject_;
};

}  // namespace dulm
