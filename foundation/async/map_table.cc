/*
 * Keeps cells under rising ids in an ordered map and finds them through a multimap from key hash
 * to id; both change together under one lock. A weakly held object owns a guard that knows its
 * table and id, so its death takes the entry out by the same path as a removal. Changes come in
 * two halves: an entry is unhooked from both maps under the lock, then released outside it,
 * because the release may run destructors that come back here.
 */
#include "foundation/async/map_table.h"

#include "platform/base/format.h"

namespace dulm {

/// Attached to a weakly held object; takes the entry along when that object dies.
struct MZRMapTable::ReferenceGuard {
    std::weak_ptr<MZRMapTable> table;
    uint64_t id;
    ~ReferenceGuard() {
        // The table may be gone, or the entry already taken by a removal that detaches this very
        // guard; take then returns an empty node and letGo does nothing.
        if (auto alive = table.lock()) letGo(alive->take(id));
    }
};

MZRMapTable::Held MZRMapTable::hold(const Value& value, Option option, uint64_t id) {
    auto object = value.object<NSObject>();
    // Only objects can be watched for death: a plain number under Weak is kept strongly and stays
    // until removed.
    if (option != Option::Weak || !object) return {.strong = value};
    auto guard = std::shared_ptr<ReferenceGuard>(new ReferenceGuard{dulm::weak(this), id});
    object->attach(guard.get(), guard);  // under its own address: one object may stand in many entries
    return {.weak = object, .guard = guard.get()};
}

void MZRMapTable::Held::letGo() {
    if (auto object = guard ? weak.lock() : nullptr) object->attach(guard, nullptr);
}

size_t MZRMapTable::hashOf(const Value& key) const {
    auto object = keyOptions == Option::Copy ? nullptr : key.object<NSObject>();
    return object ? std::hash<const void*>()(object.get()) : key.hash();
}

MZRMapTable::Cells::const_iterator MZRMapTable::find(const Value& key) const {
    const auto object = key.object<NSObject>();
    auto [from, to] = byHash_.equal_range(hashOf(key));
    for (auto one = from; one != to; ++one) {
        auto cell = cells_.find(one->second);
        const Value other = cell->second.key.get();
        // A weak key that is just dying reads as null and so matches no object.
        if (keyOptions != Option::Copy && object ? other.object<NSObject>() == object : other == key) return cell;
    }
    return cells_.end();
}

size_t MZRMapTable::count() const {
    std::lock_guard guard(lock_);
    return cells_.size();
}

Value MZRMapTable::objectForKey(const Value& key) const {
    std::lock_guard guard(lock_);
    auto found = find(key);
    return found == cells_.end() ? Value() : found->second.value.get();
}

void MZRMapTable::setObject(const Value& object, const Value& key) {
    Cells::node_type old;
    {
        std::lock_guard guard(lock_);
        // Setting an existing key drops the old cell and takes a new id, so the entry moves to the
        // end of the order. take locks again, so lock_ has to be re-entrant.
        if (auto found = find(key); found != cells_.end()) old = take(found->first);
        const uint64_t id = ++added_;
        const size_t hash = hashOf(key);
        cells_[id] = {hold(key, keyOptions, id), hold(object, valueOptions, id), hash};
        byHash_.emplace(hash, id);
    }
    letGo(std::move(old));
}

MZRMapTable::Cells::node_type MZRMapTable::take(uint64_t id) {
    std::lock_guard guard(lock_);
    auto taken = cells_.extract(id);
    if (taken) {
        // The hash comes from the cell, since a weak key may be dead by now; other ids can share
        // it, so the id decides.
        auto [from, to] = byHash_.equal_range(taken.mapped().hash);
        byHash_.erase(std::find_if(from, to, [&](auto& one) { return one.second == id; }));
    }
    return taken;
}

void MZRMapTable::letGo(Cells::node_type gone) {
    if (!gone) return;
    gone.mapped().key.letGo();
    gone.mapped().value.letGo();
}

void MZRMapTable::removeObjectForKey(const Value& key) {
    Cells::node_type gone;
    {
        std::lock_guard guard(lock_);
        if (auto found = find(key); found != cells_.end()) gone = take(found->first);
    }
    letGo(std::move(gone));
}

void MZRMapTable::removeAllObjects() {
    Cells gone;
    {
        std::lock_guard guard(lock_);
        gone.swap(cells_);
        byHash_.clear();
    }
    for (auto& [id, cell] : gone) {
        cell.key.letGo();
        cell.value.letGo();
    }
}

std::vector<Value> MZRMapTable::allKeys() const {
    std::vector<Value> all;
    std::lock_guard guard(lock_);
    for (auto& [id, cell] : cells_) all.push_back(cell.key.get());
    return all;
}

std::vector<Value> MZRMapTable::allValues() const {
    std::vector<Value> all;
    std::lock_guard guard(lock_);
    for (auto& [id, cell] : cells_) all.push_back(cell.value.get());
    return all;
}

bool MZRPair::isEqual(const NSObject& other) const {
    auto* pair = dynamic_cast<const MZRPair*>(&other);
    return pair && first == pair->first && second == pair->second;
}

// The factor makes the order count: hashes 1 and 2 give 31 + 2 + 20243 = 20276, swapped they give
// 20306.
size_t MZRPair::hash() const { return 31 * first.hash() + second.hash() + 20243; }
std::string MZRPair::description() const { return format("%@ (%@, %@)", NSObject::description(), first, second); }

}  // namespace dulm
