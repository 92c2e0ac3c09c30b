#include "feedback/crash/reporter.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <sys/stat.h>

#include <fstream>

#include "feedback/crash/dump/live_task.h"
#include "feedback/crash/dump/minidump_generator.h"
#include "feedback/crash/exception_handler.h"
#include "feedback/crash/keys.h"
#include "feedback/crash/report_config.h"
#include "feedback/crash/uploader.h"
#include "foundation/logging/log.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/process_info.h"
#include "platform/system/uncaught_exception.h"
#include "platform/url/url.h"

namespace dulm::quemba_shunwick {

constexpr size_t masterRegionBytes = 64, reporterRegionBytes = 4096;
constexpr double leftoversLastSeconds = 24 * 3600;  // for whoever wants to look at one

/// By a clock that nobody sets: when the program starts, the phone may not know yet what day it is. A crash may ask it.
static int64_t secondsSinceBoot() {
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    return now.tv_sec;
}

/// All that a crash needs, in memory that the crash can't have spoilt.
class ReporterInstance {
public:
    ReporterInstance(ProtectedRegion& home, ProtectedRegion& tableRegion)
        : home(home), tableRegion(tableRegion), table(*tableRegion.create<FixedStringTable>()) {}

    std::string value(const char* key) const { return table.get(key) ? table.get(key) : ""; }
    ReportConfigWriter::Moment moment(int64_t since1970) const { return {since1970, secondsSinceBoot() - began}; }

    ProtectedRegion& home;
    const ProtectedRegion& tableRegion;
    FixedStringTable& table;
    const int64_t began = secondsSinceBoot();
    MachExceptionHandler* handler = nullptr;
    ReportConfigWriter configWriter;
};

static_assert(sizeof(ReporterInstance) + sizeof(MachExceptionHandler) <= reporterRegionBytes);
static_assert(2 * sizeof(ProtectedRegion) <= masterRegionBytes);

static void destroyHandlerOf(ReporterInstance& reporter) {
    if (!reporter.handler) return;
    const ProtectedRegion::Opened opened(reporter.home);
    std::destroy_at(std::exchange(reporter.handler, nullptr));
}

namespace {
/// The regions of one reporter. They outlast its release, since another thread may still hold its handle.
class ReporterMemory {
public:
    ReporterMemory()
        : tableRegion_(master_.create<ProtectedRegion>(sizeof(FixedStringTable))),
          reporterRegion_(master_.create<ProtectedRegion>(reporterRegionBytes)) {
        if (master_.isValid() && tableRegion_->isValid() && reporterRegion_->isValid())
            reporter = reporterRegion_->create<ReporterInstance>(*reporterRegion_, *tableRegion_);
    }
    ~ReporterMemory() {
        if (reporter) destroyHandlerOf(*reporter);
        if (!master_.isValid()) return;
        std::destroy_at(tableRegion_);
        std::destroy_at(reporterRegion_);
    }
    void protect() const {
        for (const ProtectedRegion* region : std::array<const ProtectedRegion*, 3>{&master_, tableRegion_, reporterRegion_})
            region->protect();
    }

    ReporterInstance* reporter = nullptr;  // null when the kernel had no memory

private:
    ProtectedRegion master_{masterRegionBytes};  // holds the other two
    ProtectedRegion* const tableRegion_;
    ProtectedRegion* const reporterRegion_;
};

struct Reporters : NSObject {
    Lock tableLock;  // never taken after a crash: its holder may be the one that has crashed
    std::list<ReporterMemory> memories;
    std::atomic<ReporterInstance*> current = nullptr;
};
}  // namespace

// At a crash

static bool writeConfigOfMinidump(const char* directory, const char* minidumpId, void* context, bool succeeded) {
    auto* reporter = static_cast<ReporterInstance*>(context);
    return reporter && succeeded &&
           reporter->configWriter.writeFile(directory, minidumpId, reporter->table, reporter->moment(time(nullptr)));
}

/// Nothing has been unwound when nobody catches an exception: below the handlers' own frames lies the place that threw it.
static std::vector<uint64_t> returnAddressesOfThrow() {
    void* frames[128];
    std::vector<uint64_t> addresses;
    for (void* frame : std::span(frames, size_t(backtrace(frames, std::size(frames))))) {
        addresses.push_back(reinterpret_cast<uintptr_t>(frame));
        Dl_info place{};
        if (dladdr(static_cast<char*>(frame) - 1, &place) && place.dli_sname && std::string_view(place.dli_sname) == "__cxa_throw")
            addresses.clear();
    }
    return addresses;
}

static void OnUncaughtException(const NSException& exception) {
    NSSetUncaughtExceptionHandler(nullptr);
    ReporterInstance* reporter = shared<Reporters>().current;
    if (!reporter) return;

    const std::string directory = reporter->value(shunwick_keys::minidumpLocation);
    const MinidumpName name(directory);
    const auto addresses = returnAddressesOfThrow();
    {
        const LiveTask task(LiveTask::gatherFacts(), LiveTask::currentThread());
        IosExceptionMinidumpGenerator(task, LiveTask::currentThread(), addresses).write(name.path.data());
    }

    FixedStringTable table = reporter->table;
    const std::string prefix = shunwick_keys::serverParameterPrefix;
    table.set(prefix + "type", "exception");
    table.set(prefix + "exceptionName", exception.name());
    table.set(prefix + "exceptionReason", exception.reason());
    const auto moment = reporter->moment(int64_t(Date::now().since1970()));
    ReportConfigWriter().writeFile(directory.c_str(), name.id.data(), table, moment);
    ShunwickRelease(reporter);  // the abort that follows is no second crash
}

// Making one

static std::optional<std::string> configuredText(const Value& configuration, const char* key) {
    const Value& value = configuration[key];
    if (value.isNull()) return std::nullopt;
    if (!value.getIf<std::string>()) throw NSException(NSException::invalidArgument, format("%@ is no text", key));
    return value.string();
}

static std::string defaultReportDirectory() {
    auto& files = NSFileManager::defaultManager();
    const std::string directory = pathAppending(files.cachesFolder(), "Shunwick");
    if (!files.exists(directory) && files.makeFolder(directory)) chmod(directory.c_str(), 0750);
    return directory;
}

/// False when something that a report needs is missing.
static bool fillTable(FixedStringTable& table, const Value& configuration) {
    namespace keys = shunwick_keys;
    const auto text = [&](const char* key) { return configuredText(configuration, key); };
    const std::string product = text(keys::product).value_or(text("CFBundleName").value_or(""));
    const std::string url = text(keys::url).value_or("");
    std::string version = text(keys::version).value_or("");
    if (version.empty()) version = text("CFBundleVersion").value_or("");
    if (product.empty() || version.empty() || url.empty()) return false;

    auto directory = environmentVariable(keys::minidumpLocation);
    if (!directory) directory = text(keys::minidumpLocation);
    if (!directory) directory = defaultReportDirectory();

    if (directory->size() >= sizeof(FixedStringTable::Text))
        logError("No crash will be reported, for the reports' folder has a path of more than %d bytes: %@",
                 int(sizeof(FixedStringTable::Text)) - 1, *directory);

    table.set(keys::serverType, text(keys::serverType));
    table.set(keys::productDisplay, text(keys::productDisplay).value_or(text("CFBundleDisplayName").value_or(product)));
    table.set(keys::product, product);
    table.set(keys::version, version);
    table.set(keys::url, url);
    table.set(keys::vendor, text(keys::vendor).value_or("Vendor not specified"));
    table.set(keys::minidumpLocation, directory);
    table.set(keys::processStartTime, std::to_string(int64_t(Date::now().since1970())));
    const Value& parameters = configuration[keys::serverParameters];
    if (const auto* named = parameters.getIf<Dictionary>())
        for (const auto& entry : *named)
            table.set(keys::serverParameterPrefix + entry.first, configuredText(parameters, entry.first.c_str()));
    return true;
}

static bool isWatchedByDebuggerOrChecker() {
    if (Process::current().engine.simulated()) return false;  // a seed goes the same way under a debugger
    if (dlsym(RTLD_DEFAULT, "__sanitizer_print_stack_trace")) return true;
    constexpr std::string_view tracer = "TracerPid:";
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(tracer)) return integerFromText(line.substr(tracer.size())) != 0;
    return false;
}

static void installHandlers(ReporterInstance& reporter) {
    if (ShunwickStandsAside()) return;
    if (!Process::current().engine.simulated()) {
        const MachExceptionHandler::Callbacks callbacks{.minidumpWritten = writeConfigOfMinidump, .context = &reporter};
        reporter.handler =
            reporter.home.create<MachExceptionHandler>(reporter.home, reporter.value(shunwick_keys::minidumpLocation), callbacks, true);
    }
    NSSetUncaughtExceptionHandler(OnUncaughtException);
}

static ReporterInstance* createReporter(const Dictionary& configuration) {
    std::list<ReporterMemory> memory(1);
    ReporterInstance* reporter = memory.front().reporter;
    if (!reporter || !fillTable(reporter->table, configuration)) return nullptr;
    installHandlers(*reporter);
    memory.front().protect();
    auto& reporters = shared<Reporters>();
    reporters.memories.splice(reporters.memories.end(), memory);
    return reporters.current = reporter;
}

// Reports that wait

static void changeServerParameter(ReporterInstance& reporter, const std::string& key, const std::optional<std::string>& value) {
    std::lock_guard guard(shared<Reporters>().tableLock);
    const ProtectedRegion::Opened opened(reporter.tableRegion);
    reporter.table.set(shunwick_keys::serverParameterPrefix + key, value);
}

static std::vector<std::string> pendingReportNames(const ReporterInstance& reporter) {
    auto names = NSFileManager::defaultManager().list(reporter.value(shunwick_keys::minidumpLocation)).valueOr({});
    std::erase_if(names, [](const std::string& name) { return !name.starts_with(reportConfigPrefix); });
    return names;
}

/// Dumps that were written by halves, or that the server didn't get, hold pieces of memory in the clear. While reports wait, any may be
/// theirs.
static void removeOldLeftovers(const ReporterInstance& reporter) {
    auto& files = NSFileManager::defaultManager();
    const std::string directory = reporter.value(shunwick_keys::minidumpLocation);
    if (!pendingReportNames(reporter).empty()) return;
    for (const std::string& name : files.list(directory).valueOr({})) {
        const std::string path = pathAppending(directory, name);
        const auto attributes = files.attributes(path);
        if (name.ends_with(".dmp") && attributes && isTimeAgain(attributes->modified, leftoversLastSeconds))
            std::ignore = files.remove(path);
    }
}

static bool isThereButCantBeRead(const std::string& path) {
    const auto file = NSFileHandle::open(path, NSFileHandle::Open::Reading);
    const NSError error = file ? (*file)->read(1).error() : file.error();
    return error && error.code() != NSFileManager::ReadNoSuchFile;
}

static std::optional<Dictionary> takeNextReport(const ReporterInstance& reporter) {
    const std::string directory = reporter.value(shunwick_keys::minidumpLocation);
    std::optional<Dictionary> configuration;
    for (auto names = pendingReportNames(reporter); !configuration && !names.empty(); names.pop_back()) {
        const std::string id = names.back().substr(std::string_view(reportConfigPrefix).size());
        if (isThereButCantBeRead(pathAppending(directory, id + ".dmp"))) continue;  // a try would cost the report
        configuration = Uploader::readConfigurationDataFromFile(pathAppending(directory, names.back()));
    }
    if (!configuration) return std::nullopt;

    // Whatever the file says, it gets no other file read, written or removed than those of this reporter.
    (*configuration)[shunwick_keys::minidumpDirectory] = directory;
    Value& url = (*configuration)[shunwick_keys::url];
    if (NSURL::fromString(url.string()).isFileURL()) url = reporter.value(shunwick_keys::url);
    return configuration;
}

static void uploadReport(const Dictionary& serverParameters, const std::optional<Dictionary>& configuration) {
    if (!configuration) return;
    Uploader uploader(*configuration);
    for (const auto& [key, value] : serverParameters) uploader.addServerParameter(value, key);
    uploader.report();
}

/// Whatever goes wrong in a crash reporter must not become a crash.
template <class Work>
static auto guarded(Work work, const char* function = __builtin_FUNCTION()) -> decltype(work()) {
    try {
        return work();
    } catch (const std::exception&) {
        std::fprintf(stderr, "%s() : error\n", function);
        return decltype(work())();
    }
}

}  // namespace dulm::quemba_shunwick

namespace dulm {

using quemba_shunwick::guarded;

bool ShunwickStandsAside() {
    constexpr const char* ignoreDebugger = "SHUNWICK_IGNORE_DEBUGGER";
    if (NSUserDefaults::standardUserDefaults().boolForKey(ignoreDebugger)) return false;
    return integerFromText(environmentVariable(ignoreDebugger).value_or("")) == 0 && quemba_shunwick::isWatchedByDebuggerOrChecker();
}

ShunwickRef ShunwickCreate(const Dictionary& configuration) {
    const ShunwickRef ref = guarded([&] { return quemba_shunwick::createReporter(configuration); });
    if (ref) guarded([&] { quemba_shunwick::removeOldLeftovers(*ref); });
    return ref;
}

void ShunwickRelease(ShunwickRef ref) {
    if (!ref) return;
    guarded([&] {
        NSSetUncaughtExceptionHandler(nullptr);
        shared<quemba_shunwick::Reporters>().current = nullptr;
        destroyHandlerOf(*ref);
    });
}

void ShunwickSetKeyValue(ShunwickRef ref, const std::string& key, const std::optional<std::string>& value) {
    if (ref) guarded([&] { changeServerParameter(*ref, key, value); });
}

void ShunwickRemoveKeyValue(ShunwickRef ref, const std::string& key) {
    if (ref) guarded([&] { changeServerParameter(*ref, key, std::nullopt); });
}

int ShunwickGetCrashReportCount(ShunwickRef ref) {
    return ref ? guarded([&] { return int(pendingReportNames(*ref).size()); }) : 0;
}

std::optional<Dictionary> ShunwickGetNextReportConfiguration(ShunwickRef ref) {
    return ref ? guarded([&] { return takeNextReport(*ref); }) : std::nullopt;
}

void ShunwickUploadReportWithParametersAndConfiguration(ShunwickRef ref, const Dictionary& serverParameters,
                                                        const std::optional<Dictionary>& configuration) {
    if (ref) guarded([&] { quemba_shunwick::uploadReport(serverParameters, configuration); });
}

void ShunwickUploadNextReportWithParameters(ShunwickRef ref, const Dictionary& serverParameters) {
    if (ref) guarded([&] { quemba_shunwick::uploadReport(serverParameters, takeNextReport(*ref)); });
}

}  // namespace dulm
