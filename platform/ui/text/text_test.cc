/*
 * Drives text fields, text views, search bars and pasteboards through a simulated user, and checks
 * texts, carets, menus, keyboard frames and what delegates hear. A fixed typesetter makes letters
 * equally wide, so that tapped points and expected sizes can be worked out by hand. Tests on the
 * fixture put a view into a visible window, act as the user, and then read the view or the
 * listener's record. The pasteboard test builds its own simulation, because it has to end one
 * process and start another.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/testing/folder.h"
#include "platform/system/notification_center.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text/pasteboard.h"
#include "platform/ui/text/search_bar.h"
#include "platform/ui/text/text_view.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;

// Writes down what it is told as it comes, so that one comparison checks both the calls and their
// order. It never lets a field end editing of its own accord, and a tapped link is recorded but
// not opened.
struct TypingListener : UITextFieldDelegate, UITextViewDelegate, UISearchBarDelegate {
    bool textFieldShouldEndEditing(UITextField&) override { return false; }
    void textViewDidChange(UITextView& view) override { heard.push_back(view.text()); }
    bool textViewShouldInteractWithURL(UITextView&, const std::string& url, NSRange) override {
        heard.push_back(url);
        return false;
    }
    void searchBarTextDidChange(UISearchBar&, const std::string& text) override { heard.push_back(text); }
    void searchBarSearchButtonClicked(UISearchBar&) override { heard.push_back("search"); }
    Texts heard;
};

struct TextInput : testing::Test {
    TextInput() {
        Typesetter::use(make<FixedTypesetter>());
        window->makeKeyAndVisible();
    }
    template <class T>
    std::shared_ptr<T> add(const std::string& text, double height = 40) {  // 6 points a letter, 12 a line
        const auto view = make<T>(CGRect(0, 100, 100, height));
        view->setFont(UIFont::systemFontOfSize(10));
        view->setText(text);
        window->addSubview(view);
        world.run(1ms);
        return view;
    }
    Texts menuAfterPress(CGPoint point) {
        user.press(point, 1s);
        Texts offered;
        for (const char* title : {"Cut", "Copy", "Paste", "Select All"})
            if (user.find(title)) offered.push_back(title);
        return offered;
    }

    // Declared first, so that it is built before the window and the user and outlives them.
    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<TypingListener> listener = std::make_shared<TypingListener>();
    User user;
};

TEST_F(TextInput, TypingGoesWhereTheCaretIsAndTakesWholeCharacters) {
    const auto field = add<UITextField>("ab");
    int changes = 0;
    NSNotificationCenter::defaultCenter().addObserver(window.get(), UITextFieldTextDidChangeNotification, field, [&](auto&) { ++changes; });
    user.tap(*field);
    // 7 points across are nearer to 6, after the first letter, than to 12.
    user.tap(CGPoint{7, 120});
    user.type("x");
    EXPECT_EQ(field->text(), "axb");
    // The accent takes two bytes, so byte 4 lies between it and the b. One backspace then removes
    // three bytes, the e together with its accent.
    field->setText("ae\u0301b");
    EXPECT_EQ(changes, 1);
    field->setSelectedRange({4, 0});
    user.type("\b");
    EXPECT_EQ(field->text(), "ab");
    // The second backspace finds nothing before the caret and counts as no change, which leaves
    // three: the x, the accented letter and the a.
    user.type("\b\b");
    EXPECT_EQ(field->text(), "b");
    EXPECT_EQ(changes, 3);
}

TEST_F(TextInput, KeysMoveTheCaretAndDeleteAfterIt) {
    using enum UIEditKey;
    // The bar typed last marks where the keys left the caret, which starts after the last letter.
    // Up and Down don't remember a wider column: in the case with two Downs the caret leaves
    // column 3, stops at 2, the end of "ab", and is still at 2 a line below.
    const struct {
        const char* text;
        std::vector<UIEditKey> keys;
        const char* typed;
    } cases[] = {
        {"abc", {Left}, "ab|c"},
        {"abc", {Left, Left, Right}, "ab|c"},
        {"abc", {Right}, "abc|"},
        {"ae\u0301b", {Left, Left}, "a|e\u0301b"},
        {"abc", {Home, Left}, "|abc"},
        {"abc", {Home, End}, "abc|"},
        {"abc", {Home, Delete}, "|bc"},
        {"abc", {Delete}, "abc|"},
        {"abcd\nab\nabcd", {Left, Up}, "abcd\nab|\nabcd"},
        {"abcd\nab\nabcd", {Up, Home, Up}, "|abcd\nab\nabcd"},
        {"abcd\nab\nabcd", {Up, Up, End, Left, Down, Down}, "abcd\nab\nab|cd"},
        {"\u05D0\u05D1", {Right}, "\u05D0|\u05D1"},  // which runs to the left
    };
    for (const auto& one : cases) {
        const auto view = add<UITextView>(one.text);
        view->becomeFirstResponder();
        for (const UIEditKey key : one.keys) UIKeyboard::current().press(key);
        user.type("|");
        EXPECT_EQ(view->text(), one.typed);
    }
    const auto field = add<UITextField>("abc");
    field->becomeFirstResponder();
    field->selectAll(nullptr);
    // Left only drops the selection. Were it still there, x would replace all three letters and
    // the length would be 1, not 4.
    UIKeyboard::current().press(Left);
    user.type("x");
    field->selectAll(nullptr);
    EXPECT_EQ(field->selectedRange(), (NSRange{0, 4}));
    UIKeyboard::current().press(Delete);
    EXPECT_EQ(field->text(), "");
    field->resignFirstResponder();
    EXPECT_FALSE(UIKeyboard::current().press(Left));
}

TEST_F(TextInput, ALongLineSlidesSoThatTheCaretShowsBetweenTheSideViews) {
    const auto field = add<UITextField>("");
    field->setLeftView(make<UIView>(CGRect(0, 0, 20, 20)));
    field->setLeftViewMode(UITextFieldViewModeAlways);
    field->setClearButtonMode(UITextFieldViewModeWhileEditing);
    user.tap(*field);
    user.type(std::string(40, 'a'));
    world.run(1ms);
    // Of the 100 points the left view takes 20 and the clear button 28, so the text shows from 20
    // to 72.
    EXPECT_NEAR(field->caretRect().maxX(), 72, 1);  // it slides by whole points
    field->setSelectedRange({0, 0});
    world.run(1ms);
    EXPECT_EQ(field->caretRect().x, 20);
    EXPECT_TRUE(user.tap("Clear text"));
    EXPECT_EQ(field->text(), "");
    EXPECT_FALSE(user.find("Clear text"));
}

TEST_F(TextInput, ALongLineStaysUnderTheFingerThatBeginsToEditIt) {
    const auto field = add<UITextField>(std::string(60, 'a'));
    const auto makeRoomForKeyboard = [&] { field->layoutIfNeeded(); };
    // A layout as editing begins slides the text to its caret. Were the caret still at the end,
    // 360 points of text would move by about 260, and the finger would be at letter 50 instead of
    // 7.
    field->addTarget({field.get(), makeRoomForKeyboard}, UIControlEventEditingDidBegin);
    user.tap(CGPoint{40, 120});
    world.run(1ms);
    EXPECT_EQ(field->selectedRange(), (NSRange{7, 0}));
    EXPECT_EQ(field->caretRect().x, 42);
}

TEST_F(TextInput, ADelegateCanKeepTheKeyboardButNotAgainstForce) {
    const auto field = add<UITextField>("");
    field->delegate = listener;
    user.tap(*field);
    EXPECT_FALSE(window->endEditing(false));
    EXPECT_TRUE(UIKeyboard::current().isVisible());
    EXPECT_TRUE(window->endEditing(true));
    EXPECT_FALSE(UIKeyboard::current().isVisible());
}

TEST_F(TextInput, TheMenuCutsAndPastesButGivesNoSecretAway) {
    const auto field = add<UITextField>("one two");
    // The press at 30 falls into "two", which runs from 24 to 42, and selects it. Paste is missing
    // while there is nothing to paste.
    EXPECT_EQ(menuAfterPress({30, 120}), (Texts{"Cut", "Copy", "Select All"}));
    EXPECT_TRUE(user.tap("Cut"));
    EXPECT_EQ(field->text(), "one ");
    EXPECT_EQ(UIPasteboard::generalPasteboard()->string(), "two");
    UIPasteboard::generalPasteboard()->setString("a\nb");
    field->setSecureTextEntry(true);
    EXPECT_EQ(menuAfterPress({5, 120}), (Texts{"Paste", "Select All"}));
    // Even with everything selected, a secure field offers no Copy. Paste then replaces the
    // selection and turns the line break into a space.
    EXPECT_TRUE(user.tap("Select All"));
    EXPECT_FALSE(user.find("Copy"));
    EXPECT_TRUE(user.tap("Paste"));
    EXPECT_EQ(field->text(), "a b");
    menuAfterPress({5, 120});
    user.tap(CGPoint{300, 300});
    EXPECT_FALSE(UIMenuController::sharedMenuController().isMenuVisible());
}

TEST_F(TextInput, ATextViewWrapsAndFollowsTheCaret) {
    const auto view = add<UITextView>("aaaaaaaa bbbbbbbb");
    view->setDelegate(listener);
    // The 90 points between the insets hold 15 letters, so these 17 break at the space: 8 + 2 * 12
    // + 8.
    EXPECT_EQ(view->contentSize().height, 40);
    // Less the insets this is 13 across and 18 down, after two letters of the second line.
    user.tap(CGPoint{18, 126});
    user.type("\n");
    EXPECT_EQ(listener->heard, Texts{"aaaaaaaa bb\nbbbbbb"});
    user.type("\n\n\nx");
    world.run(1ms);
    // Four line breaks make five lines, as the words before the first one now fit side by side.
    EXPECT_EQ(view->contentSize().height, 8 + 5 * 12 + 8);
    EXPECT_NEAR(view->caretRect().maxY(), view->bounds().maxY(), 0.01);
    EXPECT_EQ(view->caretRect().x, 11);
}

TEST_F(TextInput, ATextThatIsOnlyReadHasLinksAndNoKeyboard) {
    const auto view = add<UITextView>("aaaaaaaaaaaaa www.a.test.", 60);
    view->setDelegate(listener);
    view->setEditable(false);
    view->setDataDetectorTypes(UIDataDetectorTypeLink);
    // The first tap lies above the text and finds no link; the second hits the line that the
    // address has wrapped to. The link leaves out the full stop and gets a scheme in front.
    user.tap(CGPoint{20, 105});
    user.tap(CGPoint{20, 126});
    EXPECT_EQ(listener->heard, Texts{"http://www.a.test"});
    EXPECT_EQ(menuAfterPress({20, 112}), (Texts{"Copy", "Select All"}));
    EXPECT_FALSE(user.type("x"));
    EXPECT_FALSE(UIKeyboard::current().isVisible());
}

TEST_F(TextInput, AnAccessoryRidesOnTheKeyboardAndCountsInItsFrames) {
    std::vector<double> tops;
    // Each notification adds two tops, where the keyboard comes from and where it goes, so the
    // list reads in pairs, each starting where the last one ended.
    NSNotificationCenter::defaultCenter().addObserver(window.get(), UIKeyboardWillChangeFrameNotification, nullptr, [&](auto& told) {
        for (const char* key : {UIKeyboardFrameBeginUserInfoKey, UIKeyboardFrameEndUserInfoKey})
            tops.push_back(fromValue<CGRect>(told.userInfo.at(key)).y);
    });
    const auto view = add<UITextView>("");
    const auto bar = make<UIView>(CGRect(0, 0, 10, 40));
    user.tap(*view);
    view->setInputAccessoryView(bar);
    EXPECT_EQ(bar->frame(), CGRect(0, 411, 375, 40));
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_EQ(bar->frame(), CGRect(0, 173, 667, 40));
    user.rotate(UIInterfaceOrientationPortrait);
    EXPECT_EQ(bar->frame(), CGRect(0, 411, 375, 40));
    view->resignFirstResponder();
    EXPECT_FALSE(bar->superview());
    EXPECT_EQ(tops, (std::vector<double>{667, 451, 451, 411, 411, 173, 173, 411, 411, 667}));
}

TEST_F(TextInput, ASearchBarTellsOfTheUserOnly) {
    const auto bar = make<UISearchBar>(CGRect(0, 100, 300, 44));
    window->addSubview(bar);
    bar->delegate = listener;
    bar->setText("a");
    EXPECT_TRUE(bar->becomeFirstResponder());
    // The line break is told as a search and stays out of the text.
    user.type("b\n");
    EXPECT_TRUE(user.tap("Clear text"));
    EXPECT_EQ(listener->heard, (Texts{"ab", "search", ""}));
}

TEST(Pasteboards, OnlyPersistentOnesOutlastTheProcess) {
    const TemporaryFolder home;
    Witness witness;
    Simulation engine(1);
    std::optional<Process> process;
    const auto launch = [&] {
        // Destroys the running process before it makes the next one; the folder on disk stays the
        // same.
        process.emplace(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
    };
    launch();
    for (const char* name : {"../kept", "passing", "removed"}) {
        const auto pasteboard = UIPasteboard::pasteboardWithName(name, true);
        // A std::string on one side compares the letters; two char pointers would compare
        // addresses.
        pasteboard->setPersistent(name != std::string("passing"));
        pasteboard->setData(Data("bytes"), "type");
    }
    UIPasteboard::removePasteboardWithName("removed");
    launch();
    EXPECT_FALSE(UIPasteboard::pasteboardWithName("passing", false));
    EXPECT_FALSE(UIPasteboard::pasteboardWithName("removed", false));
    const auto kept = UIPasteboard::pasteboardWithName("../kept", false);
    ASSERT_TRUE(kept);
    EXPECT_EQ(kept->dataForPasteboardType("type"), Data("bytes"));
    EXPECT_EQ(kept->changeCount(), 1);
    EXPECT_FALSE(kept->string());
}

}  // namespace
}  // namespace dulm
