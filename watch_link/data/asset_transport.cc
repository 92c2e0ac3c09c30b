/*
 * Sends an asset as an announcement followed by slices, and joins the slices of those that come
 * from the watch. A sent asset stays in outstandingSends_, and counts towards the busy state,
 * until the watch acknowledges it or forgetSend is called. A received one grows under the digest
 * of its announcement until the final slice; then it is checked, handed to the delegate and
 * acknowledged. fetched_ holds back repeated requests. The end of a link clears all of this but
 * the outstanding sends, which sendUnconfirmedAssets can then write again.
 */
#include "watch_link/data/asset_transport.h"

#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "messages/link/ack_asset.proto.h"
#include "messages/link/acl.proto.h"
#include "messages/link/fetch_asset.proto.h"
#include "messages/link/set_asset.proto.h"
#include "platform/text/strings_table.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t filePieceSize = 51200;
constexpr size_t smallAssetLimit = 32768, largeAssetLimit = 524288;
constexpr uint64_t busyLimit = 524288;              // bytes that the watch has not confirmed
constexpr size_t mostIncompleteBytes = 50'000'000;  // of assets from the watch, which live in the memory until they are whole
constexpr int32_t smallAssetQueueId = 5, assetQueueId = 6, largeAssetQueueId = 2, signalQueueId = 7;

// Sending

void BXRAssetTransport::onAssetAdded(const std::shared_ptr<BXRAsset>& asset, const BFZAppKeyProto& appKey) {
    if (!asset) return logError("onAssetAdded. Digest: %@, owner: %@, unable to load asset", nullptr, appKey.packageName());
    // The phone has the asset now. Should it go missing later, the watch can be asked for it
    // again.
    fetched_.erase(asset->digest());
    sendAssetWithDigest(asset->digest(), asset, appKey);
}

void BXRAssetTransport::sendAssetWithDigest(const std::string& digest, const std::shared_ptr<BXRAsset>& asset,
                                            const BFZAppKeyProto& owner) {
    // A digest that is already outstanding keeps its entry, so sending it twice doesn't count its
    // size twice.
    const auto [place, isNew] = outstandingSends_.try_emplace(digest);
    if (isNew) {
        place->second = {make<BFZSetAsset>(), asset};
        place->second.setAsset->setDigest(digest);
        updateOutstandingSendsTotalSizeTo(outstandingSendsTotalSize_ + asset->bytes().value_or(Data()).size());
    }
    auto readers = make<BFZAcl>();
    readers->appKeysArray().add(appKeyProto(owner.packageName(), owner.signatureDigest()));
    // Copies the two pointers, so the message and the asset live on even if the entry is erased
    // during the writing. The message itself is shared with the entry: the new readers also go
    // into later resends.
    const BXRSendSetAsset send = place->second;
    send.setAsset->setAcl(readers);
    sendAsset(send);
}

void BXRAssetTransport::sendAsset(const BXRSendSetAsset& send) {
    auto message = make<BFZMessage>();
    message->setSetAsset(send.setAsset);
    message->setHasFile(true);
    sendMessageWithAttachment(message, *send.asset);
}

// Both limits belong to the smaller class: 32768 bytes take queue 5 and 32769 take queue 6; 524288
// still take queue 6 and 524289 take queue 2.
static int32_t queueIdForAsset(size_t size) {
    return size > largeAssetLimit ? largeAssetQueueId : size > smallAssetLimit ? assetQueueId : smallAssetQueueId;
}

// Writes the announcement first and the slices after it on the same queue. The receiver can't
// place a slice whose announcement it doesn't know, as handleFilePiece shows for the other
// direction.
void BXRAssetTransport::sendMessageWithAttachment(const std::shared_ptr<BFZMessage>& message, const BXRAsset& asset) {
    const Data bytes = asset.bytes().value_or(Data());
    const int32_t queueId = message->hasSetAsset() ? queueIdForAsset(bytes.size()) : signalQueueId;
    messageWriter_->writeMessage(message, queueId, BXRMessageTypeAsset);

    // An empty asset has one empty slice: without any, the watch would wait for ever.
    const size_t count = std::max<size_t>((bytes.size() + filePieceSize - 1) / filePieceSize, asset.bytes() ? 1 : 0);
    // Counts the slices without the announcement: 120000 bytes make (120000 + 51199) / 51200 = 3.
    // A resend starts again from 0.
    assetDigestToAssetProgress_[asset.digest()] = {0, int32_t(count)};
    // Slices refer to the announcement by the digest of the whole message, not by that of the
    // asset. The message must therefore not change between here and its writing above.
    const std::string originDigest = digest(*message);
    for (size_t i = 0; i < count; ++i) {
        auto piece = make<BFZFilePiece>();
        piece->setOriginDigest(originDigest);
        // The last slice is cut short: 120000 bytes give 51200, 51200 and 17600.
        piece->setPayload(bytes.subdata(i * filePieceSize, filePieceSize));
        piece->setFinalPiece(i + 1 == count);
        if (piece->finalPiece()) piece->setFileDigest(asset.digest());
        auto wrapper = make<BFZMessage>();
        wrapper->setFilePiece(piece);
        // Noted before the slice is written, so that onMessageSent finds it even if the writer
        // reports it at once. Equal slices add an entry each.
        messageDigestToAssetDigest_.emplace(digest(*wrapper), asset.digest());
        messageWriter_->writeMessage(wrapper, queueId, BXRMessageTypeAsset);
    }
}

void BXRAssetTransport::sendUnconfirmedAssets() {
    // Goes through a copy, because a send may be forgotten while messages are written. The total
    // size stays as it is, since these sends are already counted.
    for (auto& [digest, send] : std::map(outstandingSends_)) sendAsset(send);
}

// Counts a slice that has gone out. Announcements, requests and acknowledgements have no entry
// here and are passed over.
void BXRAssetTransport::onMessageSent(const std::string& messageDigest) {
    const auto link = messageDigestToAssetDigest_.find(messageDigest);
    if (link == messageDigestToAssetDigest_.end()) return;
    const std::string digest = link->second;
    // Removes one entry, not all with this digest: two equal slices are reported by two calls, and
    // each has to count.
    messageDigestToAssetDigest_.erase(link);
    const auto progress = assetDigestToAssetProgress_.find(digest);
    if (progress == assetDigestToAssetProgress_.end()) return;
    auto& [sent, total] = progress->second;
    // With three slices the steps are 33.3, 66.7 and 100. Even 100 isn't reported as complete
    // here, as the watch has yet to confirm the asset.
    const double percentage = double(++sent) / total * 100;
    // sent and total refer into this entry and must not be used after it is erased.
    if (sent == total) assetDigestToAssetProgress_.erase(progress);
    reportProgress(digest, percentage, false);
}

// Reports completion even if the send has been forgotten before, for instance at a second
// acknowledgement.
void BXRAssetTransport::handleAckAsset(const std::string& digest) {
    forgetSend(digest);
    reportProgress(digest, 100, true);
}

void BXRAssetTransport::forgetSend(const std::string& digest) {
    const auto send = outstandingSends_.find(digest);
    // A digest that isn't outstanding must change nothing: the total is unsigned, and subtracting
    // a size twice could wrap it to a huge number.
    if (send == outstandingSends_.end()) return;
    // Read before the erasure, which may release the asset.
    const uint64_t size = send->second.asset->bytes().value_or(Data()).size();
    outstandingSends_.erase(send);
    updateOutstandingSendsTotalSizeTo(outstandingSendsTotalSize_ - size);
}

void BXRAssetTransport::reportProgress(const std::string& digest, double percentage, bool complete) {
    if (const auto listener = progressListener_.lock()) listener->onAssetProgressUpdateForDigest(digest, percentage, complete);
}

// How busy it is

bool BXRAssetTransport::tooManyAssetBytesBeingTransferred() const { return outstandingSendsTotalSize_ > busyLimit; }

// Listeners hear of a crossing of the limit and not of each change. Two assets of 300000 bytes
// make 600000, which is over 524288 and so busy; when one is confirmed, 300000 remain and the busy
// state ends. Exactly 524288 isn't busy yet.
void BXRAssetTransport::updateOutstandingSendsTotalSizeTo(uint64_t size) {
    const bool wasBusy = tooManyAssetBytesBeingTransferred();
    // Stored before the listeners are told, so one that calls tooManyAssetBytesBeingTransferred
    // gets the new answer.
    outstandingSendsTotalSize_ = size;
    const bool isBusy = tooManyAssetBytesBeingTransferred();
    if (isBusy == wasBusy) return;
    busyStateListeners_.tell([&](auto& listener) { listener.onAssetTransferBusyState(isBusy); });
}

// Asking for assets

void BXRAssetTransport::onAssetMissingForDataItem(const BXRDataItemRecord& record, const std::string& digest) {
    sendFetchAssetForAppKey(*record.appKey(), digest);
}

void BXRAssetTransport::sendFetchAssetForAppKey(const BFZAppKeyProto& appKey, const std::string& digest) {
    // The digest is in the set when it has been asked for already, or when makeRoom has given it
    // up. It leaves the set when the asset arrives or is added on the phone, when makeRoom drops
    // it to fetch it later, or in clearState.
    if (!fetched_.insert(digest).second) return;
    auto message = make<BFZMessage>();
    const auto fetch = message->fetchAsset();
    fetch->setPackageName(appKey.packageName());
    fetch->setSignatureDigest(appKey.signatureDigest());
    fetch->setDigest(digest);
    fetch->setPermissionCheck(false);
    messageWriter_->writeMessage(message, signalQueueId, BXRMessageTypeAssetSignal);
}

void BXRAssetTransport::sendAckAssetWithDigest(const std::string& digest) {
    auto message = make<BFZMessage>();
    message->ackAsset()->setDigest(digest);
    messageWriter_->writeMessage(message, signalQueueId, BXRMessageTypeAssetSignal);
}

// Receiving

void BXRAssetTransport::messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string&) {
    if (message->hasSetAsset()) return handleSetAsset(*message);
    if (message->hasFilePiece()) return handleFilePiece(*message->filePiece());
    if (message->hasFetchAsset()) return handleFetchAsset(message->fetchAsset()->digest());
    if (message->hasAckAsset()) return handleAckAsset(message->ackAsset()->digest());
}

void BXRAssetTransport::handleSetAsset(const BFZMessage& message) {
    if (!message.hasFile()) return logError("Received message.setAsset without a file. Ignoring.");
    // An equal announcement that comes again replaces the entry and its payload, so a repeated
    // transfer starts from nothing instead of adding to the old slices.
    messageDigestToReceivedAsset_[digest(message)] = {message.setAsset()->digest(), ""};
}

void BXRAssetTransport::handleFilePiece(const BFZFilePiece& piece) {
    const auto found = messageDigestToReceivedAsset_.find(piece.originDigest());
    if (found == messageDigestToReceivedAsset_.end())
        return logError("Received unknown filepiece for message digest: %@", piece.originDigest());
    found->second.payload += piece.payload().view();
    // The final slice needs no check for room, because its asset leaves the map at once.
    if (!piece.finalPiece()) return makeRoom();
    // Taken out of the map before the delegate is called, so the map no longer counts these bytes
    // whatever the delegate sets off.
    const BXRReceivedAsset received = std::move(found->second);
    messageDigestToReceivedAsset_.erase(found);
    receivedWholeAsset(received, piece.fileDigest());
    // Runs even if the asset was refused, since its room is free either way.
    fetchWhatHadNoRoom();
}

/// Whoever wants to send it was told to wait for it. Left where it is, it would come again at each opening of the link.
static void giveBugReportUp(const std::string& assetDigest) {
    const auto& items = BXRWearableService::sharedInstance().dataService();
    for (const auto& record : items->itemsOf({"/bugreport/bugreport"})) {
        const auto& assets = record->dataItem()->assets();
        // Bug reports that refer to other assets stay.
        if (std::none_of(assets.begin(), assets.end(), [&](auto& one) { return one.second->digest() == assetDigest; })) continue;
        (void)items->deleteDataItemWithAppKey(*record->appKey(), record->dataItem()->path());
        if (const auto user = serviceForProtocol<BXRLinkNotifications>())
            user->presentText(localizedStringForKey("BUGREPORT_TOO_LARGE", "The watch's bug report is too large for the phone."));
    }
}

/// The smallest gives way, and is asked for again when another one has ended. One that takes all the room alone would only come to the same
/// end, so nobody asks for it again on this link.
void BXRAssetTransport::makeRoom() {
    size_t incomplete = 0;
    auto smallest = messageDigestToReceivedAsset_.end();
    for (auto one = messageDigestToReceivedAsset_.begin(); one != messageDigestToReceivedAsset_.end(); ++one) {
        const size_t size = one->second.payload.size();
        incomplete += size;
        // An asset without payload yet is passed over, as dropping it would free nothing.
        if (size > 0 && (smallest == messageDigestToReceivedAsset_.end() || size < smallest->second.payload.size())) smallest = one;
    }
    // Beyond this line some payload isn't empty, so smallest points to an entry. A sum of exactly
    // the limit is still allowed.
    if (incomplete <= mostIncompleteBytes) return;
    const BXRReceivedAsset dropped = std::move(smallest->second);
    // Slices of this asset that still come find no entry, and are logged and ignored.
    messageDigestToReceivedAsset_.erase(smallest);
    logError("The watch sends more than the phone can hold; dropping asset %@", dropped.assetDigest);
    // Equal sizes mean that no other asset held any bytes. With one at 51 million alone, dropping
    // others couldn't have helped.
    if (dropped.payload.size() == incomplete) {
        // Put in even if nobody asked for it, so that sendFetchAssetForAppKey turns requests for
        // it down until clearState.
        fetched_.insert(dropped.assetDigest);
        giveBugReportUp(dropped.assetDigest);
        return fetchWhatHadNoRoom();
    }
    // Has to leave the set, or the later request for it would be turned down.
    fetched_.erase(dropped.assetDigest);
    someHadNoRoom_ = true;
}

void BXRAssetTransport::fetchWhatHadNoRoom() {
    const auto delegate = delegate_.lock();
    // The flag is cleared before the delegate is called, so a call that comes back here doesn't
    // ask a second time.
    if (std::exchange(someHadNoRoom_, false) && delegate) delegate->requestAllMissingAssets();
}

void BXRAssetTransport::receivedWholeAsset(const BXRReceivedAsset& received, const std::string& fileDigest) {
    const Data bytes(received.payload);
    // The digest is computed from the bytes themselves; the next check ties it to the announced
    // one. Unless both agree, nothing is stored or acknowledged.
    if (BXRUtil::computeDigest(bytes) != fileDigest) return logError("Asset computed digest does not match the received digest");
    if (received.assetDigest != fileDigest) return logError("SetAsset digest does not match the Filepiece file digest");
    fetched_.erase(fileDigest);
    const auto delegate = delegate_.lock();
    // Acknowledged after the delegate has kept it. If keeping fails, the watch gets no
    // confirmation.
    if (delegate && delegate->addAssetFromTransport(make<BXRAsset>(bytes, fileDigest))) sendAckAssetWithDigest(fileDigest);
}

void BXRAssetTransport::handleFetchAsset(const std::string& digest) {
    // It has been written and awaits confirmation, so a second copy would be wasted.
    if (hasOutstandingAssetTransferWithDigest(digest)) return;
    // The answer names the phone's home app as reader; the package in the request isn't consulted.
    const auto owner = appKeyProtoForHomeApp();
    const auto delegate = delegate_.lock();
    const auto asset = delegate ? delegate->assetForDigest(digest) : nullptr;
    if (!asset) return logError("Digest: %@, owner: %@, unable to find asset", digest, owner->packageName());
    sendAssetWithDigest(digest, asset, *owner);
}

// What the link's end leaves behind

void BXRAssetTransport::clearState() {
    // Must come before the delegate's requests, which sendFetchAssetForAppKey would otherwise turn
    // down as already made.
    fetched_.clear();
    someHadNoRoom_ = false;
    if (const auto delegate = delegate_.lock()) delegate->requestAllMissingAssets();
    messageDigestToReceivedAsset_.clear();
    assetDigestToAssetProgress_.clear();
    messageDigestToAssetDigest_.clear();
}

}  // namespace dulm
