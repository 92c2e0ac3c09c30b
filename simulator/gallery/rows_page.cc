/*
 * Shows the kit's rows in a collection, grouped into rows to read, rows to change and rows for
 * loading and errors, followed by four that restyle the whole collection. The model holds the
 * rows, and the page only steps in on selection, for the accessories and when the note grows. The
 * last section is known by its fixed number, looksSection, and its row numbers are turned into
 * cell styles, so the order of sections and rows matters.
 */
#include "platform/ui/testing/user.h"
#include "platform/url/url_error.h"
#include "simulator/gallery/pages.h"
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/controls/multiline_text_field_row.h"
#include "ui/kit/controls/switch_row.h"
#include "ui/kit/controls/text_field_row.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/rows/checkbox_row.h"
#include "ui/kit/rows/error_row.h"
#include "ui/kit/rows/loading_row.h"
#include "ui/kit/rows/section_header_row.h"
#include "ui/kit/rows/weighted_value_row.h"

namespace dulm::gallery {
namespace {

/// Every kind of row, in a collection. Those at the end choose its looks.
class RowsPage : public BWLCollectionViewController, public FUEMultilineTextFieldDelegate {
    void viewDidLoad() override {
        setRespondsToKeyboardEvents(true);
        const auto disabled = make<FUESwitchContentViewObject>("Disabled", "", true);
        // On and disabled at once, a state that no tap on the page can bring about.
        disabled->enabled = false;
        const auto name = make<FUETextFieldContentViewObject>("Name");
        name->placeholder = "Your watch's";
        const auto note = make<FUEMultilineTextFieldContentViewObject>();
        note->placeholder = "Write a note";
        // Weak, because the page holds the model and the model holds this row; a strong reference
        // would close the ring and keep all three alive.
        note->textFieldDelegate = weak(this);

        // The sections go in from 0 upwards, as each index must fit the number of sections already
        // there.
        model()->insertSection(
            0,
            {make<FUETextContentViewObject>("Text", "With a detail and a picture", BWLIcon::imageWithType(BWLIconEmail)),
             make<FUEWeightedValueContentViewObject>("Title", "Value"),
             make<FUEWrappedTextContentViewObject>("A wrapped text takes as many lines as it needs, and its row grows with it.")},
            make<FUESectionHeaderContentViewObject>("To read"));
        model()->insertSection(1,
                               {make<FUECheckboxContentViewObject>("Checkbox"),
                                make<FUECheckboxContentViewObject>("Leading", "", true, 0, FUECheckboxPositionLeading),
                                make<FUESwitchContentViewObject>("Switch", "With a detail", true), make<FUESwitchContentViewObject>("Off"),
                                disabled, name, note},
                               make<FUESectionHeaderContentViewObject>("To change"));
        model()->insertSection(
            2, {make<FUELoadingContentViewObject>(),
                FUEErrorContentViewObject::objectWithError(NSError(NSURLErrorDomain, NSURLErrorNotConnectedToInternet), [] {})});
        // These land right behind the three sections above, so another section before them means
        // raising looksSection. Their order counts, too: the row number is cast to a cell style on
        // selection.
        for (const char* looks : {"Plain", "Grouped", "Cards", "Grid"})
            model()->addItem(make<FUETextContentViewObject>(looks), looksSection);
    }

    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override {
        // The override replaces the base class's handling of a tap, so that is called first.
        BWLCollectionViewController::collectionViewDidSelectItem(view, path);
        // The cast gives null for other kinds of row, so only checkboxes toggle here.
        if (const auto checkbox = std::dynamic_pointer_cast<FUECheckboxContentViewObject>(model()->itemAtIndexPath(path)))
            checkbox->setChecked(!checkbox->checked(), true);
        if (path.section() != looksSection) return;
        // "Grid" has no cell style of its own. Its row lies past the last style, so it borrows the
        // card style and changes the layout instead: row 1 gives style 1 in a list, row 3 gives
        // cards in a grid. Without this check, row 3 would be cast to a style beyond the card
        // style.
        const bool isGrid = path.row() > BWLCollectionViewCellStyleCard;
        styleController().setCellStyle(isGrid ? BWLCollectionViewCellStyleCard : BWLCollectionViewCellStyle(path.row()));
        styleController().setCellLayoutType(isGrid ? BWLCollectionViewCellLayoutTypeGrid : BWLCollectionViewCellLayoutTypeList);
        // The tapped rows are at the end, while the rows worth seeing in the new style start at
        // the top.
        view.scrollToTop();
    }

    BWLCollectionViewCellAccessoryType collectionViewAccessoryType(UICollectionView&, const NSIndexPath& path) override {
        return path.section() == looksSection ? BWLCollectionViewCellAccessoryDisclosureIndicator : BWLCollectionViewCellAccessoryNone;
    }
    // The note's row grows while one types. Invalidating the layout makes the collection ask for
    // the sizes again; otherwise the row would keep its old height.
    void textFieldContentSizeChanged(UITextView&, CGSize) override { collectionViewLayout()->invalidateLayout(); }

    static constexpr size_t looksSection = 3;
};

}  // namespace

Page rowsPage() { return make<RowsPage>(); }

Scenes rowsScenes() {
    // The tap finds the note by its placeholder and gives it the focus that typing needs. The text
    // both wraps and has a line break, so the row has to grow more than once.
    const auto write = [](UIViewController& page) {
        tapping({"Write a note"}).play(page);
        User().type("A note that is too long for one line goes on in the next.\nAnd in a third.");
    };
    // The 70 ms catch the checkbox in the middle of its change. "Try again" is the error row's own
    // button, and the handler given to that row above does nothing.
    return {tapping({"Checkbox"}, 70ms), {"typing", write},  tapping({"Try again"}),
            tapping({"Grouped"}),        tapping({"Cards"}), tapping({"Grid"})};
}

}  // namespace dulm::gallery
