/*
 * Tests the transport, and the search for an asset's bytes, in a simulated phone. Messages of the
 * watch go in through receive, and what the phone writes is taken from the outbox, often just to
 * empty it before the next step. Nothing confirms by itself: tests call onMessageSent and
 * acknowledge where a slice has gone out or an asset has arrived.
 */
#include "watch_link/data/asset_transport.h"

#include <gtest/gtest.h>

#include "messages/link/ack_asset.proto.h"
#include "messages/link/acl.proto.h"
#include "messages/link/fetch_asset.proto.h"
#include "messages/link/set_asset.proto.h"
#include "watch_link/testing/phone_world.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

// Size and fill decide the digest, so two calls with the same arguments stand for the same asset.
std::shared_ptr<BXRAsset> asset(size_t size, char fill = 'a') {
    const Data bytes(std::string(size, fill));
    return make<BXRAsset>(bytes, BXRUtil::computeDigest(bytes));
}

struct Progress : NSObject, BXRAssetProgressListener {
    std::vector<double> percentages;
    bool complete = false;
    void onAssetProgressUpdateForDigest(const std::string&, double percentage, bool isComplete) override {
        percentages.push_back(percentage);
        // Keeps the value of the last report, so it ends true if the acknowledgement is reported
        // last.
        complete = isComplete;
    }
};

struct AssetWorld : PhoneWorld {
    void send(const std::shared_ptr<BXRAsset>& asset) { assets->sendAssetWithDigest(asset->digest(), asset, *home); }
    void receive(const std::shared_ptr<BFZMessage>& message) { assets->messageTransportDidReceiveMessage(message, "watch"); }
    void acknowledge(const std::string& digest) {
        auto message = make<BFZMessage>();
        message->ackAsset()->setDigest(digest);
        receive(message);
    }
};

/// The watch begins two assets, and sends them in slices of a megabyte.
struct TwoAssetsWorld : AssetWorld {
    // One unfinished slice per asset, received again and again: each time its megabyte is added to
    // the payload.
    std::map<std::string, std::shared_ptr<BFZMessage>> slices;

    TwoAssetsWorld(const std::string& one, const std::string& other) {
        const auto owner = item("dulm://watch/a/1", Data("x"));
        for (const std::string& name : {one, other}) {
            // The names serve as digests. That does no harm here, as these tests need no asset to
            // pass the digest check.
            owner->putAssetWithKey(name, make<BXRAsset>(std::nullopt, name));
            const auto announcement = make<BFZMessage>();
            announcement->setAsset()->setDigest(name);
            announcement->setHasFile(true);
            receive(announcement);
            const auto slice = slices[name] = make<BFZMessage>();
            slice->filePiece()->setOriginDigest(digest(*announcement));
            slice->filePiece()->setPayload(Data(std::string(1'000'000, 'x')));
        }
        // The item makes both assets wanted. Without it the phone would have nothing to ask for
        // again after a drop.
        EXPECT_TRUE(data().setDataItemFromTransport(home, owner, "watch", false));
        // These are the first requests for the two assets. They are taken out so that
        // expectFetched sees later ones alone.
        EXPECT_EQ(outbox->take().size(), 2u);
    }
    void receiveSlices(const std::string& name, int count) {
        while (count--) receive(slices[name]);
    }
    void expectDropped(const std::string& name) const {
        EXPECT_EQ(log->lines().back(), "E The watch sends more than the phone can hold; dropping asset " + name);
    }
    void expectFetched(const std::string& name) {
        const auto asked = outbox->take();
        // Exactly one request: this also shows that the other asset isn't asked for.
        ASSERT_EQ(asked.size(), 1u);
        EXPECT_EQ(asked[0].message->fetchAsset()->digest(), name);
    }
};

/// It isn't asked for again: it would only come to the same end. Another one that it has left no room is.
TEST(AssetTransport, LetsGoOfAnAssetWithoutEnd) {
    TwoAssetsWorld world("endless", "small");
    // Fifty slices are 50,000,000 bytes, which just fit. The one slice of the small asset goes
    // over the limit, and the small asset gives way.
    world.receiveSlices("endless", 50);
    world.receiveSlices("small", 1);
    world.expectDropped("small");
    // The request has to wait, as the endless asset still takes the room.
    EXPECT_TRUE(world.outbox->take().empty());
    // Now 51,000,000 bytes belong to one asset alone. It is dropped for good, and its end lets the
    // small one be asked for.
    world.receiveSlices("endless", 1);
    world.expectDropped("endless");
    world.expectFetched("small");
}

TEST(AssetTransport, KeepsTheLargerOfTwoThatHaveNoRoomTogether) {
    TwoAssetsWorld world("large", "larger");
    world.receiveSlices("large", 23);
    // 23 and 28 million make 51 million, so the last of these slices pushes the smaller asset out.
    world.receiveSlices("larger", 28);
    world.expectDropped("large");
    // The slice carries no file digest, so the asset is refused; its end still sets off the
    // request for the one that was dropped.
    world.slices["larger"]->filePiece()->setFinalPiece(true);
    world.receiveSlices("larger", 1);
    world.expectFetched("large");
}

TEST(AssetTransport, SendsSlicesAndCountsThem) {
    AssetWorld world;
    const auto progress = make<Progress>();
    world.data().addAssetProgressListener(progress);
    const auto sent = asset(120000);  // its first two slices are the same message
    world.send(sent);
    const auto messages = world.outbox->take();
    // One announcement and three slices.
    ASSERT_EQ(messages.size(), 4u);
    EXPECT_TRUE(messages[0].message->hasFile());
    EXPECT_EQ(messages[0].message->setAsset()->acl()->appKeysArray()[0]->packageName(), world.home->packageName());
    for (size_t i = 1; i < 4; ++i) {
        const auto slice = messages[i].message->filePiece();
        EXPECT_EQ(slice->originDigest(), digest(*messages[0].message));
        EXPECT_EQ(slice->payload().size(), i < 3 ? 51200u : 17600u);
        EXPECT_EQ(slice->finalPiece(), i == 3);
        EXPECT_EQ(slice->fileDigest(), i < 3 ? "" : sent->digest());
        EXPECT_EQ(messages[i].queueId, 6);
        // The first two slices have the same digest, so this counts right only if each has its own
        // entry.
        world.assets->onMessageSent(digest(*messages[i].message));
    }
    world.acknowledge(sent->digest());
    // Three reports come from slices and the fourth from the acknowledgement. The third is already
    // at 100, but completion comes with the fourth.
    ASSERT_EQ(progress->percentages.size(), 4u);
    EXPECT_NEAR(progress->percentages[0], 100. / 3, 1e-9);
    EXPECT_NEAR(progress->percentages[2], 100, 1e-9);
    EXPECT_TRUE(progress->complete);
}

TEST(AssetTransport, LargeAssetsTakeOtherQueues) {
    AssetWorld world;
    // Sizes on both sides of each limit, and an empty asset, which must still send a final slice.
    for (auto [size, queueId] : {std::pair(0, 5), {32768, 5}, {32769, 6}, {524288, 6}, {524289, 2}}) {
        world.send(asset(size_t(size)));
        const auto messages = world.outbox->take();
        EXPECT_EQ(messages[0].queueId, queueId) << size;
        EXPECT_TRUE(messages.back().message->filePiece()->finalPiece()) << size;
    }
}

TEST(AssetTransport, SaysWhenItIsBusy) {
    struct Busy : NSObject, BXEAssetTransportBusyListener {
        std::vector<bool> heard;
        void onAssetTransferBusyState(bool isBusy) override { heard.push_back(isBusy); }
    };
    AssetWorld world;
    const auto listener = make<Busy>();
    world.assets->addBusyStateListener(listener);
    // Either asset alone is below the limit of 524288, and both together, at 600000, are above it.
    const auto first = asset(300000, 'a'), second = asset(300000, 'b');
    world.send(first);
    world.send(second);
    // Must not be counted again: at 900000, the acknowledgement of the first would leave 600000,
    // and the busy state wouldn't end.
    world.send(second);
    EXPECT_TRUE(world.assets->tooManyAssetBytesBeingTransferred());
    world.acknowledge(first->digest());
    // Finds no send any more, so the listener hears nothing further.
    world.acknowledge(first->digest());
    EXPECT_EQ(listener->heard, (std::vector<bool>{true, false}));

    world.outbox->take();
    // Ends the link's state but keeps the second asset's send, the only one not confirmed.
    world.assets->clearState();
    world.assets->sendUnconfirmedAssets();
    EXPECT_EQ(world.outbox->take()[0].message->setAsset()->digest(), second->digest()) << "not confirmed yet: once more";
}

TEST(AssetTransport, KeepsOnlyWhatItsDigestConfirms) {
    AssetWorld world;
    const auto wanted = asset(100);
    auto deliver = [&](const std::string& payload) {
        auto announcement = make<BFZMessage>();
        announcement->setAsset()->setDigest(wanted->digest());
        announcement->setHasFile(true);
        world.receive(announcement);
        for (bool last : {false, true}) {
            auto message = make<BFZMessage>();
            message->filePiece()->setOriginDigest(digest(*announcement));
            message->filePiece()->setPayload(Data(last ? payload.substr(50) : payload.substr(0, 50)));
            message->filePiece()->setFinalPiece(last);
            // The digest given is the wanted one in both deliveries, so the wrong payload can be
            // told only by computing its digest.
            if (last) message->filePiece()->setFileDigest(wanted->digest());
            world.receive(message);
        }
        return world.outbox->take();
    };
    EXPECT_TRUE(deliver(std::string(100, 'b')).empty());
    EXPECT_EQ(world.data().assetForDigest(wanted->digest()), nullptr);
    // The announcement equals the first one, so this also shows that the earlier slices don't
    // remain in the payload.
    const auto answer = deliver(std::string(100, 'a'));
    ASSERT_EQ(answer.size(), 1u);
    EXPECT_EQ(answer[0].message->ackAsset()->digest(), wanted->digest());
    EXPECT_TRUE(equal(world.data().assetForDigest(wanted->digest()), wanted));
}

TEST(AssetTransport, AnswersRequestsForAssetsAndNothingElse) {
    AssetWorld world;
    auto fetch = [&](const std::string& digest) {
        auto message = make<BFZMessage>();
        message->fetchAsset()->setDigest(digest);
        world.receive(message);
        return world.outbox->take().size();
    };
    const std::string stored = *world.data().addAssetWithAppKey(*world.home, Data("bytes"));
    // An announcement and a single slice.
    EXPECT_EQ(world.outbox->take().size(), 2u) << "connected: it goes at once";
    EXPECT_EQ(fetch(stored), 0u) << "on its way";
    world.acknowledge(stored);
    EXPECT_EQ(fetch(stored), 2u);
    // None of these names a stored asset. The empty one and those with dots and slashes can't even
    // become a file key.
    for (auto* digest : {"../nodeid", "", "../../../../../../../etc/passwd", "AAAAAAAAAAAAAAAAAAAAAAAAAAA"}) EXPECT_EQ(fetch(digest), 0u);

    world.assets->sendFetchAssetForAppKey(*world.home, asset(7)->digest());
    // The same digest as in the line before, so fetched_ holds this request back.
    world.assets->sendFetchAssetForAppKey(*world.home, asset(7)->digest());
    EXPECT_EQ(world.outbox->take().size(), 1u);
}

TEST(Asset, FindsItsBytesWhereverTheyAre) {
    AssetWorld world;
    std::optional<Data> found;
    bool settled = false;
    auto look = [&](const std::string& digest) {
        // Tells a search that is still open from one that has ended without bytes, since found is
        // empty in both cases.
        settled = false;
        make<BXRAsset>(std::nullopt, digest)->data().onSuccess([&](const std::optional<Data>& bytes) {
            found = bytes;
            settled = true;
        });
        world.run(1s);
    };
    look(*world.data().addAssetWithAppKey(*world.home, Data("stored")));
    EXPECT_EQ(found, Data("stored"));
    const auto remote = asset(9);
    look(remote->digest());
    EXPECT_TRUE(settled && !found) << "no item names it";

    const auto item = world.item("dulm://watch/a/1", Data("x"));
    // The item names the asset without having its bytes. That gives the search an owner, so it
    // goes on to the watch.
    item->putAssetWithKey("0", make<BXRAsset>(std::nullopt, remote->digest()));
    EXPECT_TRUE(world.data().setDataItemFromTransport(world.home, item, "watch", false));
    look(remote->digest());
    // Still open: the watch hasn't sent the asset.
    EXPECT_FALSE(settled);
    // The arrival settles the search begun above; no new one is started.
    EXPECT_TRUE(world.link.addAssetFromTransport(remote));
    world.run(1s);
    EXPECT_EQ(found, remote->bytes());
}

}  // namespace
}  // namespace dulm
