/*
 * Puts a phone, a watch and the hosts they talk to into one simulation, so that a test can drive
 * the watch face code from end to end. The watch and the phone each run as a process on the same
 * engine and meet through the same simulated air, while the phone's requests go to the simulated
 * hosts. The watch starts before the phone, and five seconds pass before the test gets control.
 * The home folder and the hosts outlast a killed phone, so the next one finds the files left
 * behind; a restarted watch gets new stores instead.
 */
#pragma once
#include "foundation/config/file_paths.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "simulator/services/testing/reach.h"
#include "simulator/services/watch_packages.h"
#include "simulator/watch/apps/apps.h"
#include "simulator/watch/apps/faces.h"
#include "simulator/watch/bundle.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_faces/model/store.h"
#include "watch_faces/watch_faces.h"
#include "watch_link/wearable_service.h"

namespace dulm {

/// A phone that can be killed and started again, connected to a simulated watch, with the simulated services as its network.
class FacesWorld : public Witness {
public:
    enum Watch { WithFaces, Bare };  // a bare watch only keeps items and takes assets

    explicit FacesWorld(Watch kind = WithFaces, uint64_t seed = 1) : Witness(seed), engine(seed), kind_(kind) {
        startWatch();
        startPhone();
        run(5s);
    }
    // The watch's objects have to be released on its own queue, so the destructor does this
    // explicitly instead of leaving it to the order of the members.
    ~FacesWorld() {
        endWatch();
        phone_.reset();
    }

    /// The trouble is there from the first request on.
    void killAndRestartPhone(const std::function<void(ScriptedServer&)>& trouble = {}) {
        phone_->kill();
        phone_.reset();
        startPhone(trouble);
    }
    /// It has forgotten all.
    void restartWatch() {
        endWatch();
        startWatch();
    }
    // Time in the simulation moves through the phone's process, so there must be a running phone.
    void run(Duration duration) { phone_->run(duration); }
    bool runUntil(const std::function<bool()>& holds, Duration atMost = 60s) { return phone_->run(atMost, holds); }
    void setWatchInReach(bool inReach) { air->setReachable("watch-radio", inReach); }
    /// And gives the phone time to hear of it.
    void atWatch(std::function<void(watch::DataStore&)> act) {
        // The store is looked up when the job runs on the watch's queue, not when it is queued.
        // The caller waits only by letting simulated time pass.
        watch_->queue->async([this, act = std::move(act)] { act(*watchsStore); });
        run(2s);
    }

    void host(const std::string& path, std::string bytes) { hosts.get<services::WatchPackages>()->put(path, std::move(bytes)); }
    /// The addresses with that text that the running phone has asked for.
    std::vector<std::string> fetched(std::string_view part) {
        std::vector<std::string> addresses;
        // A repeated request is listed again and the order is kept, so a test can count the
        // requests before and after a deed.
        for (const auto& heard : network->heard())
            if (heard.url.find(part) != std::string::npos) addresses.push_back(heard.url);
        return addresses;
    }
    Result<BXRWatchFaceStore::Packages> askStore() {
        std::optional<Result<BXRWatchFaceStore::Packages>> answer;
        BXRWatchFaceStore::sharedInstance().fetchHostedWatchFaceMetaDataWithCompletionHandler([&](auto& packages) { answer = packages; });
        runUntil([&] { return answer.has_value(); }, 1h);
        // Without an answer within a simulated hour, this throws and the test ends here.
        return answer.value();
    }
    std::vector<std::string> libraryFiles(std::string_view prefix) {
        auto names = *NSFileManager::defaultManager().list(BXRFilePaths::filePaths().libraryDir());
        std::erase_if(names, [&](const std::string& name) { return !name.starts_with(prefix); });
        return names;
    }

    Simulation engine;
    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    services::Services hosts;
    ScriptedServer* network = nullptr;
    std::shared_ptr<RecordedLog> log;
    std::shared_ptr<watch::DataStore> watchsStore;
    std::shared_ptr<watch::Faces> watchsFaces;

private:
    // The radio is set first in the new process, and the stores and faces are in place before the
    // watch starts. For a bare watch `watchsFaces` stays null.
    void startWatch() {
        watchProcess_ = Process::launch(engine, "watch", [this] {
            BluetoothRadio::setCurrent(air->radio("watch-radio"));
            watch_ = make<watch::Watch>("watch");
            watchsStore = make<watch::DataStore>(watch_);
            if (kind_ == WithFaces) watch::install(watchsFaces = make<watch::Faces>(watchsStore), *watch_, *watchsStore);
            watch_->start();
        });
    }
    void endWatch() {
        // This waits until the objects are gone; only then may the process that they live in be
        // dropped.
        watchProcess_->main->sync([this] {
            watchsFaces = nullptr;
            watchsStore = nullptr;
            watch_ = nullptr;
        });
        watchProcess_ = nullptr;
    }
    void startPhone(const std::function<void(ScriptedServer&)>& trouble = {}) {
        phone_.emplace(engine, "phone");
        // Each start installs a new log and a new network, so what the former phone logged or
        // asked for must be read before a restart.
        log = RecordedLog::install();
        NSFileManager::defaultManager().setHomeFolder(home_.path);
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        network = &services::reach(hosts);
        if (trouble) trouble(*network);
        startWatchFaces();
        BXRWearableService::sharedInstance().initializeIfNecessary();
    }

    // Kept so that a restarted watch is of the same kind as the first.
    const Watch kind_;
    TemporaryFolder home_;
    std::unique_ptr<Process> watchProcess_;
    std::shared_ptr<watch::Watch> watch_;
    std::optional<Process> phone_;
};

}  // namespace dulm
