/*
 * Works out where the old sections and items are after a batch of changes. The constructor sorts
 * the changes into what leaves, by old paths, and what enters, by new ones, refuses a batch whose
 * numbers don't add up, and builds tables from old to new indexes for the two lookups to read.
 * Sections are settled first, because an old section's items are checked against the count of the
 * section it has become.
 */
#include "platform/ui/list/list_update.h"

#include "platform/base/format.h"
#include "platform/base/result.h"

namespace dulm {

[[noreturn]] static void refuseUpdate(const std::string& why) {
    throw NSException("NSInternalInconsistencyException", "Invalid update: " + why);
}

namespace {

/// The indexes that leave and enter the sections, or the items of each section. The key is the path without its last index.
struct ListTraffic {
    // The path {2, 5} is kept as 5 under the key {2}, the section path {2} as 2 under the empty
    // key.
    std::map<std::vector<size_t>, NSIndexSet> leaving, entering;

    static void note(decltype(leaving)& into, const NSIndexPath& path, const ListUpdate::Counts& counts, bool mayRepeat) {
        const bool isItem = path.indexes.size() > 1;
        if (path.section() >= counts.size() || (isItem && path.row() >= counts[path.section()]))
            refuseUpdate(format("section %zu, or the item named in it, doesn't exist", path.section()));
        const bool isNew = into[{path.indexes.begin(), path.indexes.end() - 1}].insert(path.indexes.back()).second;
        if (!isNew && !mayRepeat) refuseUpdate(format("two changes name one place in section %zu", path.section()));
    }
};

}  // namespace

/// What stays keeps its order, and fills the places that nothing enters.
static std::vector<std::optional<size_t>> placesAfter(size_t before, size_t after, const NSIndexSet& leaving, const NSIndexSet& entering,
                                                      const std::string& what) {
    // The subtraction can't go below zero: note has let in only indexes under the old count, and
    // the set holds each once.
    if (before - leaving.size() + entering.size() != after)
        refuseUpdate(format("there were %zu %@, %zu left and %zu came, but now there are %zu", before, what, leaving.size(),
                            entering.size(), after));
    std::vector<std::optional<size_t>> places(before);
    // With 4 places before, 1 leaving and 0 entering, old 0 goes to 1, old 1 to none, old 2 to 2
    // and old 3 to 3.
    for (size_t old = 0, next = 0; old < before; ++old) {
        if (leaving.contains(old)) continue;
        while (entering.contains(next)) ++next;
        places[old] = next++;
    }
    return places;
}

ListUpdate::ListUpdate(const std::vector<UICollectionViewUpdateItem>& changes, const Counts& before, const Counts& after) {
    ListTraffic traffic, reloads;
    for (auto& change : changes) {
        const auto &from = change.indexPathBeforeUpdate, &to = change.indexPathAfterUpdate;
        if (change.updateAction == UICollectionViewUpdateItem::Reload) {
            ListTraffic::note(reloads.leaving, *from, before, true);
            reloaded_.insert(*from);
            continue;
        }
        // A place may be deleted twice and counts once, but two moves away from it are refused.
        if (from) ListTraffic::note(traffic.leaving, *from, before, !to);
        if (to) ListTraffic::note(traffic.entering, *to, after, false);
        if (from && to) moves_.emplace_back(*from, *to);
    }

    // A moved section counts as leaving and as entering, so it gets no place here; the loop below
    // fills it in.
    sections_ = placesAfter(before.size(), after.size(), traffic.leaving[{}], traffic.entering[{}], "sections");
    for (auto& [from, to] : moves_)
        if (from.indexes.size() == 1) sections_[from.section()] = to.section();
    items_.resize(before.size());
    // Sections that are deleted or reloaded get no table, so the number of their items may change
    // freely.
    for (size_t old = 0; old < before.size(); ++old)
        if (const auto now = sectionAfter(old))
            items_[old] = placesAfter(before[old], after[*now], traffic.leaving[{old}], traffic.entering[{*now}],
                                      format("items in section %zu", old));
}

std::optional<size_t> ListUpdate::sectionAfter(size_t section) const {
    return section >= sections_.size() || reloaded_.contains({{section}}) ? std::nullopt : sections_[section];
}

std::optional<NSIndexPath> ListUpdate::itemAfter(const NSIndexPath& path) const {
    if (reloaded_.contains(path)) return std::nullopt;
    // The tables hold no place for a moved item, so the moves are searched first.
    for (auto& [from, to] : moves_)
        if (from == path) return to;
    const auto section = sectionAfter(path.section());
    if (!section || path.row() >= items_[path.section()].size()) return std::nullopt;
    const auto row = items_[path.section()][path.row()];
    return row ? std::optional(NSIndexPath::forRow(*row, *section)) : std::nullopt;
}

}  // namespace dulm
