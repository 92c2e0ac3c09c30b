#pragma once
#include <optional>

#include "platform/base/index.h"

namespace dulm {

/// One change to the items of a table or a collection. A path of one index means a whole section.
struct UICollectionViewUpdateItem {
    enum Action { Insert, Delete, Reload, Move };
    Action updateAction;
    std::optional<NSIndexPath> indexPathBeforeUpdate, indexPathAfterUpdate;
};

/// Where everything has gone after changes that were made together. What is deleted, reloaded or moved away is counted as it was
/// before all of them, what is inserted or moved to as it is afterwards.
class ListUpdate {
public:
    using Counts = std::vector<size_t>;  // of the items in each section
    /// Raises NSInternalInconsistencyException when the changes don't lead from the one to the other.
    ListUpdate(const std::vector<UICollectionViewUpdateItem>& changes, const Counts& before, const Counts& after);

    // None for what is deleted or reloaded
    std::optional<size_t> sectionAfter(size_t section) const;
    std::optional<NSIndexPath> itemAfter(const NSIndexPath& path) const;

private:
    using Places = std::vector<std::optional<size_t>>;  // for each old index the new one
    Places sections_;
    std::vector<Places> items_;
    std::set<NSIndexPath> reloaded_;
    std::vector<std::pair<NSIndexPath, NSIndexPath>> moves_;
};

}  // namespace dulm
