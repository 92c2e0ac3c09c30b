#pragma once

namespace dulm {

/// How a page looks where it doesn't say anything else.
inline constexpr const char* pageStyles = R"css(
html { display: block; height: 100%; width: 100%; position: relative; }
head, style, script, title, meta, link, base, template, datalist, dialog, [hidden] { display: none; }
dialog[open] { display: block; }
html, body { visibility: visible !important; }  /* some hide them until a script has looked around */
body { display: block; margin: 8px; }
address, article, aside, blockquote, center, details, dd, dir, div, dl, dt, fieldset, figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6,
header, hgroup, hr, legend, main, menu, nav, ol, p, pre, section, summary, ul { display: block; }
p, dl, blockquote, figure { margin-top: 1em; margin-bottom: 1em; }
blockquote, figure { margin-left: 32px; margin-right: 32px; }
dd { margin-left: 32px; }
center { text-align: center; }
[dir=rtl] { text-align: right; }
[dir=ltr] { text-align: left; }
h1 { font-size: 2em; margin-top: 0.67em; margin-bottom: 0.67em; font-weight: bold; }
h2 { font-size: 1.5em; margin-top: 0.83em; margin-bottom: 0.83em; font-weight: bold; }
h3 { font-size: 1.17em; margin-top: 1em; margin-bottom: 1em; font-weight: bold; }
h4 { margin-top: 1.33em; margin-bottom: 1.33em; font-weight: bold; }
h5 { font-size: 0.83em; margin-top: 1.67em; margin-bottom: 1.67em; font-weight: bold; }
h6 { font-size: 0.67em; margin-top: 2.33em; margin-bottom: 2.33em; font-weight: bold; }
b, strong, th { font-weight: bold; }
i, em, cite, dfn, var, address { font-style: italic; }
br { display: inline-block; }
u, ins { text-decoration: underline; }
s, strike, del { text-decoration: line-through; }
small { font-size: smaller; }
big { font-size: larger; }
sub { vertical-align: sub; font-size: smaller; }
sup { vertical-align: super; font-size: smaller; }
pre, code, kbd, samp, tt { font-family: monospace; }
pre { white-space: pre; margin-top: 1em; margin-bottom: 1em; }
a:link { color: #0b57d0; text-decoration: underline; }
ul, ol, menu, dir { margin-top: 1em; margin-bottom: 1em; padding-left: 32px; }
[dir=rtl] ul, [dir=rtl] ol, [dir=rtl] menu, ul[dir=rtl], ol[dir=rtl], menu[dir=rtl] { padding-left: 0; padding-right: 32px; }
ul { list-style-type: disc; }
ol { list-style-type: decimal; }
li { display: list-item; }
hr { border-top: 1px solid #c0c0c0; margin-top: 8px; margin-bottom: 8px; }
img { display: inline-block; }
mark { background-color: #ffff00; }
table { display: table; border-collapse: separate; border-spacing: 2px; }
caption { display: table-caption; text-align: center; }
thead { display: table-header-group; }
tbody { display: table-row-group; }
tfoot { display: table-footer-group; }
tr { display: table-row; }
td, th { display: table-cell; padding: 1px; vertical-align: middle; }
th { text-align: center; }
fieldset { border: 1px solid #c0c0c0; padding: 8px; margin-top: 8px; margin-bottom: 8px; }
input, select, textarea, button { display: inline-block; margin: 4px 0; border: 1px solid #9e9e9e; border-radius: 4px; background-color: #ffffff;
  vertical-align: middle; color: #000000; }
button, input[type=submit], input[type=reset], input[type=button], input[type=file] { background-color: #eeeeee; }
input[type=checkbox], input[type=radio], input[type=image] { border: none; background-color: transparent; margin: 2px 6px 2px 0; }
input[type=hidden] { display: none; }
)css";

}  // namespace dulm
