#include "net/base/log/net_log_file_writer.h"

#include <utility>

namespace net {

constexpr size_t kNetLogBytesPerWrite = 4096;

DictValue BuildBasicNetLogConstants() {
    DictValue errors;
#define NET_ERROR(name, code) errors.Set("ERR_" #name, code);
#include "net/base/net_error_list.inc"
#undef NET_ERROR

    DictValue constants;
    constants.Set("logFormatVersion", 1);
    constants.Set("logEventTypes", NetLog::GetEventTypesAsValue());
    constants.Set("logSourceType", NetLog::GetSourceTypesAsValue());
    constants.SetAtPath("logEventPhase.PHASE_NONE", int32_t(NetLogEventPhase::PHASE_NONE));
    constants.SetAtPath("logEventPhase.PHASE_BEGIN", int32_t(NetLogEventPhase::PHASE_BEGIN));
    constants.SetAtPath("logEventPhase.PHASE_END", int32_t(NetLogEventPhase::PHASE_END));
    constants.Set("netError", std::move(errors));
    return constants;
}

NetLogFileWriter::~NetLogFileWriter() {
    Detach();
    Close();
}

void NetLogFileWriter::BeginLog(NetLog& net_log, File file, std::optional<DictValue> constants, const NetLogStateSource* context) {
    Detach();
    Close();
    file_ = std::move(file);
    added_events_ = false;
    pending_ += "{\"constants\": ";
    Append(constants ? std::move(*constants) : BuildBasicNetLogConstants());
    pending_ += ",\n\"events\": [\n";
    if (context) context->AddEntriesForActiveObjects(*this, capture_level_);
    net_log.AttachObserver(this, capture_level_);
}

void NetLogFileWriter::OnAddEntry(const NetLogEntry& entry) {
    if (std::exchange(added_events_, true)) pending_ += ",\n";
    Append(entry.ToValue());
    if (pending_.size() >= kNetLogBytesPerWrite) WritePending();
}

void NetLogFileWriter::EndLog(const NetLogStateSource* context) {
    Detach();
    pending_ += "]";
    if (context) {
        pending_ += ",\"tabInfo\": ";
        Append(context->DescribeState());
        pending_ += "\n";
    }
    pending_ += "}";
    Close();
}

void NetLogFileWriter::Detach() {
    if (NetLog* net_log = GetNetLog()) net_log->DetachObserver(this);
}

void NetLogFileWriter::Append(DictValue value) {
    std::string json;
    WriteValueAsJSON(std::move(value), json);
    pending_ += json;
}

void NetLogFileWriter::WritePending() {
    if (file_.HasDescriptor()) file_.WriteAtCurrentPos(pending_.data(), int(pending_.size()));
    pending_.clear();
}

void NetLogFileWriter::Close() {
    WritePending();
    file_.Close();
}

}  // namespace net
