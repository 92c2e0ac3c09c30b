#pragma once
#include <string>
#include <vector>

#include "platform/base/data.h"
#include "platform/base/object.h"
#include "platform/base/text.h"

namespace dulm {

// What both roles of Bluetooth Low Energy share: one side holds a table of services and their characteristics, the other
// reads, writes and subscribes. Numbers are those of the Bluetooth specification, or of the phone's system where it has its
// own.

/// A 128-bit identifier, as text; the case of its letters doesn't count.
class CBUUID {
public:
    CBUUID() = default;
    CBUUID(std::string_view text) : text_(lowercaseAscii(text)) {}
    CBUUID(const char* text) : CBUUID(std::string_view(text)) {}
    const std::string& string() const { return text_; }
    friend bool operator==(const CBUUID&, const CBUUID&) = default;
    friend auto operator<=>(const CBUUID&, const CBUUID&) = default;

private:
    std::string text_;
};

enum class CBManagerState { Unknown = 0, Resetting = 1, Unsupported = 2, Unauthorized = 3, PoweredOff = 4, PoweredOn = 5 };

enum CBCharacteristicProperties : unsigned {
    CBCharacteristicPropertyRead = 0x02,
    CBCharacteristicPropertyWriteWithoutResponse = 0x04,
    CBCharacteristicPropertyWrite = 0x08,
    CBCharacteristicPropertyNotify = 0x10,
    CBCharacteristicPropertyNotifyEncryptionRequired = 0x100,
};

enum CBAttributePermissions : unsigned {
    CBAttributePermissionsReadable = 0x01,
    CBAttributePermissionsWriteable = 0x02,
    CBAttributePermissionsReadEncryptionRequired = 0x04,
    CBAttributePermissionsWriteEncryptionRequired = 0x08,
};

enum class CBATTError {
    Success = 0x00,
    InvalidHandle = 0x01,
    ReadNotPermitted = 0x02,
    WriteNotPermitted = 0x03,
    InvalidOffset = 0x07,
    UnlikelyError = 0x0e
};

}  // namespace dulm
