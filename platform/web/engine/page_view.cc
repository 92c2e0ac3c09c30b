/*
 * Shows a laid-out page as tiles that draw it, with transparent views for texts and links above
 * them and real controls on top. The visible part decides which tiles exist; whenever its rows
 * change, the layout is asked for the places around it, and views that are already there are used
 * again. What the user types or chooses is written to the nodes of the document, and the controls
 * are filled from there, so a control can go and be made anew. Taps go through one method, which
 * follows links, changes fields or hands buttons to the owner. After closing, the document and the
 * owner are null, and the handlers check for that before they touch a node.
 */
#include "platform/web/engine/page_view.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/ui/presentation/alert_controller.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/web/engine/form.h"

namespace dulm {

constexpr CGSize tileSize{1024, 512};
constexpr double fieldMargin = 8;
constexpr size_t mostInTitle = 1000, mostInField = 100'000;  // letters: more than a line takes long to draw

/// A part of the page.
class WebPageView::Tile : public UIView {
public:
    Tile(const CGRect& frame, std::shared_ptr<WebLayout> layout) : UIView(frame), layout_(std::move(layout)) {
        setUserInteractionEnabled(false);
    }
    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect&) override {
        const CGRect part = frame();
        // The layout draws in coordinates of the page, so the origin moves: in a tile that begins
        // at 512, what lies at 600 on the page appears at 88.
        context.translate(-part.x, -part.y);
        layout_->draw(context, part);
    }

private:
    // Each tile shares the layout, which therefore lives at least as long as any tile that draws
    // it.
    const std::shared_ptr<WebLayout> layout_;
};

/// Something to be read.
class WebPageView::TextPlace : public UIView {
public:
    // It draws nothing, as the tile below already shows the text; it only gives a screen reader
    // something to find, and lets touches through.
    TextPlace(const CGRect& frame, const std::string& text) : UIView(frame) {
        setUserInteractionEnabled(false);
        setIsAccessibilityElement(true);
        setAccessibilityTraits(UIAccessibilityTraitStaticText);
        setAccessibilityLabel(text);
    }
};

/// One line of a link, or of the label of a field.
class WebPageView::LinkPlace : public UIControl {
public:
    explicit LinkPlace(const CGRect& frame) : UIControl(frame) { layer()->setCornerRadius(3); }

protected:
    void stateDidChange() override { setBackgroundColor(isHighlighted() ? std::optional(UIColor::colorWithWhite(0, 0.15)) : std::nullopt); }
};

namespace {

/// A checkbox, or a radio button.
class WebCheck : public UIControl {
public:
    explicit WebCheck(bool isRound) : isRound_(isRound) { setIsAccessibilityElement(true); }
    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect&) override {
        const CGRect box = bounds().insetBy({3, 3, 3, 3});
        const UIColor ink = isSelected() ? tintColor() : UIColor::colorWithWhite(0.45);
        if (isRound_) {
            context.stroke(UIBezierPath::bezierPathWithOvalInRect(box), ink, 2);
            if (isSelected()) context.fill(UIBezierPath::bezierPathWithOvalInRect(box.insetBy({4, 4, 4, 4})), ink);
            return;
        }
        context.stroke(UIBezierPath::bezierPathWithRoundedRect(box, 2), ink, 2);
        if (!isSelected()) return;
        context.fill(UIBezierPath::bezierPathWithRoundedRect(box, 2), ink);
        // The points are fractions of the box, so the tick grows with it: in a box 20 wide and
        // high they are 4, 10, then 8.4, 15, then 16.4, 5 from its corner.
        UIBezierPath tick;
        tick.moveToPoint({box.x + box.width * 0.2, box.y + box.height * 0.5});
        tick.addLineToPoint({box.x + box.width * 0.42, box.y + box.height * 0.75});
        tick.addLineToPoint({box.x + box.width * 0.82, box.y + box.height * 0.25});
        context.stroke(tick, UIColor::whiteColor(), 2);
    }
    std::optional<std::string> accessibilityValue() const override { return isSelected() ? "1" : "0"; }

protected:
    void stateDidChange() override { setNeedsDisplay(); }

private:
    const bool isRound_;
};

/// Tells what the user types, and when the return key is pressed.
class WebField : public UITextField, public UITextFieldDelegate {
public:
    // Both are called without a check, so they have to be set before the field is used; makeField
    // does so.
    std::function<void(const std::string&)> typed;
    Job returned;

protected:
    void didMake() override {
        UITextField::didMake();
        delegate = weak(this);
        addTarget({this, [this] { typed(text()); }}, UIControlEventEditingChanged);
    }

private:
    bool textFieldShouldReturn(UITextField&) override {
        returned();
        // The field shall do nothing of its own for the key; what happens is up to `returned`.
        return false;
    }
};

class WebTextArea : public UITextView, public UITextViewDelegate {
public:
    std::function<void(const std::string&)> typed;

protected:
    void didMake() override {
        UITextView::didMake();
        setDelegate(weak(this));
    }

private:
    void textViewDidChange(UITextView&) override { typed(text()); }
};

// Counts bytes, and steps back while the cut would fall inside a UTF-8 character. With "aéb" and
// 2, the byte at 2 is the second one of "é", so the cut moves to 1 and "a" is left.
std::string beginningOf(const std::string& text, size_t most) {
    while (most < text.size() && most > 0 && (uint8_t(text[most]) & 0xc0) == 0x80) --most;
    return text.substr(0, most);
}

// Follows the responders upwards to the nearest controller. It gives null while the view isn't
// inside of one, and chooseFrom then shows no list.
std::shared_ptr<UIViewController> controllerAround(const UIView& view) {
    for (auto responder = view.nextResponder(); responder; responder = responder->nextResponder())
        if (auto controller = std::dynamic_pointer_cast<UIViewController>(responder)) return controller;
    return nullptr;
}

}  // namespace

// Tiles and places belong to the old layout and go at once. Controls stay, since they are known by
// their nodes, and showControls moves them to their new places. Without a layout, showPart only
// remembers the part for later.
void WebPageView::show(std::shared_ptr<WebLayout> layout) {
    for (auto& [place, tile] : std::exchange(tiles_, {})) tile->removeFromSuperview();
    for (auto& [line, place] : std::exchange(places_, {})) place->removeFromSuperview();
    WebLayout::letGo(std::exchange(layout_, std::move(layout)));
    // The names have to be gathered again, as nameOf keeps pointers to label nodes.
    labels_.reset();
    // Otherwise showPart would leave out texts, links and controls if the same rows are still in
    // view.
    rows_ = {};
    showPart(part_);
}

void WebPageView::showPart(const CGRect& part) {
    part_ = part;
    if (!layout_) return;
    const CGSize page = layout_->size();
    // Rows and columns run from `first` up to but not including `end`. A part from 600 to 1400 on
    // a long page gives 600 / 512, cut to 1, and 1400 / 512, raised to 3: the rows 1 and 2.
    const auto first = [](double from, double side) { return int64_t(std::max(from, 0.0) / side); };
    const auto end = [](double to, double side) { return int64_t(std::ceil(to / side)); };
    const int64_t left = first(part.x, tileSize.width), right = end(std::min(part.maxX(), page.width), tileSize.width);
    const int64_t top = first(part.y, tileSize.height), bottom = end(std::min(part.maxY(), page.height), tileSize.height);
    std::erase_if(tiles_, [&](const auto& tile) {
        const auto [row, column] = tile.first;
        // One tile beyond each edge is kept, so that scrolling back and forth a little doesn't
        // draw it again. With the rows 1 and 2 in view, 0 and 3 may stay.
        const bool isFar = row < top - 1 || row > bottom || column < left - 1 || column > right;
        if (isFar) tile.second->removeFromSuperview();
        return isFar;
    });
    for (int64_t row = top; row < bottom; ++row)
        for (int64_t column = left; column < right; ++column) {
            auto& tile = tiles_[{row, column}];
            if (tile) continue;
            const CGRect whole({double(column) * tileSize.width, double(row) * tileSize.height}, tileSize);
            // The last tiles end with the page: if it is 1300 high, the one that begins at 1024 is
            // only 276 high.
            tile = make<Tile>(whole.intersection({0, 0, page.width, page.height}), layout_);
            // Tiles go to the very bottom, below all other views; showTextsAndLinks counts on that
            // for its indexes.
            insertSubview(tile, 0);
        }
    const std::pair rows{top - 1, bottom + 1};  // a screen reader goes on to what comes next
    // Scrolling within the same rows ends here, without asking the layout. Columns don't matter,
    // because the places are asked for over the whole width of the page.
    if (std::exchange(rows_, rows) == rows) return;
    const auto places =
        layout_->placesIn({0, double(rows.first) * tileSize.height, page.width, double(rows.second - rows.first) * tileSize.height});
    showTextsAndLinks(places);
    showControls(places);
}

/// Links lie over the texts that they are part of.
void WebPageView::showTextsAndLinks(const std::vector<WebLayout::Place>& places) {
    // Views are known by node and upper left corner, so each line of a text has its own. Those
    // found again move back to places_; what remains in `before` is no longer near the part and is
    // removed. The size isn't compared, which is enough because show clears the map for a new
    // layout.
    auto before = std::exchange(places_, {});
    for (const WebLayout::Place& place : places)
        for (const CGRect& rect : place.rects)
            if (auto known = before.extract({place.node->id, rect.x, rect.y})) places_.insert(std::move(known));
    for (auto& [line, view] : before) view->removeFromSuperview();
    // The tiles fill the lowest indexes, so the first text comes right after them. The index also
    // counts views that were there before, which puts new ones in between in the order of the
    // page, the order in which a screen reader would meet them.
    size_t index = tiles_.size();
    for (const bool links : {false, true})
        for (const WebLayout::Place& place : places) {
            // The first round takes only texts, the second only links and labels; controls are
            // left to showControls.
            if (place.kind == WebLayout::Place::Control || links == (place.kind == WebLayout::Place::Text)) continue;
            for (const CGRect& rect : place.rects) {
                auto& view = places_[{place.node->id, rect.x, rect.y}];
                if (!view) {
                    view = links ? makeLink(place, rect) : make<TextPlace>(rect, withoutExtraSpace(place.text));
                    insertSubview(view, index);
                }
                // A link that runs over several lines has a view for each, but is read out only
                // once, at its first line.
                if (links) view->setIsAccessibilityElement(&rect == &place.rects[0]);
                ++index;
            }
        }
}

std::shared_ptr<UIView> WebPageView::makeLink(const WebLayout::Place& place, const CGRect& line) {
    const auto link = make<LinkPlace>(line);
    link->setAccessibilityTraits(place.kind == WebLayout::Place::Link ? UIAccessibilityTraitLink : UIAccessibilityTraitStaticText);
    link->setAccessibilityLabel(place.node->attributeOr("aria-label", withoutExtraSpace(place.text)));
    pressWhenTapped(*place.node, *link);
    return link;
}

// An open list of choices goes too, as its actions refer to nodes of the document.
void WebPageView::close() {
    if (const auto choices = choices_.lock()) choices->dismissViewControllerAnimated(false);
    document_ = nullptr;
    owner_ = nullptr;
}

// Controls

/// Those that were there before stay, and so does the one that is being typed in, wherever it is.
void WebPageView::showControls(const std::vector<WebLayout::Place>& places) {
    auto before = std::exchange(controls_, {});
    for (const WebLayout::Place& place : places) {
        if (place.kind != WebLayout::Place::Control) continue;
        // Taking it out of `before` marks it as still needed; what is left after the loop has no
        // place near the part.
        const auto known = before.extract(place.node->id);
        showControl(place, known ? known.mapped() : nullptr);
    }
    for (auto& [id, control] : before) {
        // Removing the control that has the keyboard would interrupt the typing, so the layout is
        // asked for its place anywhere on the page. It only goes if it has none there.
        const auto place = UIResponder::firstResponder() == control ? layout_->placeOf(*document_->node(id)) : std::nullopt;
        if (place) {
            showControl(*place, control);
            continue;
        }
        control->endEditing(true);
        control->removeFromSuperview();
    }
}

// Makes the control if none is given, then brings frame, looks and content up to date in either
// case. The place needs at least one rect.
void WebPageView::showControl(const WebLayout::Place& place, std::shared_ptr<UIView> known) {
    const auto control = known ? known : makeControl(*place.node);
    control->setFrame(place.rects[0]);
    if (auto* button = dynamic_cast<UIButton*>(control.get())) {
        button->setTitleColor(place.textColor, UIControlStateNormal);
        button->titleLabel()->setFont(UIFont::systemFontOfSize(place.fontSize));
    }
    if (auto* field = dynamic_cast<UITextField*>(control.get())) {
        field->setTextColor(place.textColor);
        const std::string label = withoutExtraSpace(place.text);  // that would lie on what one types
        field->setPlaceholder(beginningOf(label.empty() ? place.node->attributeOr("placeholder") : label, mostInTitle));
    }
    // Either way it ends up in front, over the tiles, texts and links, which are inserted at lower
    // indexes.
    if (control->superviewOrNull() != this)
        addSubview(control);
    else
        bringSubviewToFront(control);
    showState(*place.node, *control);
    controls_[place.node->id] = control;
}

// Gives the control of a node even when it is out of view, by making it at its place. That lets a
// label put the keyboard into a field further down. Null if the layout has no such place.
std::shared_ptr<UIView> WebPageView::controlOf(WebNode& node) {
    const auto place = layout_ && !controls_.contains(node.id) ? layout_->placeOf(node) : std::nullopt;
    if (place && place->kind == WebLayout::Place::Control) showControl(*place);
    const auto found = controls_.find(node.id);
    return found == controls_.end() ? nullptr : found->second;
}

/// Without what stands in the field that it belongs to, such as all choices of a list.
static std::string wordsOf(const WebNode& label) {
    std::string words = label.text;
    for (const WebNode* part : label.children)
        if (!isWebControl(*part)) words += wordsOf(*part);
    return words;
}

// Looks for a name in this order: aria-label, a label that points to the id of the control, the
// nearest label around it, then the first of placeholder, title and name that isn't empty. Without
// any of them the name is empty.
std::string WebPageView::nameOf(const WebNode& control) {
    if (const std::string* name = control.attribute("aria-label")) return *name;
    if (!labels_) {
        labels_.emplace();
        WebDocument::visit(document_->root(), [&](WebNode& node) {
            const std::string* named = node.tag == "label" ? node.attribute("for") : nullptr;
            // Labels with an empty `for` are left out, so that a control without an id doesn't
            // match them. If several point to the same id, emplace keeps the first in the page.
            if (named && !named->empty()) labels_->emplace(*named, &node);
            return true;
        });
    }
    const auto known = labels_->find(control.attributeOr("id"));
    const WebNode* label = known == labels_->end() ? nullptr : known->second;
    for (const WebNode* above = control.parent; above && !label; above = above->parent)
        if (above->tag == "label") label = above;
    if (label) return withoutExtraSpace(wordsOf(*label));
    for (const char* attribute : {"placeholder", "title", "name"})
        if (const std::string* name = control.attribute(attribute); name && !name->empty()) return *name;
    return "";
}

std::shared_ptr<UIView> WebPageView::makeControl(WebNode& node) {
    const std::string type = lowercaseAscii(node.attributeOr("type"));
    const WebControl kind = kindOfControl(node);
    std::shared_ptr<UIView> made;
    if (kind == WebControl::Check) {
        const auto check = make<WebCheck>(type == "radio");
        pressWhenTapped(node, *check);
        made = check;
    } else if (kind == WebControl::List || kind == WebControl::Button) {
        const auto button = make<UIButton>();
        pressWhenTapped(node, *button);
        button->setIsAccessibilityElement(true);
        if (kind == WebControl::Button) button->setTitle(beginningOf(titleOfWebButton(node), mostInTitle), UIControlStateNormal);
        made = button;
    } else {
        made = makeField(node, type);
    }
    // A button without an aria-label is named by its title, so nameOf isn't needed for it.
    if (kind != WebControl::Button || node.attribute("aria-label")) made->setAccessibilityLabel(nameOf(node));
    if (const std::string* id = node.attribute("id")) made->setAccessibilityIdentifier(*id);
    // Fields for files are shown, but can't be used; press turns them away as well, since a label
    // could still lead there.
    if (auto* control = dynamic_cast<UIControl*>(made.get())) control->setEnabled(!isSwitchedOff(node) && type != "file");
    return made;
}

std::shared_ptr<UIView> WebPageView::makeField(WebNode& node, const std::string& type) {
    // Each change goes to the node at once, so nothing typed is lost when the control is removed.
    // The node is held by reference, so document_ has to be checked first.
    const auto typed = [this, &node](const std::string& text) {
        if (document_) node.enteredValue = text;
    };
    if (node.tag == "textarea") {
        const auto area = make<WebTextArea>();
        area->typed = typed;
        area->setFont(UIFont::systemFontOfSize(16));
        area->setEditable(!node.attribute("readonly") && !isSwitchedOff(node));
        return area;
    }
    const auto field = make<WebField>();
    field->typed = typed;
    field->returned = [this, &node] {
        if (owner_) owner_->pressReturn(node);
    };
    field->setFont(UIFont::systemFontOfSize(16));
    field->setSecureTextEntry(type == "password");
    field->autocapitalizationType =
        type.empty() || type == "text" ? UITextAutocapitalizationTypeSentences : UITextAutocapitalizationTypeNone;
    field->autocorrectionType = type == "password" || type == "email" ? UITextAutocorrectionTypeNo : UITextAutocorrectionTypeDefault;
    field->keyboardType = type == "email"    ? UIKeyboardTypeEmailAddress
                          : type == "tel"    ? UIKeyboardTypePhonePad
                          : type == "url"    ? UIKeyboardTypeURL
                          : type == "number" ? UIKeyboardTypeNumbersAndPunctuation
                                             : UIKeyboardTypeDefault;
    field->returnKeyType = type == "search" ? UIReturnKeySearch : UIReturnKeyGo;
    // An empty view at the left keeps the text away from the border. It takes no touches, so that
    // a tap there reaches the field.
    const auto margin = make<UIView>(CGRect(0, 0, fieldMargin, 1));
    margin->setUserInteractionEnabled(false);
    field->setLeftView(margin);
    field->setLeftViewMode(UITextFieldViewModeAlways);
    return field;
}

void WebPageView::showState(WebNode& node, UIView& control) {
    if (auto* check = dynamic_cast<WebCheck*>(&control)) check->setSelected(isFieldChosen(node));
    if (auto* field = dynamic_cast<WebField*>(&control)) {
        const std::string value = beginningOf(valueOfField(node), mostInField);
        // A field that already shows the value is left alone, as setting the text again could
        // disturb somebody who is typing.
        if (field->text() != value) field->setText(value);
    }
    if (auto* area = dynamic_cast<WebTextArea*>(&control); area && area->text() != valueOfField(node)) area->setText(valueOfField(node));
    if (node.tag != "select") return;
    std::vector<std::string> chosen;
    for (const WebNode* option : chosenOptionsOf(node)) chosen.push_back(withoutExtraSpace(option->textContent()));
    const std::string text = beginningOf(join(chosen, ", "), mostInTitle);
    // The cast needs the button that makeControl makes for lists. With "Red" and "Blue" chosen the
    // title is "Red, Blue" and a small triangle, while a screen reader gets the words without the
    // triangle.
    static_cast<UIButton&>(control).setTitle(text + " \u25BE", UIControlStateNormal);
    control.setAccessibilityValue(text);
}

// Goes through all controls, not just the one that was tapped, because choosing a radio button
// also clears others.
void WebPageView::fieldsDidChange() {
    for (const auto& [id, control] : controls_)
        if (document_) showState(*document_->node(id), *control);
}

/// But not by quick taps of which the first was for what lay there before.
void WebPageView::pressWhenTapped(WebNode& node, UIControl& control) {
    // Decided anew at every touch down, so an answer left over from a touch that ended outside
    // doesn't count for the next one.
    const auto began = [this] { isTapForFormerPlace_ = UITouchScreen::current().tapSeries() == formerTaps_; };
    const auto tapped = [this, &node] {
        if (!std::exchange(isTapForFormerPlace_, false)) press(node);
    };
    control.addTarget({this, began}, UIControlEventTouchDown);
    control.addTarget({this, tapped}, UIControlEventTouchUpInside);
}

void WebPageView::press(WebNode& node) {
    if (!owner_) return;
    // The owner may let go of this view while it handles the press; this keeps it alive until the
    // method returns.
    const auto self = strong(this);
    const std::string type = lowercaseAscii(node.attributeOr("type"));
    if (node.tag == "a") return owner_->follow(node);
    if (node.tag == "label") {
        const std::string id = node.attributeOr("for");
        // The control named by `for` comes first; only if there is none does the first control
        // inside the label count. The press then goes on as if that control had been tapped.
        WebNode* labelled = id.empty() ? nullptr : document_->first([&](const WebNode& other) { return other.attributeOr("id") == id; });
        WebDocument::visit(node, [&](WebNode& inside) {
            if (!labelled && isWebControl(inside)) labelled = &inside;
            return !labelled;
        });
        if (labelled && isWebControl(*labelled)) press(*labelled);
        return;
    }
    // Also needed for presses that come through a label, which don't touch the disabled control
    // itself.
    if (isSwitchedOff(node) || type == "file") return;
    if (node.tag == "select") return chooseFrom(node);
    if (kindOfControl(node) == WebControl::Check) {
        if (type == "radio")
            chooseRadio(*document_, node);
        else
            node.isChosen = !isFieldChosen(node);
        return fieldsDidChange();
    }
    // What can take the keyboard gets it; anything else that arrives here is pressed as a button.
    const auto control = controlOf(node);
    if (control && control->canBecomeFirstResponder())
        control->becomeFirstResponder();
    else
        owner_->pressButton(node);
}

void WebPageView::chooseFrom(WebNode& select) {
    const auto controller = controllerAround(*this);
    const auto button = controlOf(select);
    if (!controller || !button) return;
    endEditing(true);
    const bool takesSeveral = select.attribute("multiple") != nullptr;
    const auto sheet = make<UIAlertController>(nameOf(select), "", UIAlertControllerStyleActionSheet);
    const auto chosen = chosenOptionsOf(select);
    const std::set<WebNode*> known(chosen.begin(), chosen.end());
    for (WebNode* option : optionsOf(select)) {
        if (isSwitchedOff(*option)) continue;
        const bool isChosen = known.contains(option);
        // The sheet may outlive this view or its document: weakly covers the first, the check of
        // document_ the second. Whether the option was chosen is remembered from when the sheet
        // was made.
        const auto choose = [this, &select, option, takesSeveral, isChosen] {
            if (!document_) return;
            // The others are cleared before the option is set, or it would be cleared with them.
            // In a list that takes several, nothing is cleared and the option just changes:
            // tapping a chosen one gives false, another one true.
            for (WebNode* other : optionsOf(select))
                if (!takesSeveral) other->isChosen = false;
            option->isChosen = !takesSeveral || !isChosen;
            fieldsDidChange();
        };
        const std::string title = beginningOf(withoutExtraSpace(option->textContent()), mostInTitle);
        sheet->addAction({title, UIAlertActionStyleDefault, weakly(this, choose), isChosen});
    }
    sheet->addAction({"Cancel", UIAlertActionStyleCancel, {}});
    // Where the sheet appears as a popover, it needs something to point to.
    const auto& popover = sheet->popoverPresentationController();
    popover->sourceView = button;
    popover->sourceRect = button->bounds();
    controller->presentViewController(sheet, true);
    // Remembered so that close can dismiss it.
    choices_ = sheet;
}

}  // namespace dulm
