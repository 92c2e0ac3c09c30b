#include "platform/ui/touch_screen.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/side_panel/panel_view_controller.h"
#include "ui/kit/side_panel/sidebar_view_controller.h"

namespace dulm::gallery {
namespace {

/// The screen over which a panel comes. It can be dragged in from the edge.
class PageUnderPanel : public Sheet {
    void viewDidLoad() override {
        setTitle("A screen");
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        navigationItem()->rightBarButtonItems = {make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done)};
        addButton("Open", [this] { fue_panelViewController(*this)->setPanelHidden(false, true); });
        addFiller();
    }
};

class SidePanelPage : public Sheet, public FUESidebarViewControllerDelegate {
    void viewDidLoad() override {
        heading("Behind the edge of a screen");
        addButton("Dark sidebar", [this] { showOver(sidebar<FUESidebarCellObject>(FUESidebarAppearanceDark)); });
        endRow();
        addButton("Light sidebar", [this] { showOver(sidebar<FUEAtticSidebarCellObject>(FUESidebarAppearanceAttic)); });
    }

    void showOver(const std::shared_ptr<UIViewController>& panel) {
        const auto page = make<FUENavigationController>(make<PageUnderPanel>(), FUENavigationStyle::defaultStyle());
        const auto both = make<FUEPanelViewController>();
        both->setMainViewController(page);
        both->setPanelViewController(panel);
        both->attachPanelSlideGestureRecognizerToView(*page->view(), true);
        presentViewController(both, true);
    }

    template <class Row>
    std::shared_ptr<UIViewController> sidebar(FUESidebarAppearance appearance) {
        const auto bar = make<FUESidebarViewController>(appearance);
        bar->setTitle("Side panel");
        CGContext sky({320, 160}, UIScreen::mainScreen().scale());
        sky.fill({0, 0, 320, 160}, BWLColorGroup::quembaBlueColors()->regularColor());
        bar->headerBackgroundImage = sky.image();
        std::vector<FUESidebarViewController::Object> rows;
        for (const auto& [title, icon] : {std::pair("Watch faces", BWLIconStar), {"Messages", BWLIconEmail}, {"Search", BWLIconSearch}})
            rows.push_back(make<Row>(title, BWLIcon::imageWithType(icon, UIColor::colorWithWhite(0.6)),
                                     BWLIcon::imageWithType(icon, BWLColorGroup::quembaBlueColors()->regularColor())));
        bar->setCellObjects(rows);
        bar->setSelectedObject(rows.front());
        bar->delegate = weak(this);
        return bar;
    }
    void sidebarViewControllerDidSelectCellObject(FUESidebarViewController& bar, const std::shared_ptr<FUESidebarCellObject>&) override {
        fue_panelViewController(bar)->setPanelHidden(true, true);
    }
};

}  // namespace

Page sidePanelPage() { return make<SidePanelPage>(); }

Scenes sidePanelScenes() {
    const auto dragHalfway = [](UIViewController& page) {
        tapping({"Dark sidebar"}).play(page);
        Process::current().run(1s);
        const bool fromRight = InterfaceIsRightToLeft();
        const double width = UIScreen::mainScreen().bounds().width;
        const auto finger = UITouchScreen::current().down({fromRight ? width - 10 : 10, 300});
        for (const double way : {20.0, 170.0}) UITouchScreen::current().move(finger, {fromRight ? width - way : way, 300});
    };
    return {tapping({"Dark sidebar", "Open"}), tapping({"Light sidebar", "Open"}), {"Dragged halfway", dragHalfway}};
}

}  // namespace dulm::gallery
