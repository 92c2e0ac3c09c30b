#pragma once
#include "net/disk_cache/blockfile/storage_block.h"

namespace net {

class BackendImpl;
using RankingsNode = StorageBlock<RankingsRecord>;

/// The lists that order a cache's entries by their use, newest first, in the cache's files. Every change is announced in the index before
/// it is made, and its stores come in such an order that after a crash an insertion can be finished and a removal undone. Which list an
/// entry belongs to, Eviction decides. Lives on the cache thread.
///
/// A node that somebody holds is in memory once, so a walk sees every change of the lists under it.
class Rankings {
public:
    explicit Rankings(BackendImpl& backend) : backend_(backend) {}

    /// Finishes what a crash interrupted.
    void Init(EvictionControl* control, bool count_lists);
    void Reset();  // all nodes that are out belong to no list then

    void Insert(RankingsNode& node, bool modified, int list);
    void Remove(RankingsNode& node, int list);
    void UpdateRank(RankingsNode& node, bool modified, int list);

    // Of null, the list's first. Null at the end, when the node is on no list any more, and when the list is broken.
    std::shared_ptr<RankingsNode> StepOlder(const RankingsNode* node, int list);
    std::shared_ptr<RankingsNode> StepNewer(const RankingsNode* node, int list);

    /// Null when there is no such cell or it can't be read.
    std::shared_ptr<RankingsNode> Load(CellAddress address);
    /// The same for a new cell, with an empty record.
    std::shared_ptr<RankingsNode> MakeNode(CellAddress address);
    /// Gives its cell back. Those who still hold the node find it on no list.
    void DeleteNode(RankingsNode& node);

    static void TouchTimes(RankingsNode& node, bool modified);
    static bool IsOnList(const RankingsNode& node) { return node->next_node.IsSet() || node->prev_node.IsSet(); }
    bool CheckNode(const RankingsNode& node, bool from_list) const;

private:
    using Nodes = std::map<CellAddress, std::weak_ptr<RankingsNode>>;
    class Announcement;

    std::shared_ptr<RankingsNode> LoadListRecord(CellAddress address);
    bool CheckLinks(RankingsNode& node, const RankingsNode& prev, const RankingsNode& next, int& list);
    bool CheckNeighbourLink(const RankingsNode& newer, const RankingsNode& older);
    void ReportBrokenLists();
    bool FindAsHead(CellAddress address, int& list) const { return Find(control_->list_heads, address, list); }
    bool FindAsTail(CellAddress address, int& list) const { return Find(control_->list_tails, address, list); }
    static bool Find(const Ordered<CellAddress> (&ends)[kRankingsListCount], CellAddress address, int& list);
    void ChangeListSize(int list, int difference);

    void CompleteTransaction();
    void FinishInsert(RankingsNode& node, int list);
    void RevertRemove(RankingsNode& node, int list);
    void ForgetAnnouncement();

    BackendImpl& backend_;
    EvictionControl* control_ = nullptr;  // in the index
    bool count_lists_ = false;
    std::shared_ptr<Nodes> nodes_ = std::make_shared<Nodes>();
};

}  // namespace net
