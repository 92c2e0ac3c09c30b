#include "platform/web/engine/layout.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(PageLayout, KeepsLinesAndCellsApartWhereOnlyTheTextShows) {
    SimulatedWorld world;
    WebResources none;
    WebDocument page(
        "<title>No</title><h1>Sizes</h1>\n  <p>All <b>are</b>\n in cm<br>today<script>no()</script><table><tr><td>A<td>4 <tr><td>B<td>5"
        "</table><ul><li>One<li>Two</ul><pre>a  b\n  c</pre>");
    const auto places = WebLayout::makePlain(page, NSURL::fromString("https://a.test/"), {320, 480}, none)->placesIn({0, 0, 320, 480});
    ASSERT_EQ(places.size(), 1u);
    EXPECT_EQ(places[0].text, "Sizes\nAll are in cm\ntoday\nA    4     \nB    5    \nOne\nTwo\na  b\n  c\n");
}

/// The engine knows neither flexible rows nor grids, bars that stand still, rules in rules, nor much of what a sheet may ask of the screen.
TEST(PageLayout, CanBeReadWhenAPageIsMadeForNewerBrowsers) {
    SimulatedWorld world;
    WebResources none;
    struct Case {
        const char* html;  // with an element "a" and an element "b"
        std::function<bool(const CGRect& a, const CGRect& b)> isRight;
    };
    const auto isBelow = [](const CGRect& a, const CGRect& b) { return !a.isEmpty() && !b.isEmpty() && b.y >= a.maxY(); };
    const auto isAlone = [](const CGRect& a, const CGRect& b) { return a.isEmpty() && !b.isEmpty(); };
    const auto isOneLineBelow = [](const CGRect& a, const CGRect& b) { return b.y == a.maxY() + 16; };
    const auto fits = [](const CGRect& a, const CGRect& b) { return a.maxX() <= 320 && b.maxX() <= 320 && b.width > 200; };
    const Case cases[] = {
        {"<p id=a style='display:flex'>One<p id=b style='display:grid'>Two", isBelow},
        {"<nav style='display:flex'><a id=a>Home</a><a id=b>About</a></nav>", [](auto& a, auto& b) { return b.x > a.maxX() + 3; }},
        {"<div style='display:flex'><i id=a>Mail</i><input id=b style='width:1%'></div>", [](auto&, auto& b) { return b.width > 100; }},
        {"<div style='display:flex'><i id=a>@</i><div style='width:1%'><input id=b style='width:100%'></div></div>",
         [](auto&, auto& b) { return b.width > 100; }},
        {"<style>#a, #b { display: table-cell } #a { width: 1% } #b { float: left; width: 100% }</style>"
         "<div style='display:table'><i id=a>@</i><input id=b></div>",
         [](auto& a, auto& b) { return b.width > 200 && b.x >= a.maxX(); }},
        {"<table><tr><td><h1>Our large forum</h1><td><table><tr><td id=a>Name<td><input id=b><td>Remember</table></table>",
         [](auto&, auto& b) { return b.width > 50; }},
        {"<button id=a>Subscribe</button><div style='display:table'><input style='display:table-cell;width:100%'>"
         "<i style='display:table-cell;width:1%'><button id=b>Subscribe</button></i></div>",
         [](auto& a, auto& b) { return b.width == a.width; }},
        {"<table width=100%><tr><td id=a><input size=1><td id=b><input size=1></table>",
         [](auto& a, auto& b) { return std::abs(a.width - b.width) < 2; }},
        {"<table><tr><td id=a>Project<td><input size=2><td><input size=2><td><input size=2><td><input size=2><td><input size=2>"
         "<td><input size=2><td><input id=b size=2></table>",
         [](auto&, auto& b) { return b.maxX() <= 320 && b.width > 25; }},
        {"<div id=a style='display:flex'><form id=b style='width:100%;margin:0 20px'>In</form></div>",
         [](auto& a, auto& b) { return b.maxX() == a.maxX() - 20; }},
        {"<div id=a>In<input id=b style='width:100%;padding:30px'></div>", [](auto& a, auto& b) { return b.maxX() <= a.maxX(); }},
        {"<form><input id=a><button id=b style='display:flex;width:100%'>Sign in</button></form>", isBelow},
        {"<form><input id=a><input id=b style='width:100%'></form>", [](auto& a, auto& b) { return b.height == a.height; }},
        {"<table><tfoot><tr><td>7<thead><tr><th id=a>Sum<tbody><tr><td id=b>3</table>", isBelow},
        {"<div id=a style='max-width:80ex'><p id=b style='max-width:65ch'>Some words that take more than one line on a phone", fits},
        {"<div id=a style='position:fixed;top:0;height:20px'><p>Our<p>shop</div><h1 id=b>Prices", isBelow},
        {"<div id=a style='position:fixed;left:-300px;width:300px'>Menu</div><h1 id=b>Prices", isAlone},
        {"<div id=a style='position:fixed;width:250px;margin-left:-250px'>Menu</div><h1 id=b>Prices", isAlone},
        {"<div id=a style='position:absolute;left:30%;overflow:auto'>Text</div><div id=b style='position:fixed;width:30%'>List", isBelow},
        {"<h1 id=a>Shop</h1><div id=b style='position:fixed;left:50%;width:300px;margin:-90px 0 0 -150px'>Sign in", isBelow},
        {"<div id=a style='height:20px'><p>Two<p>lines</div><p id=b>More", isBelow},
        {"<p id=a>A<div style='height:90px'><div id=b style='height:100%'>B", [](auto&, auto& b) { return b.height == 90; }},
        {"<div id=a style='width:960px'><p id=b style='margin-left:200px'>Some words that take more than one line on a phone", fits},
        {"<div id=a style='width:1100px'><p id=b>Some words that take more than one line on a phone", fits},
        {"<div id=a style='min-width:980px'><p id=b>Some words that take more than one line on a phone", fits},
        {"<div id=a style='float:left;width:100%'>Menu</div><div id=b style='overflow:hidden'>Article", isBelow},
        {"<h2 id=a style='float:left;width:60%'>Title</h2><div id=b style='overflow:auto;width:100%'>Article", isBelow},
        {"<b id=a style='float:left;width:60%'>Photo</b><div id=b style='overflow:hidden'>Caption",
         [](auto& a, auto& b) { return b.y < a.maxY() && b.x >= a.maxX(); }},
        {"<b id=a style='float:left'>Photo</b><div id=b style='overflow:hidden;width:calc(100% - 60px)'>Comment",
         [](auto& a, auto& b) { return b.y < a.maxY() && b.x >= a.maxX(); }},
        {"<div>Text<pre id=a style='overflow:auto;width:100%'>Code</pre><p>More text</div><b id=b style='float:right'>Next</b>", isBelow},
        {"<table><tr><td id=a>A long word: incomprehensibilities<td><input type=checkbox id=b><td>Incomprehensibilities</table>",
         [](auto&, auto& b) { return b.width > 20; }},
        {"<p id=a>A</p><div><i></i><section><div><p id=b>B", isOneLineBelow},
        {"<div id=a>A</div><div><section><div id=b style='padding:1px;margin-top:1rem'>B", isOneLineBelow},
        {"<ul><li><p id=a>A<li><p id=b>B</ul>", isOneLineBelow},
        {"<style>@media (prefers-color-scheme: dark) { #a { display: none } }</style><p id=a>One<p id=b>Two", isBelow},
        {"<style>@media (width >= 50rem), (min-width: 50rem) { #a { display: none } }</style><p id=a>One<p id=b>Two", isBelow},
        {"<style>@media (max-width: 50rem) { #a { display: none } }</style><p id=a>One<p id=b>Two", isAlone},
        {"<style media=print>#a { display: none }</style><p id=a>One<p id=b>Two", isBelow},
        {"<style>body { pre { display: none } } #c { content: '}{' }</style><p id=a>One<p id=b>Two", isBelow},
        {"<style>@import 'https://b.test/?a;b'; #a { display: none }</style><p id=a>One<p id=b>Two", isAlone},
        {"<style>.md\\:w-1\\/2 { display: none }</style><p id=a class='x md:w-1/2'>One<p id=b>Two", isAlone},
        {"<style>p:not(.x, .y, .z) { display: none }</style><p id=a>One<p id=b class=y>Two", isAlone},
        {"<style>[data-x='1'] { display: none }</style><p id=a data-x=1>One<p id=b>Two", isAlone},
        {"<p id=a hidden>One<p id=b>Two", isAlone},
        {"<p><a id=a href=/><i>&#xe5d2;</i></a><a id=b href=/ title='Shopping cart'><i>&#xe5d2;</i></a>",
         [](auto& a, auto& b) { return a.width > 20 && b.width > 80; }},
        {"<a id=a href=/share?x=1><svg></svg></a><a id=b href=/><img></a>", [](auto& a, auto& b) { return a.width > 20 && b.width > 20; }},
        {"<p><a id=a href='?page=2'><i></i></a><p><a id=b href='.'><i></i></a>", [](auto& a, auto& b) { return a.width > b.width; }},
        {"<a id=a href=/watch><img></a><a id=b href=/watch>Watch</a>", isAlone},
        {"<a id=b href=/cart><img></a><a href=/help>Help</a><nav hidden><a id=a href=/cart>Cart</a></nav>", isAlone},
        {"<a id=b href=/try>Try it<ul><li><a id=a href=/try> </a>", isAlone},
        {"<a id=a href=/in><input id=b type=button value='Sign in'></a>", [](auto& a, auto& b) { return a.width < b.width + 5; }},
        {"<style>html { display: table } body { display: table-cell }</style><p id=a>Page<p id=b>not found", isBelow},
        {"<p id=a style='font-size:calc(1.4rem + 1.5vw)'>Title<p id=b>Text", [](auto& a, auto& b) { return a.height > 1.3 * b.height; }},
        {"<p id=a style='font-size:calc(-.1em + 1vw + 1rem)'>Title<p id=b>Text", [](auto& a, auto& b) { return a.height == b.height; }},
        {"<h1 id=b>Colours<a id=a href=#colours><i></i></a></h1>", isAlone},
    };
    for (const Case& one : cases) {
        const auto page = std::make_shared<WebDocument>(one.html);
        const auto layout = WebLayout::make(page, NSURL::fromString("https://a.test/"), {320, 480}, none);
        const auto placeOf = [&](const char* id) {
            const auto places = layout->placesOf(*page->first([&](const WebNode& node) { return node.attributeOr("id") == id; }));
            return places.empty() ? CGRect() : places[0];
        };
        EXPECT_TRUE(one.isRight(placeOf("a"), placeOf("b"))) << one.html;
    }
}

/// Sign-in pages make sure first that no other page shows them in a frame.
TEST(PageLayout, ShowsPagesThatHideUntilAScriptHasLookedAround) {
    SimulatedWorld world;
    WebResources none;
    for (const char* page : {"<style>body { display: none !important }</style>", "<body style='display:none'>",
                             "<html style='visibility:hidden'>", "<style>body { visibility: hidden }</style>"}) {
        const auto document = std::make_shared<WebDocument>(page + std::string("<p>Sign in<p style='visibility:hidden'>Wrong password"));
        const auto layout = WebLayout::make(document, NSURL::fromString("https://a.test/"), {320, 480}, none);
        const auto places = layout->placesIn({0, 0, 320, 480});
        ASSERT_EQ(places.size(), 1u) << page;
        EXPECT_EQ(places[0].text, "Sign in");
    }
}

/// Else it would lie on what somebody types.
TEST(PageLayout, LetsNoLabelLieOnWhatAFieldSays) {
    SimulatedWorld world;
    WebResources none;
    const auto layoutOf = [&](const std::string& html) {
        const auto page = std::make_shared<WebDocument>("<p>Sign in</p><div style='position:relative'>" + html);
        return WebLayout::make(page, NSURL::fromString("https://a.test/"), {320, 480}, none);
    };
    const auto placesOn = [&](const std::string& html) { return layoutOf(html)->placesIn({0, 0, 320, 480}); };
    const std::string label = "<label for=who style='position:absolute;top:8px;left:12px'>Email</label>";
    const auto inside = placesOn("<input id=who>" + label);
    ASSERT_EQ(inside.size(), 2u);
    EXPECT_EQ(inside[1].text, "Email");
    EXPECT_EQ(placesOn("<input id=who><label for=who>Email</label>").size(), 3u);
    EXPECT_EQ(placesOn("<label for=who>Email <input id=who></label>").size(), 3u);

    for (const char* field : {"<input id=who value=Ada>", "<select id=who><option>Ada</select>", "<textarea id=who>Ada</textarea>"}) {
        const auto layout = layoutOf(field + label);
        const auto places = layout->placesIn({0, 0, 320, 480});
        ASSERT_EQ(places.size(), 2u) << field;  // the label is no place for taps: it may lie above another field
        const auto hasInk = [&](int from, int to) {
            CGContext context({320, 480});
            context.fill(CGRect(0, 0, 320, 480), UIColor::whiteColor());
            layout->draw(context, {0, 0, 320, 480});
            const auto picture = context.image()->bitmap();
            for (int y = from; y < to; ++y)
                for (int x = 12; x < 50; ++x)
                    if ((picture->at(x, y) & 0xffffff) != 0xffffff) return true;
            return false;
        };
        const int top = int(places[1].rects[0].y), middle = int(places[1].rects[0].center().y);
        EXPECT_TRUE(hasInk(top - 20, middle)) << field;
        EXPECT_FALSE(hasInk(middle - 5, middle + 8)) << field;
    }
}

/// In the corner of a page's first text.
uint32_t colorBehind(WebLayout& layout) {
    CGContext context({320, 480});
    context.fill(CGRect(0, 0, 320, 480), UIColor::whiteColor());
    layout.draw(context, {0, 0, 320, 480});
    const CGRect place = layout.placesIn({0, 0, 320, 480}).at(0).rects[0];
    return context.image()->bitmap()->at(int(place.x) + 1, int(place.y) + 1) & 0xffffff;
}

/// The engine takes each colour that it can't read for black, also behind a black text.
TEST(PageLayout, ShowsColorsThatNewerBrowsersKnow) {
    SimulatedWorld world;
    WebResources none;
    struct Case {
        const char* style;
        uint32_t text, background;
    };
    const std::string sheet =
        "<style>:root { --hue: 240 100% 50% } #a { color: var(--Ink); background: var(--sheet) } .b { --Ink: red; --sheet: #ffffff80 } "
        ".b:before { content: '.'; background: none repeat }";
    for (const Case& one : {
             Case{"", 0xff0000, 0xffffff},
             Case{"color: hsl(var(--hue)); background: hsl(120, 100%, 50%)", 0x0000ff, 0x00ff00},
             Case{"color: rgb(0 0 255 / 100%); background-color: rgb(0% 0% 0% / 0%)", 0x0000ff, 0xffffff},
             Case{"background: linear-gradient(to right, #00f 0%, #fff)", 0xff0000, 0x0000ff},
             Case{"color: var(--no, #00f); background: color-mix(in srgb, #0f0 80%, white)", 0x0000ff, 0x00ff00},
             Case{"color: blue; background: color-mix(in oklab, blue 20%, transparent)", 0x0000ff, 0xffffff},
             Case{"color: color-mix(in srgb, currentColor 60%, transparent)", 0x008000, 0xffffff},
             Case{"color: var(--Ink, rgb(0, 0, 255)); background: linear-gradient(var(--no, var(--no) hsl(var(--hue))))", 0xff0000,
                  0x0000ff},
             Case{"background-image: linear-gradient(#00f, #fff)", 0xff0000, 0x0000ff},
             Case{"color: white; background: hsl(120, 100%, calc(60% - 20% + 10%))", 0xffffff, 0x00ff00},
             Case{"--own: initial; color: var(--own, blue)", 0x0000ff, 0xffffff},
             Case{"color: blue; background: linear-gradient(#00f, #00f) 0 100%/100% 1px no-repeat", 0x0000ff, 0xffffff},
             Case{"color: hsl(var(--no)); background: hsl(0, 0%, calc(var(--no) + 5%))", 0x008000, 0xffffff},
             Case{"color: white; background: #00f url(x) center/cover no-repeat", 0xffffff, 0x0000ff},
             Case{"color: white; background: #00f none repeat scroll 0 0", 0xffffff, 0x0000ff},
             Case{"color: white; background: url(data:image/png;base64,AAA=) #00f", 0xffffff, 0x0000ff},
             Case{"color: white; background: linear-gradient(transparent, Navy, red)", 0xffffff, 0x000080},
             Case{"color: white; background-color: 0000ff", 0xffffff, 0x0000ff},
             Case{"color: blue; background: rgba(0, 0, 255, 0.2)", 0x0000ff, 0xccccff},
             Case{"color: blue; background: blue", 0x0000ff, 0x0000ff},  // the links in it may be white
             Case{"color: new-color(1); background: new-color(1)", 0x008000, 0xffffff},
             Case{"color: inherit; background: initial", 0x008000, 0xffffff},
         }) {
        const auto page = std::make_shared<WebDocument>(sheet + "</style><body style='color: green'><p id=a class=b style='" + one.style +
                                                        "'>&nbsp; Text");
        const auto layout = WebLayout::make(page, NSURL::fromString("https://a.test/"), {320, 480}, none);
        const auto places = layout->placesIn({0, 0, 320, 480});
        ASSERT_EQ(places.size(), 1u);
        const auto ink = *places[0].textColor.getRed();
        const auto part = [](double share) { return uint32_t(std::lround(share * 255)); };
        EXPECT_EQ(part(ink.red) << 16 | part(ink.green) << 8 | part(ink.blue), one.text) << one.style;
        EXPECT_EQ(colorBehind(*layout), one.background) << one.style;
    }
    const auto table = std::make_shared<WebDocument>("<table><thead style='color: white; background: #00f'><tr><th>Sum");
    EXPECT_EQ(colorBehind(*WebLayout::make(table, NSURL::fromString("https://a.test/"), {320, 480}, none)), 0x0000ffU);
}

TEST(PageLayout, LaysOutAPageOnceForAllItsPictures) {
    struct Coming : WebResources {
        std::shared_ptr<UIImage> some;
        std::string sheet;
        std::shared_ptr<UIImage> picture(const NSURL&) override { return some; }
        const std::string* styleSheet(const NSURL&) override { return sheet.empty() ? nullptr : &sheet; }
    };
    SimulatedWorld world;
    Coming resources;
    const auto page = std::make_shared<WebDocument>("<link rel=stylesheet href=a.css><img src=a.png>");
    const auto layout = WebLayout::make(page, NSURL::fromString("https://a.test/"), {320, 480}, resources);
    EXPECT_FALSE(layout->askForMissing(resources));
    resources.some = make<UIImage>(std::make_shared<Bitmap>(200, 700));
    EXPECT_TRUE(layout->askForMissing(resources));
    const auto next = WebLayout::make(page, NSURL::fromString("https://a.test/"), {320, 480}, resources);
    EXPECT_GT(next->size().height, 700);
    EXPECT_FALSE(next->askForMissing(resources));
    resources.sheet = "p { color: red }";
    EXPECT_TRUE(next->askForMissing(resources));
}

}  // namespace
}  // namespace dulm
