#pragma once
#include <variant>

#include "platform/ui/list/list_view.h"

namespace dulm {

/// Whoever a model belongs to. It is told nothing.
class BWLCollectionViewModelDelegate {
public:
    virtual ~BWLCollectionViewModelDelegate() = default;
};

/// What a `BWLCollectionViewController` shows: content objects in sections, each of which may have one as its header and one as its footer.
/// Main thread.
///
/// A change isn't shown by itself: reload the collection, or tell it the paths that the change answers. Adding to a section that isn't
/// there makes it, and those before it; any other place that doesn't exist raises NSRangeException.
class BWLCollectionViewModel : public NSObject {
public:
    using Object = std::shared_ptr<NSObject>;
    using Objects = std::vector<Object>;
    /// A text ends the section before it, if that has items, and opens the next. It is never shown.
    using SectionedArray = std::vector<std::variant<Object, std::string>>;
    explicit BWLCollectionViewModel(const SectionedArray& array = {}, std::weak_ptr<BWLCollectionViewModelDelegate> delegate = {});

    std::weak_ptr<BWLCollectionViewModelDelegate> delegate;

    // 0 or null for a place that doesn't exist.
    size_t numberOfSections() const { return sections_.size(); }
    size_t numberOfItemsInSection(size_t section) const { return section < sections_.size() ? sections_[section].items.size() : 0; }
    Object itemAtIndexPath(const NSIndexPath& path) const;
    Object headerForSection(size_t section) const { return section < sections_.size() ? sections_[section].header : nullptr; }
    Object footerForSection(size_t section) const { return section < sections_.size() ? sections_[section].footer : nullptr; }
    std::optional<NSIndexPath> indexPathForItem(const Object& item) const;

    NSIndexPaths addItem(Object item, size_t section) { return addItems({std::move(item)}, section); }
    NSIndexPaths addItems(const Objects& items, size_t section);
    NSIndexPaths insertItem(Object item, const NSIndexPath& path);
    NSIndexPaths replaceItemAtIndexPath(const NSIndexPath& path, Object object);
    void removeItemAtIndexPath(const NSIndexPath& path);  // and its section, if that was its last

    void insertSection(size_t section, Objects items = {}, Object header = nullptr, Object footer = nullptr);
    void setHeader(Object header, size_t section) { madeSection(section).header = std::move(header); }
    void setFooter(Object footer, size_t section) { madeSection(section).footer = std::move(footer); }
    void removeSection(size_t section);
    void removeAllObjects() { sections_.clear(); }

private:
    struct Section {
        Objects items;
        Object header, footer;
    };
    Section& madeSection(size_t section);
    Objects::iterator existingItem(const NSIndexPath& path);
    std::vector<Section> sections_;
};

}  // namespace dulm
