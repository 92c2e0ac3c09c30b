/*
 * Gives NSS objects unique_ptr owners that call the matching release function, and passes bytes
 * between SECItem and string_view without copying. One template covers the functions that need
 * just the object; those with a second argument have structs of their own. The two conversions own
 * nothing, so the bytes must be kept alive elsewhere.
 */
#pragma once
#include <cert.h>
#include <certdb.h>
#include <keyhi.h>
#include <pk11pub.h>

#include <memory>

// Owners of what NSS hands out.

namespace net {

template <auto destroy>
struct NSSDestroyer {
    template <class T>
    void operator()(T* object) const {
        destroy(object);
    }
};
template <class T, auto destroy>
using NSSPointer = std::unique_ptr<T, NSSDestroyer<destroy>>;

struct FreeNSSArena {  // without zeroing it
    void operator()(PLArenaPool* arena) const { PORT_FreeArena(arena, PR_FALSE); }
};
// PR_TRUE frees the SECItem as well as its data, so this is for items that NSS allocated, not for
// those from NSSItemOver.
struct FreeNSSItem {
    void operator()(SECItem* item) const { SECITEM_FreeItem(item, PR_TRUE); }
};

using NSSArena = std::unique_ptr<PLArenaPool, FreeNSSArena>;
using NSSItem = std::unique_ptr<SECItem, FreeNSSItem>;
using NSSSlot = NSSPointer<PK11SlotInfo, PK11_FreeSlot>;
using NSSPrivateKey = NSSPointer<SECKEYPrivateKey, SECKEY_DestroyPrivateKey>;
using NSSPublicKey = NSSPointer<SECKEYPublicKey, SECKEY_DestroyPublicKey>;
using NSSPublicKeyInfo = NSSPointer<CERTSubjectPublicKeyInfo, SECKEY_DestroySubjectPublicKeyInfo>;
using NSSCertificate = NSSPointer<CERTCertificate, CERT_DestroyCertificate>;
using NSSCertificateList = NSSPointer<CERTCertList, CERT_DestroyCertList>;

inline NSSArena NewNSSArena() { return NSSArena(PORT_NewArena(DER_DEFAULT_CHUNKSIZE)); }

/// Refers to the bytes, which must outlive it.
inline SECItem NSSItemOver(std::string_view bytes, SECItemType type = siBuffer) {
    return {type, reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data())), unsigned(bytes.size())};
}
inline std::string_view BytesOfNSSItem(const SECItem& item) { return {reinterpret_cast<const char*>(item.data), item.len}; }

}  // namespace net
