/*
 * Keeps content objects in a vector of sections and turns index paths into places in it. Reading a
 * place that doesn't exist answers null or nothing, while changing one throws, except that
 * additions and inserts may make sections through madeSection. The checks come before the change,
 * so a refused call leaves the model as it was.
 */
#include "ui/kit/controls/collection_model.h"

#include "platform/base/format.h"
#include "platform/base/result.h"

namespace dulm {

[[noreturn]] static void throwNoSuchItem(const NSIndexPath& path) {
    throw NSException(NSException::range, format("the model has no item %zu in section %zu", path.row(), path.section()));
}

BWLCollectionViewModel::BWLCollectionViewModel(const SectionedArray& array, std::weak_ptr<BWLCollectionViewModelDelegate> delegate)
    : delegate(std::move(delegate)), sections_(array.empty() ? 0 : 1) {
    // A text closes a section only if that has items: [a, "x", b] makes two sections, ["x", a]
    // only one, and [a, "x"] leaves an empty second one. The text itself is dropped.
    for (const auto& element : array) {
        if (const auto* item = std::get_if<Object>(&element))
            sections_.back().items.push_back(*item);
        else if (!sections_.back().items.empty())
            sections_.emplace_back();
    }
}

BWLCollectionViewModel::Object BWLCollectionViewModel::itemAtIndexPath(const NSIndexPath& path) const {
    // A missing section counts 0 items, so this one comparison covers the section as well as the
    // row.
    return path.row() < numberOfItemsInSection(path.section()) ? sections_[path.section()].items[path.row()] : nullptr;
}

std::optional<NSIndexPath> BWLCollectionViewModel::indexPathForItem(const Object& item) const {
    for (size_t section = 0; section < sections_.size(); ++section) {
        const Objects& items = sections_[section].items;
        // Compares pointers, not contents, and finds the first place of an object that is there
        // twice.
        const auto found = std::find(items.begin(), items.end(), item);
        if (found != items.end()) return NSIndexPath::forRow(size_t(found - items.begin()), section);
    }
    return std::nullopt;
}

BWLCollectionViewModel::Section& BWLCollectionViewModel::madeSection(size_t section) {
    // With one section there, asking for section 3 makes 1, 2 and 3. The reference holds only
    // until sections are added or removed.
    if (section >= sections_.size()) sections_.resize(section + 1);
    return sections_[section];
}

BWLCollectionViewModel::Objects::iterator BWLCollectionViewModel::existingItem(const NSIndexPath& path) {
    if (path.row() >= numberOfItemsInSection(path.section())) throwNoSuchItem(path);
    return sections_[path.section()].items.begin() + ptrdiff_t(path.row());
}

NSIndexPaths BWLCollectionViewModel::addItems(const Objects& items, size_t section) {
    // An empty list still makes the section, but answers no paths.
    Objects& all = madeSection(section).items;
    NSIndexPaths added;
    for (const Object& item : items) {
        added.push_back(NSIndexPath::forRow(all.size(), section));
        all.push_back(item);
    }
    return added;
}

NSIndexPaths BWLCollectionViewModel::insertItem(Object item, const NSIndexPath& path) {
    // A row equal to the count appends. A missing section counts 0 items, so only row 0 can make
    // it.
    if (path.row() > numberOfItemsInSection(path.section())) throwNoSuchItem(path);
    Objects& all = madeSection(path.section()).items;
    all.insert(all.begin() + ptrdiff_t(path.row()), std::move(item));
    return {path};
}

NSIndexPaths BWLCollectionViewModel::replaceItemAtIndexPath(const NSIndexPath& path, Object object) {
    *existingItem(path) = std::move(object);
    return {path};
}

void BWLCollectionViewModel::removeItemAtIndexPath(const NSIndexPath& path) {
    const auto item = existingItem(path);
    Objects& all = sections_[path.section()].items;
    all.erase(item);
    // The header and footer go with the section, and the sections after it move down by one.
    if (all.empty()) removeSection(path.section());
}

void BWLCollectionViewModel::insertSection(size_t section, Objects items, Object header, Object footer) {
    // Fills the gap with empty sections so that the insertion point exists: inserting at 4 into 2
    // sections leaves 5.
    if (section > sections_.size()) sections_.resize(section);
    sections_.insert(sections_.begin() + ptrdiff_t(section), {std::move(items), std::move(header), std::move(footer)});
}

void BWLCollectionViewModel::removeSection(size_t section) {
    if (section >= sections_.size()) throw NSException(NSException::range, format("the model has no section %zu", section));
    sections_.erase(sections_.begin() + ptrdiff_t(section));
}

}  // namespace dulm
