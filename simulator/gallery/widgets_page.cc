/*
 * Lays out the application's own controls row by row on one sheet and gives two scenes that
 * exercise them. Each add method places its controls and closes its rows with endRow, so the order
 * of calls in viewDidLoad is the order down the page. Three controls are members because a tap
 * changes them later: "Load" drives the first progress bar, and "Other words" moves the animated
 * text and the word collection on together. The page is also the delegate of both search fields.
 */
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/framework/additions/buttons.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/buttons/block_button.h"
#include "ui/framework/buttons/button.h"
#include "ui/framework/buttons/checkbox.h"
#include "ui/framework/buttons/underlined_link.h"
#include "ui/framework/kit_additions/debug_slider_row.h"
#include "ui/framework/labels/label.h"
#include "ui/framework/labels/layout_label.h"
#include "ui/framework/progress/progress_bar.h"
#include "ui/framework/text/animated_text_view.h"
#include "ui/framework/text/search_field.h"
#include "ui/framework/text/word_collection.h"
#include "ui/kit/core/icon.h"

namespace dulm::gallery {

namespace {

/// The application's own labels, buttons, bars and fields.
class WidgetsPage : public Sheet, public JEUSearchFieldDelegate {
    // Shared width of the controls that fill a row by themselves.
    static constexpr double wide = 343;

    // The buttons' blocks refer to controls that are placed further down. That works because those
    // members are made with the page itself and not in the methods that lay them out.
    void viewDidLoad() override {
        addSearchFields();
        addLabels();
        addButtons();
        addProgress();
        addWords();
    }

    void addSearchFields() {
        const JEUSearchField::Images images{
            {kJEUSearchFieldClearButtonKey, BWLIcon::imageWithType(BWLIconClear, jeu_searchHeaderButtonColor())}};
        // The first field gets its own clear icon through the images, while the second does
        // without them and keeps the defaults.
        const auto field = make<JEUSearchField>(CGRect(0, 0, wide, 45), images), tall = make<JEUSearchField>(CGRect(0, 0, wide, 45));
        // The field gets a weak reference to the page, so the two don't keep each other alive.
        field->setSearchFieldDelegate(weak(this));
        field->setCorpusIcon(BWLIcon::imageWithType(BWLIconSearch, jeu_standardBlue()));
        field->setShowingCorpus(true);
        tall->setSearchFieldDelegate(weak(this));
        tall->setText("A question that is too long for one line of this field");
        tall->setMultiline(true);
        // The field works out its own frame, so the text and the multiline mode are set before it
        // is asked.
        tall->setFrame(tall->searchFieldFrameFromContainerBounds(tall->bounds(), false, 0));
        for (auto& one : {field, tall}) {
            add(one);
            endRow(gap / 2);
        }
    }
    // The title is the visible trace of the tap.
    void corpusIconTapped() override { setTitle("Corpus"); }
    bool searchFieldShouldBecomeFirstResponder(JEUSearchField&) override { return true; }
    // The field leaves it to its delegate to bring the clear button up to date after a change of
    // text.
    void searchFieldTextDidChange(JEUSearchField& field) override { field.updateClearButton(); }
    void searchFieldDidClear(JEUSearchField& field) override { field.setText(""); }

    // Returns the concrete type, so that a caller can go on with settings which only that class
    // has, such as the insets of BXRLabel. The local pointer ends here, so the reference relies on
    // the sheet keeping the label.
    template <class Label>
    Label& addLabel(const std::string& text, double width) {
        const auto label = make<Label>(CGRect(0, 0, width, 44));
        label->setText(text);
        label->setFont(JEUFontProvider::settingsFont());
        label->setBackgroundColor(jeu_paneBackgroundColor());
        add(label);
        return *label;
    }

    void addLabels() {
        addLabel<JEULabel>("Top", 50).setVerticalAlignment(JEULabelVerticalAlignmentTop);
        addLabel<JEULabel>("Bottom", 60).setVerticalAlignment(JEULabelVerticalAlignmentBottom);
        // Of the 60 points of width, 20 go to the inset and 40 are left for the text.
        addLabel<BXRLabel>("Inset", 60).setTextInsets({.left = 20});
        auto& shrinking = addLabel<JEUResizeableMultilineLabel>("Smaller first, and then on two lines", 120);
        shrinking.setAdjustsFontSizeToFitWidth(true);
        // The text may shrink to three quarters of its size before it has to wrap: a font of 16
        // points would stop at 12.
        shrinking.setMinimumScaleFactor(0.75);
        endRow();
    }

    void addButtons() {
        add(make<BXECheckbox>(false));
        add(make<BXECheckbox>(true));
        add(buttonWithMask(*BWLIcon::imageWithType(BWLIconStar), jeu_localRatingLabelColor(), jeu_standardBlue()));

        const auto named = make<JEUButton>(CGRect(0, 0, 40, 40));
        named->setImageName("zeq-vey-button-icon-mail.png", UIControlStateNormal);
        // Set for the highlighted state alone, so the background shows while the button is
        // pressed.
        named->setBackgroundColor(jeu_paneBackgroundColor(), UIControlStateHighlighted);
        add(named);

        const auto link = make<JEUUnderlinedLink>();
        link->label->setText("Terms of service");
        link->setLinkColor(jeu_linkColor());
        link->setHighlightedLinkColor(jeu_standardBlue());
        add(link);
        endRow(gap / 2);

        const auto bar = make<BXRButtonBarView>();
        // With this on, the frame set by hand is turned into constraints and holds; otherwise
        // layout would expect constraints from elsewhere.
        bar->setTranslatesAutoresizingMaskIntoConstraints(true);
        bar->setFrame({0, 0, wide, 36});
        for (auto& button : {bar->leftButton, bar->rightButton}) button->setCustomTitleColor(jeu_standardBlue());
        bar->leftButton->setTitle("Other words", UIControlStateNormal);
        // Captures the page without owning it, as an owning block would close a circle of page,
        // button and block.
        bar->leftButton->setTapEventBlock([this] { changeWords(); });
        bar->rightButton->setTitle("Load", UIControlStateNormal);
        bar->rightButton->setTapEventBlock([this] { bar_->beginAsymptoticBarProgress(); });
        add(bar);
        endRow(gap / 2);
    }

    void addProgress() {
        // The flat bar needs no member, for nothing changes it after this. The image bar is the
        // one that "Load" sets going.
        for (auto& bar : {bar_, make<JEUProgressBar>(JEUProgressBarStyleFlat)}) {
            bar->setFrame({0, 0, wide, JEUProgressBar::height()});
            // Reset before the progress is set, so that both bars start out visible at 40 percent.
            bar->resetAndShow();
            bar->setAbsoluteProgress(0.4);
            add(bar);
            endRow(gap / 2);
        }
        const auto row = make<JEUDebugSliderContentView>(CGRect(0, 0, wide, 64));
        row->updateViewWithObject(make<JEUDebugSliderContentViewObject>("Retries", JEUDebugSliderContentViewObject::WholeNumber, 3, 0, 10));
        add(row);
        endRow(gap / 2);
    }

    void addWords() {
        const auto cut = make<JEUCoreTextView>();
        cut->setFrame({0, 0, wide, 40});
        cut->setFont(JEUFontProvider::settingsFont());
        cut->fontColor = jeu_settingsLabelColor();
        // The text is longer than two lines of this width, so the cut at the end can be seen.
        cut->setNumberOfLines(2);
        cut->setText(
            "A text that knows where each of its words is, and that is cut after its second line, however much there would be still to say "
            "about it");
        add(cut);
        endRow(gap / 2);

        text_->setFrame({0, 0, wide, 56});
        text_->setBackgroundColor(UIColor::whiteColor());
        add(text_);
        endRow(gap / 2);
        // The usual order for a child controller: it is added to its parent, its view goes into
        // the page, and then it is told that the move is done.
        addChildViewController(words_);
        words_->view()->setFrame({0, 0, wide, 24});
        add(words_->view());
        words_->didMoveToParentViewController(this);
        // Both controls start with the same sentence, and changeWords relies on that: it asks the
        // text view alone which sentence is showing.
        text_->setText(sentences[0]);
        words_->setWords(JEUWord::wordsSeparatedBySpace(sentences[0]), false);
    }

    void changeWords() {
        // The comparison serves as the index: while sentence 0 shows it is true, which picks 1,
        // and otherwise it is false, which picks 0. Repeated taps therefore alternate between the
        // two.
        const std::string next = sentences[text_->text() == sentences[0]];
        text_->animateToNewText(next);
        words_->setWords(JEUWord::wordsSeparatedBySpace(next), true);
    }

    // The sentences share "the", "weather" and "today" and differ in the rest, so a change has
    // words that stay as well as words that come and go.
    static constexpr const char* sentences[] = {"what is the weather like today", "will the weather be fine in Paris today"};
    const std::shared_ptr<JEUProgressBar> bar_ = make<JEUProgressBar>(JEUProgressBarStyleImage);
    const std::shared_ptr<JEUAnimatedTextView> text_ = make<JEUAnimatedTextView>(JEUFontProvider::lightSearchFontOfSize(22));
    const std::shared_ptr<JEUWordCollectionViewController> words_ = make<JEUWordCollectionViewController>();
};

}  // namespace

Page widgetsPage() { return make<WidgetsPage>(); }

Scenes widgetsScenes() {
    const auto search = [](UIViewController&) {
        User user;
        user.tap("Other words");
        // Goes by position and not by caption, so the point has to lie on a search field; moving
        // the rows at the top can make it miss.
        user.tap(CGPoint{200, 100});
        user.type("sunrise\n");
        // Needs a first responder, which the tap above provides. Giving up the focus ends the
        // editing before the scene is shown.
        UIResponder::firstResponder()->resignFirstResponder();
    };
    return {tapping({"Other words"}, 330ms), {"typed", search, 2s}};
}

}  // namespace dulm::gallery
