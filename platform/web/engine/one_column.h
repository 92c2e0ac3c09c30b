#pragma once

namespace dulm {

struct ElementStyle;

/// A phone shows a page as one column, which scrolls as a whole:
///
///   - what the engine doesn't know, such as flexible rows and grids, and what would stand still or scroll by itself, lies in line with the
///     rest;
///   - no text needs more width than the screen has;
///   - what has a height grows with what it holds.
///
/// What is closed, or waits outside the screen for a script to call it, stays out of sight. True for what would have scrolled by itself, or
/// cut what it holds.
bool layInOneColumn(const ElementStyle& style);

/// In a row, a column or a grid.
bool isArranged(const ElementStyle& style);

}  // namespace dulm
