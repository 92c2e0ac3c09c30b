#pragma once
#include "platform/base/format.h"
#include "platform/dispatch/process.h"
#include "platform/text/date_formatter.h"

namespace dulm {

/// The latest lines about the audio path, in memory. Any thread.
class PNTAudioDebugLog : public NSObject {
public:
    static PNTAudioDebugLog& sharedInstance() { return shared<PNTAudioDebugLog>(); }
    PNTAudioDebugLog() { dateFormatter_.setDateFormat("MM/dd/yyyy hh:mm:ss.SSS a"); }

    void logWithFile(std::string_view file, int line, const char* function, const std::string& message);
    std::string log();
    void clearLog();
    std::atomic<int32_t> maxBytes = 102'400;  // the oldest characters go first

private:
    NSDateFormatter dateFormatter_;
    Lock lock_;
    std::string log_;
};

/// The text of a debug line, and where it comes from, which the compiler fills in.
struct AudioDebugFormat {
    AudioDebugFormat(const char* f, const char* inFile = __builtin_FILE(), int atLine = __builtin_LINE(),
                     const char* calledFrom = __builtin_FUNCTION())
        : format(f), file(inFile), line(atLine), function(calledFrom) {}
    const char *format, *file;
    int line;
    const char* function;
};

template <class... A>
void logAudioDebug(const AudioDebugFormat& from, const A&... arguments) {
    PNTAudioDebugLog::sharedInstance().logWithFile(from.file, from.line, from.function, format(from.format, arguments...));
}

/// What one utterance sounded like and how it ended, for whoever looks into bad recognition. It reaches the disk when it is committed, as
/// files whose numbers go round, so that the last thirty utterances stay. Main thread.
class PNTAudioLog : public NSObject {
public:
    static int32_t nextLogNumber();
    static void resetCounter();

    explicit PNTAudioLog(std::string directory);
    double startTime = 0;  // the owner's

    template <class... A>
    void appendMetadata(const char* text, const A&... arguments) {
        appendLine(format(text, arguments...));
    }
    void appendAudioData(const Data& data) { appendData(data, audioKey); }
    void setAudioData(const Data& data);
    void appendData(const Data& data, const std::string& withKey);
    void commit();  // after it, nothing more is taken

private:
    static constexpr const char* audioKey = "audio";
    void appendLine(const std::string& message);

    const std::string directory_;
    NSDateFormatter dateFormatter_;
    std::vector<std::string> metadata_;
    std::map<std::string, std::string> streams_;
    bool isCommitted_ = false;
};

}  // namespace dulm
