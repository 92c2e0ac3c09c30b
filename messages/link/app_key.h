#pragma once
#include "messages/link/app_key.proto.h"

namespace dulm {

// An app key names the application that owns a data item, an asset or a call: its package and the digest of the certificate that
// signed it, as 40 lower-case hexadecimal digits.

std::shared_ptr<BFZAppKeyProto> appKeyProto(std::string packageName, std::string signatureDigest);

std::shared_ptr<BFZAppKeyProto> appKeyProtoForHomeApp();     // the watch's home application; owns the phone's own data items
std::shared_ptr<BFZAppKeyProto> appKeyProtoForHvqCoreApp();  // the watch's platform services
std::shared_ptr<BFZAppKeyProto> appKeyProtoForFitApp();      // the watch's fitness application

std::string description(const BFZAppKeyProto& appKey);  // the package name
uint64_t hash(const BFZAppKeyProto& appKey);            // equal keys hash alike

/// Lets app keys come out of archives, those of earlier versions too. To be called when the program starts.
void allowAppKeysInArchives();

}  // namespace dulm
