/*
 * Keeps doubly linked lists whose nodes are records in the cache's files and whose heads and tails
 * are in `control_`. Insert and Remove load the neighbours, check that the links agree, and store
 * the changed records in a fixed order while an Announcement names the change. If the process dies
 * in between, Init finds the announcement and CompleteTransaction carries the insertion through or
 * takes the removal back. All nodes come through Load or MakeNode, which share `nodes_`, so a
 * neighbour that is loaded can be the very object that the caller holds.
 */
#include "net/disk_cache/blockfile/rankings.h"

#include "net/disk_cache/blockfile/backend_impl.h"

namespace net {

/// One change of a list under way, for as long as this lives.
class Rankings::Announcement {
public:
    // The node is set last because Init goes by it alone: once it is there, the operation and the
    // list are valid too. ForgetAnnouncement clears it first for the same reason.
    Announcement(Rankings& rankings, EvictionControl::Operation operation, int list, CellAddress node) : rankings_(rankings) {
        EvictionControl& control = *rankings.control_;
        control.pending_operation = operation;
        control.pending_list = list;
        control.pending_node = node;
    }
    // Runs on early returns as well, so a change that was given up isn't taken for an interrupted
    // one later.
    ~Announcement() { rankings_.ForgetAnnouncement(); }

private:
    Rankings& rankings_;
};

void Rankings::ForgetAnnouncement() {
    control_->pending_node = CellAddress();
    control_->pending_operation = EvictionControl::kNone;
    control_->pending_list = 0;
}

// CompleteTransaction may insert, which uses both `control_` and `count_lists_`, so they are set
// before it.
void Rankings::Init(EvictionControl* control, bool count_lists) {
    control_ = control;
    count_lists_ = count_lists;
    if (CellAddress(control_->pending_node).value()) CompleteTransaction();
}

void Rankings::Reset() {
    // The nodes' deleters hold the old map, so nodes that are still out take themselves off that
    // one and can't disturb the new one.
    const auto nodes = std::exchange(nodes_, std::make_shared<Nodes>());
    for (const auto& [address, weak] : *nodes)
        if (const auto node = weak.lock()) node->Clear();
    control_ = nullptr;
}

// ---- Nodes ----

std::shared_ptr<RankingsNode> Rankings::MakeNode(CellAddress address) {
    // Owns the map together with Rankings, so a node may outlive it. The check for `expired`
    // matters when a cell was deleted and used again while somebody held the old node: the place
    // then belongs to the new node and must stay.
    const auto let_go = [nodes = nodes_](RankingsNode* node) {
        const auto place = nodes->find(node->address());
        if (place != nodes->end() && place->second.expired()) nodes->erase(place);
        delete node;
    };
    std::shared_ptr<RankingsNode> node(new RankingsNode(backend_.BlockFileFor(address), address), let_go);
    (*nodes_)[address] = node;
    return node;
}

std::shared_ptr<RankingsNode> Rankings::Load(CellAddress address) {
    if (!address.IsValidForRankings()) return nullptr;
    const auto known = nodes_->find(address);
    if (known != nodes_->end())
        if (auto node = known->second.lock()) {
            backend_.OnStatsEvent(CacheStats::kGetRankings);
            return node;
        }
    backend_.OnStatsEvent(CacheStats::kOpenRankings);
    auto node = MakeNode(address);
    // On failure the node dies here, and its deleter takes it out of the map, so the next call
    // tries the file again.
    if (!node->Load()) return nullptr;
    if (!node->HashMatches()) node->Clear();  // it is on no list that we know of
    return node;
}

// Doesn't touch the neighbours, so the node must have been removed from its list before. It leaves
// the map first: a new node for the same cell must not turn out to be this one.
void Rankings::DeleteNode(RankingsNode& node) {
    nodes_->erase(node.address());
    node.Clear();
    backend_.DeleteBlock(node.address());
}

// Leaves `list` alone when nothing is found; Remove relies on that to keep the caller's list for a
// node in the middle.
bool Rankings::Find(const Ordered<CellAddress> (&ends)[kRankingsListCount], CellAddress address, int& list) {
    const auto place = std::find(std::begin(ends), std::end(ends), address);
    if (place == std::end(ends)) return false;
    list = int(place - ends);
    return true;
}

// Both links empty means on no list, which is an error only for a node that was reached through a
// list.
bool Rankings::CheckNode(const RankingsNode& node, bool from_list) const {
    const CellAddress next = node->next_node, prev = node->prev_node, self = node.address();
    if (!next.value() && !prev.value()) return !from_list;
    if (!next.IsValidForRankings() || !prev.IsValidForRankings()) return false;
    // Only the ends lead to themselves, and they do; else a walk might go round for ever. An insertion under way has changed the head.
    int list = 0;
    const bool is_head = FindAsHead(self, list), is_tail = FindAsTail(self, list);
    // Between bools, `>=` reads as "follows from": a head must lead back to itself, or to the node
    // being inserted before it. Then the reverse: whoever leads back to itself must be a head. In
    // a list A, B, C, A's prev is A and C's next is C; a single node has itself in both.
    return (prev == self || prev == control_->pending_node) >= is_head && (prev != self || is_head) && (next == self) == is_tail;
}

// For nodes reached through a link. Null tells the caller to stop before it changes anything
// further.
std::shared_ptr<RankingsNode> Rankings::LoadListRecord(CellAddress address) {
    auto node = Load(address);
    if (!node) return nullptr;
    if (CheckNode(*node, true)) return node;
    backend_.CriticalError(kErrorBrokenLists);
    return nullptr;
}

void Rankings::TouchTimes(RankingsNode& node, bool modified) {
    node->used_time = Time::Now().InMicroseconds();
    if (modified) node->modified_time = node->used_time;
}

void Rankings::ReportBrokenLists() {
    LogError("Inconsistent LRU.");
    backend_.CriticalError(kErrorBrokenLists);
}

void Rankings::ChangeListSize(int list, int difference) {
    if (!count_lists_) return;
    // Counted in 64 bits and clamped, as the stored size may be wrong after a crash: 0 less 1
    // stays 0, and INT32_MAX doesn't wrap.
    const int64_t size = int64_t(control_->list_sizes[list]) + difference;
    control_->list_sizes[list] = int32_t(std::clamp<int64_t>(size, 0, INT32_MAX));
    backend_.PublishEntryCount();
}

// ---- Changing a list ----

void Rankings::Insert(RankingsNode& node, bool modified, int list) {
    // X inserted before A, B: first A's prev becomes X and is stored, then X with next A and prev
    // X, and last the head becomes X. Until then the list can still be walked from A to B.
    const CellAddress self = node.address(), old_head = control_->list_heads[list];
    const Announcement announcement(*this, EvictionControl::kInsert, list, self);
    if (old_head.IsSet()) {
        const auto head = LoadListRecord(old_head);
        if (!head) return;
        (*head)->prev_node = self;
        if (!head->Store()) return ReportBrokenLists();
    }
    node->next_node = old_head;
    node->prev_node = self;
    const CellAddress tail = control_->list_tails[list];
    // The tail is the node itself already when an insertion into an empty list was interrupted
    // after the tail was set and is now repeated.
    if (!tail.IsSet() || tail == self) {
        node->next_node = self;
        control_->list_tails[list] = self;
    }
    TouchTimes(node, modified);
    if (!node.Store()) return ReportBrokenLists();  // nothing may lead to a node that isn't there
    // This completes the insertion; FinishInsert tells by the head whether it still has work to
    // do.
    control_->list_heads[list] = self;
    ChangeListSize(list, 1);
}

void Rankings::Remove(RankingsNode& node, int list) {
    const CellAddress self = node.address(), next_address = node->next_node, prev_address = node->prev_node;
    // A node on no list is left as it is without complaint, so UpdateRank can be called for one
    // and simply inserts it.
    if (!next_address.IsBlockCell() || !prev_address.IsBlockCell()) {
        if (next_address.IsSet() || prev_address.IsSet()) LogError("Invalid rankings info.");
        return;
    }
    if (!FindAsHead(self, list)) FindAsTail(self, list);  // the record may name another list after a crash
    // The links of an end lead to itself, so `prev` is the node when it is the head, and `next`
    // when it is the tail. That is why its own links are emptied only after the neighbours have
    // been set.
    const auto next = LoadListRecord(next_address), prev = next ? LoadListRecord(prev_address) : nullptr;
    if (!prev || !CheckLinks(node, *prev, *next, list)) return;

    const Announcement announcement(*this, EvictionControl::kRemove, list, self);
    (*prev)->next_node = next_address;
    (*next)->prev_node = prev_address;
    auto &head = control_->list_heads[list], &tail = control_->list_tails[list];
    if (self == head && self == tail) {
        head = CellAddress();
        tail = CellAddress();
    } else if (self == head) {
        head = next_address;
        (*next)->prev_node = next_address;
    } else if (self == tail) {
        tail = prev_address;
        (*prev)->next_node = prev_address;
        // Here `next` is the node itself, and the stores below begin with `next`. The emptied node
        // would reach the file before its neighbour.
        prev->Store();  // at once, so that this can be undone
    }
    node->next_node = node->prev_node = CellAddress();
    // The node comes last: until then its old links allow to undo this.
    const bool are_stored = next->Store() && prev->Store();
    if (!node.Store() || !are_stored) return ReportBrokenLists();
    ChangeListSize(list, -1);
}

// True when the node can be taken out. In the middle both neighbours name it. At the head `prev`
// is the node, whose next is another, so only `next` names it; at the tail it is the other way
// round. These cases also correct `list`.
bool Rankings::CheckLinks(RankingsNode& node, const RankingsNode& prev, const RankingsNode& next, int& list) {
    const CellAddress self = node.address();
    const bool prev_names_node = prev->next_node == self, next_names_node = next->prev_node == self;
    if (prev_names_node && next_names_node) return true;
    if (self != prev.address() && self != next.address() && prev->next_node == next.address() && next->prev_node == prev.address()) {
        node->next_node = node->prev_node = CellAddress();  // the list is whole, and the node outside it
        node.Store();
        return false;
    }
    if (!prev_names_node && next_names_node && FindAsHead(self, list)) return true;
    if (!next_names_node && prev_names_node && FindAsTail(self, list)) return true;
    ReportBrokenLists();
    return false;
}

void Rankings::UpdateRank(RankingsNode& node, bool modified, int list) {
    // The first place is already its own, so only the times change and no list is touched.
    if (control_->list_heads[list] == node.address()) {
        TouchTimes(node, modified);
        return node.MarkModified();
    }
    const TimeTicks began = TimeTicks::Now();
    Remove(node, list);
    // Remove may have found the lists broken and reported it to the backend; nothing is inserted
    // into a cache that was disabled.
    if (!backend_.IsDisabled()) Insert(node, modified, list);
    backend_.histograms().Time("UpdateRank", began);
}

// ---- Walking ----

bool Rankings::CheckNeighbourLink(const RankingsNode& newer, const RankingsNode& older) {
    // Both directions must agree, or a walk one way would meet other nodes than a walk back.
    if (newer->next_node == older.address() && older->prev_node == newer.address()) return true;
    ReportBrokenLists();
    return false;
}

std::shared_ptr<RankingsNode> Rankings::StepOlder(const RankingsNode* node, int list) {
    const CellAddress tail = control_->list_tails[list];
    const CellAddress next = node ? (*node)->next_node : CellAddress(control_->list_heads[list]);
    // With A, B, C the steps from null give A, B, C and then null, as C is the tail. A node that
    // leads to itself ends the walk too, even if it isn't the tail.
    if (!next.IsSet() || (node && (!tail.IsSet() || node->address() == tail || node->address() == next))) return nullptr;
    auto older = LoadListRecord(next);
    return older && (!node || CheckNeighbourLink(*node, *older)) ? older : nullptr;
}

// StepOlder in a mirror: from the tail by `prev_node` to the head. The arguments of
// CheckNeighbourLink change places, since the node found is the newer one.
std::shared_ptr<RankingsNode> Rankings::StepNewer(const RankingsNode* node, int list) {
    const CellAddress head = control_->list_heads[list];
    const CellAddress prev = node ? (*node)->prev_node : CellAddress(control_->list_tails[list]);
    if (!prev.IsSet() || (node && (!head.IsSet() || node->address() == head || node->address() == prev))) return nullptr;
    auto newer = LoadListRecord(prev);
    return newer && (!node || CheckNeighbourLink(*newer, *node)) ? newer : nullptr;
}

// ---- After a crash ----

void Rankings::CompleteTransaction() {
    const int list = control_->pending_list, operation = control_->pending_operation;
    const auto node = Load(control_->pending_node);
    const bool is_known = operation == EvictionControl::kInsert || operation == EvictionControl::kRemove;
    // All this was read from the index as the crash left it. The list must be in range before it
    // is used to index the heads and tails.
    if (!node || list < 0 || list >= kRankingsListCount || !is_known) {
        LogError(is_known ? "Invalid rankings info." : "Invalid operation to recover.");
        return ForgetAnnouncement();
    }
    node->Store();  // with the hash that belongs to it
    operation == EvictionControl::kInsert ? FinishInsert(*node, list) : RevertRemove(*node, list);
}

void Rankings::FinishInsert(RankingsNode& node, int list) {
    // With the node as head only the announcement was left over. Otherwise Insert runs again from
    // its start, which does no harm: it sets the same links to the same values.
    if (control_->list_heads[list] != node.address()) {
        if (control_->list_tails[list] == node.address()) node->next_node = node.address();
        Insert(node, true, list);
    }
    ForgetAnnouncement();
    backend_.RelinkRecoveredEntry(node);
}

// Works from the node's own links, which Remove empties in the file last. Taking X out of X, A, B
// may have left A as head; the head becomes X again and A's prev X. The list's size needs no
// repair, as Remove changes it only after the node is stored.
void Rankings::RevertRemove(RankingsNode& node, int list) {
    const CellAddress self = node.address(), next_address = node->next_node, prev_address = node->prev_node;
    if (!next_address.value() || !prev_address.value()) return ForgetAnnouncement();  // it was done
    // Not LoadListRecord: links half changed are expected here, and its check would report them as
    // a critical error.
    const auto next = Load(next_address), prev = Load(prev_address);
    if (!next || !prev) {
        LogWarning("Invalid rankings info.");
        return ForgetAnnouncement();
    }
    if (prev_address != self) (*prev)->next_node = self;
    if (next_address != self) (*next)->prev_node = self;

    auto &head = control_->list_heads[list], &tail = control_->list_tails[list];
    // The node was alone on the list, and Remove had begun to clear the ends.
    if (!CellAddress(head).IsSet() || !CellAddress(tail).IsSet()) {
        head = self;
        tail = self;
    } else if (head == next_address) {
        head = self;
        (*prev)->next_node = next_address;
    } else if (tail == prev_address) {
        tail = self;
        (*next)->prev_node = prev_address;
    }
    next->Store();
    prev->Store();
    ForgetAnnouncement();
}

}  // namespace net
