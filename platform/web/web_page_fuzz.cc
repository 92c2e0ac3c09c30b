// Pages, their style sheets and what scripts make of them: any bytes must end in a page, in bounded time and memory.

#include "platform/dispatch/testing/world.h"
#include "platform/web/engine/layout.h"

namespace dulm {

/// Random bytes are hardly ever a page, so each is also read as a row of pieces that are.
static std::string pageFrom(std::string_view bytes) {
    static constexpr const char* pieces[] = {"<div>",
                                             "</div>",
                                             "<p>",
                                             "</p>",
                                             "<table>",
                                             "<tr>",
                                             "<td>",
                                             "</td>",
                                             "</table>",
                                             "<b>",
                                             "</b>",
                                             "<a href=x>",
                                             "</a>",
                                             "<ul>",
                                             "<li>",
                                             "</ul>",
                                             "<form>",
                                             "<input name=a>",
                                             "<select>",
                                             "<option>",
                                             "</select>",
                                             "<textarea>",
                                             "</textarea>",
                                             "<button>",
                                             "</button>",
                                             "<pre>",
                                             "</pre>",
                                             "text ",
                                             "<style>",
                                             "</style>",
                                             "div{",
                                             "td{",
                                             "*{",
                                             "}",
                                             "float:left;",
                                             "position:absolute;",
                                             "position:fixed;",
                                             "display:inline-block;",
                                             "display:table;",
                                             "display:table-cell;",
                                             "width:50%;",
                                             "height:100%;",
                                             "margin:-9px;",
                                             "overflow:hidden;",
                                             "font-size:0;",
                                             "font-size:999999px;",
                                             "width:1e9px;",
                                             "<img src=x>",
                                             "<img alt='a b'>",
                                             "<br>",
                                             "<svg>",
                                             "<template>",
                                             "<frameset>",
                                             "<noscript>",
                                             "<!--",
                                             "-->",
                                             "&#0;",
                                             "\n",
                                             "<h1>",
                                             "<span style='",
                                             "'>",
                                             "z-index:-1;",
                                             "content:counter(x);",
                                             "::before{",
                                             ":nth-child(",
                                             "2n+1)",
                                             "@media ",
                                             "(min-width:1px)",
                                             "@import url(x);",
                                             "background:url(x) repeat;",
                                             "--a:",
                                             "var(--a)",
                                             "color:hsl(",
                                             "background:",
                                             "display:flex;"};
    std::string page;
    for (const char byte : bytes) page += pieces[uint8_t(byte) % std::size(pieces)];
    return page;
}

static void show(const std::string& html) {
    WebResources none;
    const auto document = std::make_shared<WebDocument>(html);
    const auto layout = WebLayout::make(document, NSURL::fromString("https://a.test/"), {320, 480}, none);
    if (!layout) return;
    CGContext context({320, 480});
    layout->draw(context, {0, 0, 320, 480});
    for (const auto& place : layout->placesIn({0, 0, 320, 2000}))
        if (place.rects.empty()) std::abort();
    (void)layout->nodeAt({10, 10});
}

}  // namespace dulm

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    const std::string_view text(reinterpret_cast<const char*>(bytes), size);
    static SimulatedWorld& world = *new SimulatedWorld;  // its fonts take longer than a page
    (void)world;
    show(std::string(text));
    show(pageFrom(text.substr(0, 2000)));
    return 0;
}
