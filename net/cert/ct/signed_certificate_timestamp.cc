/*
 * Writes a timestamp to a Pickle field by field and builds it again from there. No names or tags
 * are stored, so reader and writer must agree on the order and type of the fields; a change to one
 * needs the same change in the other.
 */
#include "net/cert/ct/signed_certificate_timestamp.h"

namespace net {

void SignedCertificateTimestamp::WriteToPickle(Pickle& pickle) const {
    pickle.WriteInt(version);
    pickle.WriteString(log_id);
    pickle.WriteInt64(timestamp.InMicroseconds());
    pickle.WriteString(extensions);
    pickle.WriteInt(hash_algorithm);
    pickle.WriteInt(signature_algorithm);
    pickle.WriteString(signature_data);
    pickle.WriteInt(origin);
    pickle.WriteString(log_description);
}

SignedCertificateTimestampRef SignedCertificateTimestamp::ReadFromPickle(PickleReader& reader) {
    SignedCertificateTimestamp sct;
    int64_t microseconds = 0;
    int32_t origin = 0;
    // The chain stops at the first field that can't be read, and the half-filled timestamp is then
    // dropped.
    const bool is_whole = reader.ReadInt(sct.version) && reader.ReadString(sct.log_id) && reader.ReadInt64(microseconds) &&
                          reader.ReadString(sct.extensions) && reader.ReadInt(sct.hash_algorithm) &&
                          reader.ReadInt(sct.signature_algorithm) && reader.ReadString(sct.signature_data) && reader.ReadInt(origin) &&
                          reader.ReadString(sct.log_description);
    if (!is_whole) return nullptr;
    sct.timestamp = Time::FromMicroseconds(microseconds);
    sct.origin = Origin(origin);
    return std::make_shared<SignedCertificateTimestamp>(std::move(sct));
}

}  // namespace net
