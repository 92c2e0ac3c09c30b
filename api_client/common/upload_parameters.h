#pragma once
#include "platform/storage/file_handle.h"
#include "platform/url/url.h"

namespace dulm {

/// Bytes to be sent with a call, in either client. A value.
struct UploadParameters {
    std::string MIMEType;
    // Where they come from: one of these.
    NSURL fileURL;
    std::optional<Data> data;
    std::shared_ptr<NSFileHandle> fileHandle;

    NSURL uploadLocationURL;            // of an upload that has begun; it goes on from `fileURL`
    bool shouldSendUploadOnly = false;  // without the call's JSON
    bool useBackgroundSession = false;

    uint64_t length() const;  // 0 when it can't be told
    Result<Data> bytes() const;
};

/// Gives a client's own parameters their makers.
template <class Own>
struct UploadParametersOf : UploadParameters {
    static Own uploadParametersWithData(Data data, std::string MIMEType) { return with(&Own::data, std::move(data), std::move(MIMEType)); }
    static Own uploadParametersWithFileURL(NSURL file, std::string MIMEType) { return with(&Own::fileURL, file, std::move(MIMEType)); }
    static Own uploadParametersWithFileHandle(std::shared_ptr<NSFileHandle> file, std::string MIMEType) {
        return with(&Own::fileHandle, std::move(file), std::move(MIMEType));
    }

private:
    template <class Member, class Source>
    static Own with(Member member, Source source, std::string MIMEType) {
        Own parameters;
        parameters.*member = std::move(source);
        parameters.MIMEType = std::move(MIMEType);
        parameters.useBackgroundSession = Own::makersUseBackgroundSession;
        return parameters;
    }
};

}  // namespace dulm
