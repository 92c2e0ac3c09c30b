/*
 * Lays out text fields, a text view and a label with a link in a scroll view, by constraints
 * alone. add() makes a view, puts it into paper_ and notes its name in views_; lay() then reads
 * layout strings that use those names. So a view has to be added before a string mentions it, and
 * its name has to be a plain word that such a string can hold. A tap on the link comes back
 * through the delegate and changes the status label.
 */
#include "platform/ui/constraints/layout_constraint.h"
#include "platform/ui/text/text_view.h"
#include "platform/ui/text_field.h"
#include "simulator/gallery/pages.h"
#include "ui/kit/table_model/attributed_label.h"

namespace dulm::gallery {
namespace {

/// Things to type into and links to tap, all placed by constraints.
class FormPage : public UIViewController, public AttributedLabelDelegate {
    template <class T>
    std::shared_ptr<T> add(const std::string& name, const std::string& text) {
        const auto added = make<T>();
        added->setFont(UIFont::systemFontOfSize(16));
        added->setText(text);
        // Otherwise the view's frame would be turned into constraints too, and these would clash
        // with the ones from lay().
        added->setTranslatesAutoresizingMaskIntoConstraints(false);
        paper_->addSubview(added);
        views_[name] = added;
        return added;
    }
    std::shared_ptr<UITextField> addField(const std::string& name, const std::string& text) {
        add<UILabel>(name + "Title", name);
        const auto field = add<UITextField>(name, text);
        field->setBackgroundColor(UIColor::whiteColor());
        field->setPlaceholder("Required");
        field->setClearButtonMode(UITextFieldViewModeAlways);
        // An empty view 5 points wide that keeps the text off the field's left edge. It needs the
        // mode Always in the next line, since a left view is hidden by default.
        field->setLeftView(make<UIView>(CGRect(0, 0, 5, 0)));
        field->setLeftViewMode(UITextFieldViewModeAlways);
        // Places both views across the row and lines up their middles. That is all that gives the
        // title its height on the page, as the vertical string in loadView() names just the field.
        lay("H:|-[" + name + "Title(80)]-[" + name + "]-|", NSLayoutFormatAlignAllCenterY);
        return field;
    }
    void lay(const std::string& format, unsigned options = 0) {
        paper_->addConstraints(NSLayoutConstraint::constraintsWithVisualFormat(format, options, {{"row", 36}}, views_));
    }

    void loadView() override {
        paper_->setBackgroundColor(UIColor::colorWithWhite(0.94));
        addField("Name", "");
        addField("Network", "A name that is much too long for its field");
        addField("Secret", "open sesame")->setSecureTextEntry(true);
        add<UITextView>("notes", "A text view wraps its lines and scrolls.\n\nA long press selects a word and opens the edit menu.");
        const auto label =
            add<AttributedLabel>("links", "This label is as high as its text needs, and has a link that goes on in the next line.");
        label->setNumberOfLines(0);
        const std::string linked = "a link that goes on";
        // The place is looked up, not counted: here it is offset 49 and length 19. The label's
        // text has to contain the words of linked exactly, or the search finds no offset.
        label->addLink("gallery:link", {label->text().find(linked), linked.size()});
        label->delegate = strong(this);
        status_ = add<UILabel>("status", "The link hasn't been tapped.");
        // Runs from the top edge to the bottom edge without a gap, and so also sets the height of
        // the scrolled content. Fields get the 36 points of "row" and the notes 120; links and
        // status have no number and take the height of their text.
        lay("V:|-[Name(row)]-[Network(row)]-[Secret(row)]-[notes(120)]-[links]-[status]-|");
        for (const std::string name : {"notes", "links", "status"}) lay("H:|-[" + name + "]-|");
        // The edges of a scroll view are those of its content; its middle is its own. So this makes the content as wide as the screen.
        paper_->addConstraint(make<NSLayoutConstraint>(status_.get(), NSLayoutAttributeCenterX, NSLayoutRelationEqual, paper_.get(),
                                                       NSLayoutAttributeCenterX));
        setView(paper_);
    }

    void attributedLabelDidSelectLink(AttributedLabel&, const std::string& url) override { status_->setText("Tapped: " + url); }

    // Takes the screen's size when the page is made, so the device has to be set up before that,
    // as savePicture() does.
    const std::shared_ptr<UIScrollView> paper_ = make<UIScrollView>(UIScreen::mainScreen().bounds());
    std::map<std::string, std::shared_ptr<UIView>> views_;
    // Set in loadView(), and so there before a link can be tapped.
    std::shared_ptr<UILabel> status_;
};

}  // namespace

Page formPage() { return make<FormPage>(); }

}  // namespace dulm::gallery
