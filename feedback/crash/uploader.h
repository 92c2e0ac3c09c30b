#pragma once
#include <optional>

#include "platform/base/result.h"

namespace dulm::quemba_shunwick {

/// Sends one crash report, once, and blocks meanwhile. Its minidump goes once the server has it, and is named "ERR" when that failed. One
/// that is missing, empty or larger than 2 MiB is dropped.
class Uploader {
public:
    /// Removes the file. None when it can't be read now, and stays; raises when it is something else.
    static std::optional<Dictionary> readConfigurationDataFromFile(const std::string& path);
    static std::optional<Uploader> withConfigFile(const std::string& path);
    static std::string clientID();  // the same for all reports of this installation

    explicit Uploader(const Dictionary& config);

    const Dictionary& parameters() const { return parameters_; }
    void addServerParameter(const Value& value, const std::string& key);  // is sent under this very name
    std::optional<Data> logFileData;                                      // goes with it, or alone

    void report();

private:
    std::string parameter(const char* key) const;
    std::string pathInDirectory(const std::string& name) const;
    void translateConfigurationData(const Dictionary& config);
    void readMinidumpData();
    std::map<std::string, std::string> urlParameterDictionary() const;
    void uploadData(const Data& data, const std::string& name) const;
    void handleNetworkResponse(const Result<Data>& answer) const;
    void logUploadWithID(const std::string& reportId) const;

    Dictionary parameters_, extraServerVars_;
    std::optional<Data> minidumpContents_;
};

}  // namespace dulm::quemba_shunwick
