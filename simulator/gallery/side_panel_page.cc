/*
 * Shows panels that come from behind the edge of a screen: a sidebar in two appearances, and a
 * side view with accounts. A button builds its panel, and showOver joins it with a fresh page
 * under one FUEPanelViewController and presents the pair. After that both sides reach this
 * controller through fue_panelViewController: the page's "Open" brings the panel out, and a chosen
 * sidebar row puts it away. One SideViewHost supplies the side views with accounts and items. The
 * scenes find things by the texts given here, and two of them end with the finger still down.
 */
#include "platform/ui/touch_screen.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/side_panel/panel_view_controller.h"
#include "ui/kit/side_panel/sidebar_view_controller.h"
#include "ui/kit/side_view/side_view_controller.h"

namespace dulm::gallery {
namespace {

/// The screen over which a panel comes. It can be dragged in from the edge.
class PageUnderPanel : public Sheet {
    void viewDidLoad() override {
        setTitle("A screen");
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        navigationItem()->rightBarButtonItems = {make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done)};
        // The panel controller is looked up at the tap, so the page keeps no pointer to it and can
        // be made before the two are joined in showOver.
        addButton("Open", [this] { fue_panelViewController(*this)->setPanelHidden(false, true); });
        addFiller();
    }
};

// Draws a picture of a single colour, so that accounts and headers need no image files. The size
// is in points; the screen's scale is handed over beside it to keep the edges sharp.
std::shared_ptr<UIImage> plainPicture(CGSize size, const UIColor& color) {
    CGContext context(size, UIScreen::mainScreen().scale());
    context.fill({{}, size}, color);
    return context.image();
}

/// Four accounts, and items in two sections, for a side view.
class SideViewHost : public NSObject,
                     public FUESideViewProfileDataSource,
                     public FUESideViewItemDataSource,
                     public FUESideViewControllerDelegate {
public:
    // Builds the accounts and items once; the overrides below merely read them. The address goes
    // into a profile twice, as first and as third argument, and two pictures are drawn in shades
    // of the person's hue: a square one and a wide one.
    SideViewHost() {
        const std::tuple<const char*, const char*, BWLColorGroup::GroupID> people[] = {
            {"Ada Sample", "ada.sample@zirpo.test", BWLColorGroup::Teal},
            {"Ben Second", "ben@example.test", BWLColorGroup::DeepOrange},
            {"Cleo Third", "cleo@school.test", BWLColorGroup::Indigo},
            {"Dora Fourth", "dora@example.test", BWLColorGroup::Pink},
        };
        for (const auto& [name, email, hue] : people) {
            const auto colors = BWLColorGroup::colorGroupWithID(hue);
            profiles.push_back(make<FUESideViewProfile>(email, name, email, plainPicture({64, 64}, colors->lighterColor()),
                                                        plainPicture({320, 192}, colors->regularColor())));
        }
        // Index 1 is Ben Second. The scene that drags the accounts looks for his row by a text
        // ending in this 7, so the number and that text must change together.
        profiles[1]->sideViewProfileNotificationCount = 7;
        // Appends an item with a grey and a blue version of its icon. The return type is plain
        // auto, so the caller gets a shared pointer of its own, which stays good when the vector
        // grows and moves its elements.
        const auto add = [](auto& section, const char* title, BWLIconType icon) {
            section.push_back(make<FUESideViewItem>(title, BWLIcon::imageWithType(icon, UIColor::colorWithWhite(0.4)),
                                                    BWLIcon::imageWithType(icon, BWLColorGroup::quembaBlueColors()->regularColor())));
            return section.back();
        };
        add(sections_[0], "Watch faces", BWLIconStar);
        const auto messages = add(sections_[0], "Messages", BWLIconEmail);
        messages->subtitle = "The latest from Ben";
        const auto unread = make<UILabel>(CGRect(0, 0, 16, 20));
        unread->setText("3");
        messages->accessoryView = unread;
        add(sections_[1], "Settings", BWLIconSettings);
        add(sections_[1], "Help", BWLIconHelp);
    }
    // Public because the page takes the first account from here as the selected one.
    std::vector<FUESideViewProfileRef> profiles;

private:
    size_t numberOfProfilesInSideViewContainer(NSObject&) override { return profiles.size(); }
    FUESideViewProfileRef sideViewContainerProfileAtIndex(NSObject&, size_t index) override { return profiles[index]; }
    size_t numberOfItemSectionsInSideViewContainer(NSObject&) override { return std::size(sections_); }
    size_t sideViewContainerNumberOfItemsInSection(NSObject&, size_t section) override { return sections_[section].size(); }
    // Neither index is checked. The two counts above set the limits: a section of 0 or 1, and a
    // row below the size of that section.
    std::shared_ptr<FUESideViewItem> sideViewContainerItemAtIndexPath(NSObject&, const NSIndexPath& path) override {
        return sections_[path.section()][path.row()];
    }
    // Section 1 stands under "More"; section 0 has no title, which nullopt tells apart from an
    // empty one.
    std::optional<std::string> sideViewContainerTitleOfSection(NSObject&, size_t section) override {
        return section == 1 ? std::optional<std::string>("More") : std::nullopt;
    }
    bool managesProfiles() const override { return true; }

    std::vector<std::shared_ptr<FUESideViewItem>> sections_[2];
};

// Also the delegate of the sidebars it makes, so a row chosen in one comes back to this page.
class SidePanelPage : public Sheet, public FUESidebarViewControllerDelegate {
    void viewDidLoad() override {
        heading("Behind the edge of a screen");
        addButton("Dark sidebar", [this] { showOver(sidebar<FUESidebarCellObject>(FUESidebarAppearanceDark)); });
        // Ending the row gives either sidebar button a row to itself, while the two account
        // buttons below share one.
        endRow();
        addButton("Light sidebar", [this] { showOver(sidebar<FUEAtticSidebarCellObject>(FUESidebarAppearanceAttic)); });
        endRow();
        addButton("Accounts", [this] { showOver(sideView(host_->profiles.front())); });
        addButton("No account", [this] { showOver(sideView(nullptr)); });
    }

    // Sets the sources before the selection, so that the data is in place when row 0 of section 0,
    // "Watch faces", is selected. A null profile is allowed and stands for nobody being selected.
    std::shared_ptr<UIViewController> sideView(const FUESideViewProfileRef& selected) const {
        const auto side = make<FUESideViewController>();
        side->profileDataSource = host_;
        side->setItemDataSource(host_);
        side->delegate = host_;
        side->setSelectedProfile(selected);
        side->selectItemAtIndexPath(NSIndexPath::forRow(0, 0));
        return side;
    }

    // Takes any controller as the panel, which lets sidebars and side views share this path. The
    // drag is attached to the view of the whole navigation controller, so it covers the bar as
    // well as the sheet below it.
    void showOver(const std::shared_ptr<UIViewController>& panel) {
        const auto page = make<FUENavigationController>(make<PageUnderPanel>(), FUENavigationStyle::defaultStyle());
        const auto both = make<FUEPanelViewController>();
        both->setMainViewController(page);
        both->setPanelViewController(panel);
        both->attachPanelSlideGestureRecognizerToView(*page->view(), true);
        presentViewController(both, true);
    }

    // The caller picks the row class that goes with the appearance: FUESidebarCellObject for dark,
    // FUEAtticSidebarCellObject for the light one. Row must be constructible from a title and two
    // icons, and its pointer must convert to the controller's Object.
    template <class Row>
    std::shared_ptr<UIViewController> sidebar(FUESidebarAppearance appearance) {
        const auto bar = make<FUESidebarViewController>(appearance);
        bar->setTitle("Side panel");
        bar->headerBackgroundImage = plainPicture({320, 160}, BWLColorGroup::quembaBlueColors()->regularColor());
        std::vector<FUESidebarViewController::Object> rows;
        // One entry has to name std::pair, because the compiler can't deduce a type from bare
        // braces. The other two then take theirs from it.
        for (const auto& [title, icon] : {std::pair("Watch faces", BWLIconStar), {"Messages", BWLIconEmail}, {"Search", BWLIconSearch}})
            rows.push_back(make<Row>(title, BWLIcon::imageWithType(icon, UIColor::colorWithWhite(0.6)),
                                     BWLIcon::imageWithType(icon, BWLColorGroup::quembaBlueColors()->regularColor())));
        bar->setCellObjects(rows);
        // front() needs a row to be there; the loop above has just added three.
        bar->setSelectedObject(rows.front());
        bar->delegate = weak(this);
        return bar;
    }
    // The chosen object is ignored: whichever row it was, the panel is hidden.
    void sidebarViewControllerDidSelectCellObject(FUESidebarViewController& bar, const std::shared_ptr<FUESidebarCellObject>&) override {
        fue_panelViewController(bar)->setPanelHidden(true, true);
    }

    // Serves both account buttons, so the accounts and items are built once for the page and not
    // at each tap.
    const std::shared_ptr<SideViewHost> host_ = make<SideViewHost>();
};

}  // namespace

Page sidePanelPage() { return make<SidePanelPage>(); }

/// Keeps the finger on the screen.
static void dragAndHold(CGPoint from, double way) {
    const auto finger = UITouchScreen::current().down(from);
    // Both parts are counted from the start, not from the last position: from x 10 with a way of
    // 160, the finger goes to 42 and then to 170. The height stays the same, so the drag is purely
    // sideways.
    for (const double part : {0.2, 1.0}) UITouchScreen::current().move(finger, {from.x + way * part, from.y});
}

Scenes sidePanelScenes() {
    // Starts 10 points inside the edge and pulls inwards. In a right-to-left layout the edge and
    // the direction are mirrored: on a screen 390 wide the finger goes from 380 to 220 instead of
    // from 10 to 170.
    const auto dragPanel = [](UIViewController& page) {
        tapping({"Dark sidebar"}).play(page);
        Process::current().run(1s);
        const bool fromRight = InterfaceIsRightToLeft();
        dragAndHold({fromRight ? UIScreen::mainScreen().bounds().width - 10 : 10, 300}, fromRight ? -160 : 160);
    };
    // Opens the panel first and waits a second, as Ben's row must be on the screen before its
    // middle can be taken. The drag then begins on that row and goes 80 to the left.
    const auto dragAccounts = [](UIViewController& page) {
        tapping({"Accounts", "Open"}).play(page);
        Process::current().run(1s);
        dragAndHold(User::middleOf(*User().find("Ben Second, ben@example.test, 7")), -80);
    };
    // The long texts join name, address and notification count. Cleo was given no count, so hers
    // stops after the last comma and space.
    return {tapping({"Dark sidebar", "Open"}),
            tapping({"Light sidebar", "Open"}),
            {"Dragged halfway", dragPanel},
            tapping({"Accounts", "Open"}),
            {"Accounts dragged", dragAccounts},
            tapping({"Accounts", "Open", "Cleo Third, cleo@school.test, "}),
            tapping({"Accounts", "Open", "FUEChevronButtonAccessiblityIdentifier"}),
            tapping({"No account", "Open"})};
}

}  // namespace dulm::gallery
