#include "platform/web/engine/sheets_for_engine.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

TEST(SheetForEngine, HoldsOnlyWhatTheEngineReadsAsBrowsersDo) {
    struct Case {
        const char *sheet, *understood;
    };
    for (const Case& c : {
             Case{"a { b: c } /* } */ d { e: f }", "a{ b: c }\nd{ e: f }\n"},
             Case{"a { b: c; &:hover { d: e } f: g }", "a{ b: c; f: g }\n"},
             Case{"a { @media (width > 1px) { b: c } d: e }", "a{ d: e }\n"},
             Case{"@media print { a { b: c } } d { e: f }", "@media print{a{ b: c }\n }\nd{ e: f }\n"},
             Case{"a { color: var(--b); width: var(--c) }", "a{ color: VAR(--b); width: var(--c) }\n"},
             Case{"a { background-color: #00f; color: inherit }", "a{ background-color: #00f; color: inherit }\n"},
             Case{"a { background: #123 url(b c) center/cover!important; d: e }",
                  "a{ background: #123 url(b c) center/cover!important;background-color: any( #123 url(b c) center/cover)!important; d: e "
                  "}\n"},
             Case{"a { inset: 0 } b { inset: 0 auto auto 0 }", "a{ inset: 0 ;top:0;right:0;bottom:0;left:0}\nb{ inset: 0 auto auto 0 }\n"},
             Case{"@font-face { a: b; c: d } e { f: g }", "@font-face{a: b; c: d }\ne{ f: g }\n"},
             Case{"@import 'a;b'; c { d: e }", "@import \"a%3Bb\";c{ d: e }\n"},
             Case{"@import url(a.css) (hover: hover);", "@import url(a.css) (max-width:0px);"},
             Case{"@media (width < 40rem) { a { b: c } }", "@media (max-width:40em){a{ b: c }\n }\n"},
             Case{"@media (400px<=width<=700px), (600px > height) { a { b: c } }",
                  "@media (min-width:400px) and (max-width:700px), (max-height:600px){a{ b: c }\n }\n"},
             Case{"@import 'a.css' print and (min-width: 40rem);", "@import \"a.css\" print and (min-width:40em);"},
             Case{"a { b: url(data:c/d;base64,e//f==); g: h }", "a{ b: url(data:c/d%3Bbase64,e//f==); g: h }\n"},
             Case{".a\\'b { c: d } .e { f: 'g' }", ".a_b{ c: d }\n.e{ f: \"g\" }\n"},
             Case{"a { b: '\\'' } c { d: e }", "a{ b: \"\\\"\" }\nc{ d: e }\n"},
             Case{"a { b: it's\n } c { d: e }", "a{ b: it\"s\n }\nc{ d: e }\n"},
             Case{"a { b: url(it's.png) } c { d: URL( '}' ) }", "a{ b: url(it's.png) }\nc{ d: URL( \"}\" ) }\n"},
             Case{"a { b: c } } d { e: f }", "a{ b: c }\nd{ e: f }\n"},
             Case{"@media print { a { b: c", "@media print{a{ b: c}\n}\n"},
             Case{"a { b: 'c", "a{ b: \"c}\n"},
             Case{"<!-- a { b: c } -->", "a{ b: c }\n "},
             Case{"a /* b", "a "},
             Case{"\\", "\\"},
         })
        EXPECT_EQ(sheetForEngine(c.sheet), c.understood) << c.sheet;
}

}  // namespace
}  // namespace dulm
