#include "platform/ui/table/table_view.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/base/result.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text_field.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;
NSIndexPath rowAt(size_t section, size_t row) { return NSIndexPath::forRow(row, section); }

struct Rows : UITableViewDataSource, UITableViewDelegate {
    size_t numberOfSectionsInTableView(UITableView&) override { return sections.size(); }
    size_t tableViewNumberOfRowsInSection(UITableView&, size_t section) override { return sections.at(section).size(); }
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override {
        auto cell = table.dequeueReusableCellWithIdentifier("row");
        cellsMade += !cell;
        if (!cell) cell = make<UITableViewCell>(UITableViewCellStyleDefault, "row");
        cell->textLabel()->setText(textAt(path));
        return cell;
    }
    std::string tableViewTitleForHeader(UITableView&, size_t) override { return header; }
    std::optional<double> tableViewHeightForRow(UITableView&, const NSIndexPath& path) override {
        return textAt(path) == "tall" ? std::optional(100.0) : std::nullopt;
    }
    std::optional<double> tableViewHeightForHeader(UITableView&, size_t) override { return header.empty() ? 0 : 20; }
    void tableViewDidSelectRow(UITableView&, const NSIndexPath& path) override { calls.push_back("select " + textAt(path)); }
    void tableViewDidDeselectRow(UITableView&, const NSIndexPath& path) override { calls.push_back("deselect " + textAt(path)); }
    bool tableViewCanEditRow(UITableView&, const NSIndexPath& path) override { return textAt(path) != "fixed"; }
    void tableViewCommitEditingStyle(UITableView& table, UITableViewCellEditingStyle, const NSIndexPath& path) override {
        std::erase(sections[path.section()], textAt(path));
        table.deleteRowsAtIndexPaths({path}, UITableViewRowAnimationLeft);
    }
    std::string textAt(const NSIndexPath& path) const { return sections.at(path.section()).at(path.row()); }

    std::vector<Texts> sections;
    std::string header;
    Texts calls;
    int cellsMade = 0;
};

struct Table : testing::Test {
    Table() {
        Typesetter::use(make<FixedTypesetter>());
        window->makeKeyAndVisible();
        window->addSubview(table);
        table->setDataSource(rows);
        table->setDelegate(rows);
    }
    void show(std::vector<Texts> sections) {
        rows->sections = std::move(sections);
        table->reloadData();
        world.run(1ms);
    }
    static Texts numbered(size_t count) {
        Texts texts;
        while (texts.size() < count) texts.push_back("row " + std::to_string(texts.size()));
        return texts;
    }
    Texts shown() {
        Texts texts;
        for (auto& cell : table->visibleCells()) texts.push_back(cell->textLabel()->text());
        return texts;
    }

    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<UITableView> table = make<UITableView>(CGRect(0, 100, 300, 440));
    std::shared_ptr<Rows> rows = std::make_shared<Rows>();
    User user;
};

TEST_F(Table, KnowsWhereEverythingIsRightAfterAReload) {
    rows->header = "Title";
    rows->sections = {{"a", "tall"}, {}, {"b"}};
    table->setTableHeaderView(make<UIView>(CGRect(0, 0, 0, 10)));
    table->reloadData();
    EXPECT_EQ(table->contentSize(), (CGSize{300, 258}));
    EXPECT_EQ(table->rectForRowAtIndexPath(rowAt(0, 1)), CGRect(0, 74, 300, 100));
    EXPECT_EQ(table->rectForSection(2), CGRect(0, 194, 300, 64));
    EXPECT_EQ(table->rectForRowAtIndexPath(rowAt(1, 0)), CGRect());
    EXPECT_EQ(table->indexPathForRowAtPoint({5, 74}), rowAt(0, 1));
    EXPECT_EQ(table->indexPathForRowAtPoint({5, 180}), std::nullopt);
    EXPECT_THROW(table->scrollToRowAtIndexPath(rowAt(1, 0), UITableViewScrollPositionTop, false), NSException);
}

TEST_F(Table, MakesCellsForTheVisibleRowsOnly) {
    show({numbered(10'000)});
    for (int i = 0; i < 3; ++i) user.drag({100, 500}, {100, 150});
    world.run(4s);
    EXPECT_GT(table->contentOffset().y, 1000);
    EXPECT_LE(rows->cellsMade, 11);
    EXPECT_EQ(rows->calls, Texts());
    show({numbered(3)});
    EXPECT_EQ(table->contentOffset().y, 0);
    EXPECT_EQ(shown(), numbered(3));
}

TEST_F(Table, ScrollsARowClearOfInsetsAndOfThePinnedHeader) {
    rows->header = "Title";
    show({numbered(100)});
    table->setContentInset({30, 0, 100, 0});
    const double top = 20 + 50 * 44;
    for (auto [position, offset] : {std::pair(UITableViewScrollPositionNone, top + 44 - 340),
                                    {UITableViewScrollPositionTop, top - 50},
                                    {UITableViewScrollPositionNone, top - 50},
                                    {UITableViewScrollPositionMiddle, top + 22 - 185}}) {
        table->scrollToRowAtIndexPath(rowAt(0, 50), position, false);
        EXPECT_EQ(table->contentOffset().y, offset);
        EXPECT_EQ(table->headerViewForSection(0)->frame().y, offset + 30);
    }
}

TEST_F(Table, TellsOfTheUsersSelectionOnlyAndKeepsItThroughReuse) {
    show({numbered(100)});
    table->selectRowAtIndexPath(rowAt(0, 1), false);
    EXPECT_TRUE(user.tap("row 70"));
    EXPECT_EQ(rows->calls, (Texts{"deselect row 1", "select row 70"}));
    table->setContentOffset({});
    for (auto& cell : table->visibleCells()) EXPECT_FALSE(cell->isSelected());
    table->scrollToRowAtIndexPath(rowAt(0, 70), UITableViewScrollPositionTop, false);
    EXPECT_TRUE(table->cellForRowAtIndexPath(rowAt(0, 70))->isSelected());
}

TEST_F(Table, ARowLightsUpOnlyUnderAFingerThatRests) {
    show({numbered(100)});
    const auto cell = table->cellForRowAtIndexPath(rowAt(0, 2));
    const auto touch = UITouchScreen::current().down(User::middleOf(*cell));
    world.run(100ms);
    EXPECT_FALSE(cell->isHighlighted());
    world.run(100ms);
    EXPECT_TRUE(cell->isHighlighted());
    UITouchScreen::current().move(touch, {150, 150});
    EXPECT_FALSE(cell->isHighlighted());
    UITouchScreen::current().up(touch);
    ASSERT_TRUE(table->isDecelerating());
    user.tap(CGPoint{150, 300});  // only stops it
    EXPECT_EQ(rows->calls, Texts());
}

TEST_F(Table, AFlickToTheSideIsNoTapHoweverQuick) {
    show({numbered(100)});
    const CGPoint from = User::middleOf(*table->cellForRowAtIndexPath(rowAt(0, 2)));
    for (const Duration time : {50ms, 100ms, 140ms, 300ms}) {
        user.drag(from, {from.x + 80, from.y}, time);
        user.drag(from, {from.x - 80, from.y}, time, 1s);
    }
    EXPECT_EQ(rows->calls, Texts());
}

TEST_F(Table, StaysTrueToItsDataThroughBlocksOfChanges) {
    for (int seed = 0; seed < seeds(30); ++seed) {
        std::mt19937 random(static_cast<unsigned>(seed));
        show({numbered(8)});
        table->selectRowAtIndexPath(rowAt(0, 3), false);
        Texts& texts = rows->sections[0];
        for (int block = 0; block < 6; ++block) {
            const Texts old = std::exchange(texts, {});
            table->beginUpdates();
            for (size_t row = 1; row < old.size(); ++row) {
                if (random() % 4 == 0) {
                    table->insertRowsAtIndexPaths({rowAt(0, texts.size())}, UITableViewRowAnimationFade);
                    texts.push_back("new " + std::to_string(random()));
                }
                if (random() % 4 == 0 && old[row] != "row 3")
                    table->deleteRowsAtIndexPaths({rowAt(0, row)}, UITableViewRowAnimationFade);
                else
                    texts.push_back(old[row]);
            }
            table->moveRowAtIndexPath(rowAt(0, 0), rowAt(0, texts.size()));
            texts.push_back(old[0]);
            table->endUpdates();
            world.run(random() % 2 ? 100ms : 400ms);
            ASSERT_EQ(shown(), Texts(texts.begin(), texts.begin() + std::min<ptrdiff_t>(10, std::ssize(texts)))) << seed;
            ASSERT_EQ(rows->textAt(table->indexPathForSelectedRow().value()), "row 3");
        }
        world.run(1s);
        ASSERT_EQ(table->subviews().size(), shown().size());
        for (auto& cell : table->visibleCells()) {
            ASSERT_EQ(cell->frame(), table->rectForRowAtIndexPath(*table->indexPathForCell(cell.get())));
            ASSERT_EQ(cell->alpha(), 1);
        }
    }
}

TEST_F(Table, MovesRowsAfterAChangedSectionAndRefusesWrongCounts) {
    show({{"a"}, {"b", "c"}});
    const auto cell = table->cellForRowAtIndexPath(rowAt(1, 1));
    rows->sections.erase(rows->sections.begin());
    table->deleteSections({0}, UITableViewRowAnimationFade);
    EXPECT_EQ(table->indexPathForCell(cell.get()), rowAt(0, 1));
    world.run(150ms);
    EXPECT_NEAR(cell->layer()->presentationLayer()->frame().y, 66, 2);
    rows->sections[0] = {"b", "c", "d", "e"};
    EXPECT_THROW(table->insertRowsAtIndexPaths({rowAt(0, 2)}, UITableViewRowAnimationNone), NSException);
    EXPECT_EQ(shown(), rows->sections[0]);
}

TEST_F(Table, DeletesByItsControlsOrAfterASwipe) {
    show({{"fixed", "a", "b", "c"}});
    table->setEditing(true);
    EXPECT_FALSE(user.find("Delete fixed"));
    EXPECT_TRUE(user.tap("c"));
    EXPECT_TRUE(user.tap("Delete a"));
    world.run(1s);
    EXPECT_TRUE(user.tap("Delete"));
    world.run(1s);
    table->setEditing(false);
    user.drag({250, 120}, {150, 120});
    EXPECT_FALSE(user.find("Delete"));
    user.drag({250, 165}, {150, 165});
    world.run(1s);
    EXPECT_TRUE(user.tap("Delete"));
    EXPECT_EQ(shown(), (Texts{"fixed", "c"}));
    EXPECT_EQ(rows->calls, Texts());
}

TEST_F(Table, TheUserFailsToTapWhatCannotBeReached) {
    show({numbered(30)});
    EXPECT_FALSE(user.tap("row 30"));
    EXPECT_EQ(table->contentOffset().y, 0);
    const auto cover = make<UIView>(window->bounds());
    window->addSubview(cover);
    EXPECT_FALSE(user.tap("row 1"));
    cover->removeFromSuperview();
    table->setFrame({400, 100, 300, 440});
    EXPECT_FALSE(user.tap("row 1"));
    EXPECT_EQ(rows->calls, Texts());
}

TEST_F(Table, ComesBackInWhenRoomShrinksAlsoAfterAGlide) {
    show({numbered(100)});
    table->setContentInset({0, 0, 200, 0});
    table->scrollToRowAtIndexPath(rowAt(0, 99), UITableViewScrollPositionBottom, false);
    table->setContentInset({});
    EXPECT_EQ(table->contentOffset().y, 4400 - 440);
    table->setContentOffset({0, 3000}, true);
    show({numbered(20)});
    world.run(1s);
    EXPECT_EQ(table->contentOffset().y, 440);
}

TEST_F(Table, TheUserFailsToTapWhatWouldNotHearOfIt) {
    show({numbered(3)});
    {
        const auto transition = UITouchScreen::current().ignoreNewTouches();
        EXPECT_FALSE(user.tap("row 1"));
    }
    UIView::animateWithDuration(1, [&] { table->setAlpha(0.9); });
    EXPECT_FALSE(user.tap("row 1"));
    world.run(2s);
    table->setUserInteractionEnabled(false);
    EXPECT_FALSE(user.tap("row 1"));
    table->setUserInteractionEnabled(true);

    const auto button = make<UIControl>(CGRect(0, 40, 100, 40));
    const auto title = make<UILabel>(button->bounds());
    title->setText("title");
    button->addSubview(title);
    window->addSubview(button);
    EXPECT_TRUE(user.tap("title"));
    title->setFrame({50, 20, 0, 0});
    EXPECT_FALSE(user.tap("title"));
    EXPECT_EQ(rows->calls, Texts());
}

TEST_F(Table, TheUserReachesARowThatGlidesOrLiesUnderABar) {
    show({numbered(100)});
    window->addSubview(make<UIView>(CGRect(0, 100, 300, 60)));
    table->setContentOffset({0, 10 * 44});
    EXPECT_TRUE(user.tap("row 10"));
    user.drag({100, 500}, {100, 300});
    ASSERT_TRUE(table->isDecelerating());
    const std::string gliding = shown().at(5);
    EXPECT_TRUE(user.tap(gliding));
    EXPECT_EQ(rows->calls, (Texts{"select row 10", "deselect row 10", "select " + gliding}));
}

TEST_F(Table, AFingerWhoseViewHasLeftDoesNotSpoilTheNextTap) {
    show({numbered(100)});
    table->delaysContentTouches = false;
    const auto finger = UITouchScreen::current().down(CGPoint{100, 110});
    table->cellForRowAtIndexPath(rowAt(0, 0))->contentView()->removeFromSuperview();
    UITouchScreen::current().up(finger);
    EXPECT_TRUE(user.tap("row 3"));
    EXPECT_EQ(rows->calls, Texts{"select row 3"});
}

TEST_F(Table, APictureTakenWithoutItsDelegateShowsTheRowsWhereTheyAre) {
    show({{"tall", "tall", "tall", "tall", "tall", "tall", "tall"}});
    table->setContentOffset({0, 150});
    table->cellForRowAtIndexPath(rowAt(0, 3))->setBackgroundColor(UIColor::blackColor());
    const CGRect row = table->rectForRowAtIndexPath(rowAt(0, 3));
    CGContext context(row.size(), 1);
    context.translate(0, -row.y);
    table->setDelegate({});
    table->layer()->renderInContext(context);
    table->setDelegate(rows);
    EXPECT_EQ(table->contentOffset().y, 150);
    for (int y : {2, 97}) EXPECT_EQ(context.image()->bitmap()->at(290, y), 0xff000000) << y;
}

TEST_F(Table, APinnedHeaderFollowsTheInset) {
    rows->header = "Title";
    show({numbered(100)});
    table->setContentOffset({0, 500});
    const auto header = table->headerViewForSection(0);
    world.run(1ms);
    table->setContentInset({30, 0, 0, 0});
    world.run(1ms);
    EXPECT_EQ(header->frame().y, 530);
}

TEST_F(Table, ACellMayReplaceItsViewsWhileItIsMadeAndKnowsItsTableWhenSelected) {
    struct Cell : UITableViewCell {
        Cell() { setSelectedBackgroundView(make<UIView>()); }
        void setSelected(bool selected, bool animated) override { UITableViewCell::setSelected(selected && superview(), animated); }
    };
    table->registerClass<Cell>("row");
    show({numbered(100)});
    table->selectRowAtIndexPath(rowAt(0, 50), false, UITableViewScrollPositionTop);
    EXPECT_TRUE(table->cellForRowAtIndexPath(rowAt(0, 50))->isSelected());
}

TEST_F(Table, RowsKeepTheirCellsThroughAReload) {
    show({numbered(5)});
    const auto cells = table->visibleCells();
    show({numbered(5)});
    EXPECT_EQ(table->visibleCells(), cells);
}

TEST_F(Table, TheUserGoesFromFieldToFieldThoughLeavingOneReloads) {
    show({numbered(5)});
    std::vector<std::shared_ptr<UITextField>> fields;
    for (auto& cell : table->visibleCells()) {
        fields.push_back(make<UITextField>(CGRect(200, 0, 100, 44)));
        fields.back()->addTarget({table.get(), [&] { table->reloadData(); }}, UIControlEventEditingDidEnd);
        cell->contentView()->addSubview(fields.back());
    }
    user.tap(*fields[0]);
    user.tap(*fields[1]);
    EXPECT_TRUE(fields[1]->isEditing());
    EXPECT_TRUE(fields[1]->isDescendantOfView(table->cellForRowAtIndexPath(rowAt(0, 1)).get()));
}

/// Does something else whenever the table asks or tells anything.
struct MeddlingRows : Rows {
    size_t tableViewNumberOfRowsInSection(UITableView& table, size_t section) override {
        table.indexPathsForVisibleRows();
        return Rows::tableViewNumberOfRowsInSection(table, section);
    }
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override {
        return meddled(Rows::tableViewCellForRow(table, path));
    }
    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath& path) override {
        return meddled(Rows::tableViewHeightForRow(table, path));
    }
    bool tableViewShouldHighlightRow(UITableView&, const NSIndexPath& path) override { return meddled(!textAt(path).empty()); }
    std::optional<NSIndexPath> tableViewWillSelectRow(UITableView&, const NSIndexPath& path) override {
        return meddled(textAt(path).empty() ? std::nullopt : std::optional(path));
    }
    void tableViewWillDisplayCell(UITableView&, UITableViewCell&, const NSIndexPath& path) override { meddled(textAt(path)); }
    void tableViewDidEndDisplayingCell(UITableView&, UITableViewCell&, const NSIndexPath&) override { meddle(); }
    void tableViewDidSelectRow(UITableView&, const NSIndexPath& path) override { meddled(textAt(path)); }
    void tableViewDidDeselectRow(UITableView&, const NSIndexPath&) override { meddle(); }
    void scrollViewDidScroll(UIScrollView&) override { meddle(); }
    template <class T>
    T meddled(T answer) {
        meddle();
        return answer;
    }
    std::function<void()> meddle;
};

TEST_F(Table, StaysTrueToItsDataWhateverThoseWhoAreAskedOrToldDo) {
    table->removeFromSuperview();
    for (int seed = 0; seed < seeds(200); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(static_cast<unsigned>(seed));
        const auto meddler = std::make_shared<MeddlingRows>();
        meddler->sections = {numbered(20)};
        Texts& texts = meddler->sections[0];
        const auto change = [&] {
            if (!table) return;
            const auto changed = table;
            const size_t deed = random() % 16, row = texts.empty() ? 0 : random() % texts.size();
            const auto animation = random() % 2 ? UITableViewRowAnimationNone : UITableViewRowAnimationFade;
            if (deed == 0) {
                std::exchange(table, nullptr)->removeFromSuperview();
            } else if (deed < 5 || texts.empty()) {
                texts = numbered(random() % 25);
                changed->reloadData();
            } else if (deed < 9) {
                texts.erase(texts.begin() + ptrdiff_t(row));
                changed->deleteRowsAtIndexPaths({rowAt(0, row)}, animation);
            } else if (deed < 13) {
                texts.insert(texts.begin() + ptrdiff_t(row), "tall");
                changed->insertRowsAtIndexPaths({rowAt(0, row)}, animation);
            } else {
                changed->scrollToRowAtIndexPath(rowAt(0, row), UITableViewScrollPositionTop, false);
            }
        };
        int left = 0;
        meddler->meddle = [&] {
            if (left == 0 || random() % 6) return;
            --left;
            change();
        };
        table = make<UITableView>(CGRect(0, 100, 300, 440));
        table->setDataSource(meddler);
        table->setDelegate(meddler);
        window->addSubview(table);
        for (int step = 0; step < 6 && table; ++step) {
            left = 2;
            if (step % 2)
                user.tap(CGPoint{100, 100 + double(random() % 440)});
            else
                change();
            world.run(1s);
            left = 0;
            if (!table) break;
            double height = 0;
            Texts expected;
            for (auto& text : texts) {
                const double top = std::exchange(height, height + (text == "tall" ? 100 : 44));
                if (height > table->bounds().y && top < table->bounds().maxY()) expected.push_back(text);
            }
            ASSERT_EQ(table->contentSize().height, height);
            ASSERT_EQ(shown(), expected);
            ASSERT_EQ(table->subviews().size(), expected.size());
        }
        if (table) table->removeFromSuperview();
    }
}

}  // namespace
}  // namespace dulm
