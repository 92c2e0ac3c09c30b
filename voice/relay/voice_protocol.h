#pragma once
#include <cstdint>

/// What watch and phone say to each other during a voice query. Both send data bundles; the watch's have a `Command` in their field `kind`,
/// the phone's a `Reply`.
///
///     watch   StartSearch  Audio … Audio   EndOfAudio                                     ExecuteAction
///     phone                  PartialText …      EndOfSpeech  FinalText  SearchResults                  ActionResult
namespace dulm::voice_protocol {

inline constexpr const char* voiceAction = "/w6/rpc";
inline constexpr const char* latencyAction = "/latency/rpc";

enum class Command : int32_t {
    StartTranscription = 1,
    Audio = 2,
    EndOfAudio = 3,
    Cancel = 4,
    StartSearch = 9,
    ClientDisconnect = 12,
    ExecuteAction = 15,
    StartLatencySession = 16,
    EndLatencySession = 17,
    OpenQueryOnPhone = 18,
    OpenUrlOnPhone = 19,
    DumpLatency = 27,
};

enum class Reply : int32_t {
    EndOfSpeech = 3,
    PartialText = 5,
    FinalText = 6,
    SearchResults = 7,
    Error = 8,
    ActionResult = 20,  // within half a minute
    FinalTranscription = 21,
};

enum class Error : int32_t { SessionFailed = 2, NoSpeech = 7 };
enum class ActionResult : int32_t { Succeeded = 1, Failed = 3 };

namespace field {
inline constexpr const char* kind = "1";
inline constexpr const char* audio = "2";
inline constexpr const char* stableText = "3";
inline constexpr const char* unstableText = "4";
inline constexpr const char* error = "5";
inline constexpr const char* searchResponse = "6";
inline constexpr const char* latencySessionId = "8";
inline constexpr const char* action = "10";
inline constexpr const char* url = "12";
inline constexpr const char* query = "13";
inline constexpr const char* requestId = "14";
inline constexpr const char* actionResult = "15";
inline constexpr const char* homeVersion = "16";
inline constexpr const char* alternatives = "results_recognition";
}  // namespace field

}  // namespace dulm::voice_protocol
