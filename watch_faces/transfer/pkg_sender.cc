/*
 * Turns an order to install or remove a package into a data item at a path made from the package's
 * name, and hands it to the mirrored items. The payload is built from the inside out: the
 * package's own bundle, one keyed by its name, then the outer one with status, digest, stamp and
 * permissions. The item stored at that path also serves as memory: the stamp and digest of an
 * earlier order are read back from it.
 */
#include "watch_faces/transfer/pkg_sender.h"

#include "platform/base/format.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// Used for writing and for reading back from the stored item, so the two can't drift apart.
constexpr const char* fingerprintField = "fingerprint";
constexpr const char* forceInstallTimestampField = "last_force_install_timestamp";

/// A reset of the phone may have forgotten the watch's version, and a watch doesn't tell it twice.
bool BXRPkgSender::watchSupportsCompressedPkgs() {
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.reloadWatchInfo();
    return settings.homePKGMelviquOrHigher();
}

std::string BXRPkgSender::buildPkgPathWithPackageName(const std::string& packageName) {
    return addressOfPhonesItem("/package_manager/package/" + packageName);
}

// The item's payload

static BXRDataBundleUtil::Bundle buildWearableDataBundle(const BXRPkgInfo& info) {
    auto bundle = make<BFZDataBundle>();
    // Index 0 refers to the asset that sendPkgInfo attaches. A removal attaches none, so it names
    // none.
    if (info.status == BXRPkgStatusInstall) bundle->fieldArray().add(BXRDataBundleUtil::buildAssetIndexFieldWithName("pkg", 0));
    // Only names the format: the bytes go as the caller gave them.
    if (BXRPkgSender::watchSupportsCompressedPkgs())
        bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("compression_alg", "xz"));
    return bundle;
}

static BXRDataBundleUtil::Bundle buildWearablesDataBundle(const BXRPkgInfo& info) {
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildDataBundleFieldWithName(info.packageName, *buildWearableDataBundle(info)));
    return bundle;
}

static BXRDataBundleUtil::Bundle buildPkgDataBundleWithPkgInfo(const BXRPkgInfo& info) {
    using Util = BXRDataBundleUtil;
    const auto fingerprint = Util::buildStringFieldWithName(fingerprintField, info.fingerprint.value_or(""));
    // Takes the empty string out again, so that the field keeps its string type but carries no
    // value.
    if (!info.fingerprint) valueOf(*fingerprint)->setHasValueString(false);
    auto bundle = make<BFZDataBundle>();
    // The order of the fields shows in the payload's bytes, which the test compares one for one.
    bundle->setFieldArray({Util::buildIntFieldWithName("status", info.status), fingerprint,
                           Util::buildLongFieldWithName(forceInstallTimestampField, info.forceInstallTimestamp),
                           Util::buildStringArrayListFieldWithName("host_granted_permissions", info.hostGrantedPermissions),
                           Util::buildStringArrayListFieldWithName("host_ungranted_permissions", info.hostUngrantedPermissions),
                           Util::buildDataBundleFieldWithName("wearables", *buildWearablesDataBundle(info))});
    return bundle;
}

// Sending

Result<> BXRPkgSender::sendPkgWithPermissions(const std::vector<std::string>& permissions, const std::string& packageName,
                                              const Data& pkgData, bool forceInstall, bool forceSend) {
    // The stamp is worked out before sendPkgInfo runs: with `forceSend` that deletes the stored
    // item, and a later lookup would find no earlier stamp and take the present time.
    return sendPkgInfo({.packageName = packageName,
                        .fingerprint = BXRUtil::computeDigest(pkgData),
                        .forceInstallTimestamp = getForceInstallTimestampForPackageName(packageName, forceInstall),
                        .hostGrantedPermissions = permissions,
                        .pkgData = pkgData},
                       forceSend);
}

Result<> BXRPkgSender::uninstallPkg(const std::string& packageName) {
    // Takes the place of the install item, at the same path, with no fingerprint and a stamp of 0.
    return sendPkgInfo({.packageName = packageName, .status = BXRPkgStatusUninstall}, false);
}

static BXRDataBundleUtil::Bundle storedPkgDataBundle(const std::string& packageName) {
    const auto& data = BXRWearableService::sharedInstance().dataService();
    // Without a data service the answer is the same as for a package with no item, and a new order
    // gets the present time as its stamp.
    if (!data) return nullptr;
    const auto item = data->dataItemWithAppKey(*appKeyProtoForHomeApp(), BXRPkgSender::buildPkgPathWithPackageName(packageName), false);
    return item ? item->dataBundle() : nullptr;
}

BXRPkgSender::Ordered BXRPkgSender::orderedForPackageName(const std::string& packageName) {
    const auto stored = storedPkgDataBundle(packageName);
    if (!stored) return {};
    return {valueInBundle(*stored, fingerprintField)->valueString(), valueInBundle(*stored, forceInstallTimestampField)->valueLong()};
}

int64_t BXRPkgSender::getForceInstallTimestampForPackageName(const std::string& packageName, bool forceInstall) const {
    const auto earlier = forceInstall ? nullptr : storedPkgDataBundle(packageName);
    // Cut to whole seconds before the multiplication: 2.9 gives 2000, not 2900.
    return earlier ? valueInBundle(*earlier, forceInstallTimestampField)->valueLong() : int64_t(Date::now().since1970()) * 1000;
}

Result<> BXRPkgSender::sendPkgInfo(const BXRPkgInfo& info, bool forceSend) {
    const auto item = make<BXRDataItemInternal>(buildPkgPathWithPackageName(info.packageName));
    item->setData(buildPkgDataBundleWithPkgInfo(info)->data());
    if (info.status == BXRPkgStatusInstall) BXRDataBundleUtil::addAssetData(info.pkgData, *item);
    if (const auto data = BXRWearableService::sharedInstance().dataService(); data && forceSend) {
        // Must come before the write, since the same bytes written over the old item wouldn't
        // travel again. If the deletion fails, nothing new is written.
        if (auto deleted = data->deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), item->path()); !deleted) return deleted;
        data->performGarbageCollection();
    }
    mirrorItem(item);
    return mirroredItemIsWritten(item->path());
}

}  // namespace dulm
