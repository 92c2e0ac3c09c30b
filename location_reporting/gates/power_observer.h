#pragma once
#include "location_reporting/records/power_reading.h"

namespace dulm {

/// Something that measures the battery.
class ULRPowerReader {
public:
    virtual ~ULRPowerReader() = default;
    /// "level" from 0 to 1, whether it is "charging", and the "timestamp" of that; none when it can't tell.
    virtual std::optional<Dictionary> powerReadingDictionary() = 0;
};

/// Asks the system. A full battery doesn't count as charging.
class ULRBasicPowerReader : public ULRPowerReader {
public:
    std::optional<Dictionary> powerReadingDictionary() override;
};

/// Where the collectors get the battery reading for a location. May be used on any thread.
class ULRPowerObserver : public NSObject {
public:
    /// A host application that can measure more exactly says how. Asked once, at the first reading; with null the basic reader serves.
    using ReaderFactory = std::function<std::unique_ptr<ULRPowerReader>()>;
    explicit ULRPowerObserver(ReaderFactory rawReader = {}) : rawReader_(std::move(rawReader)) {}

    std::shared_ptr<ULRPowerReading> powerReading();  // null when there is none
    static std::shared_ptr<ULRPowerReading> powerReadingFromDictionary(const Dictionary& dictionary);

private:
    const ReaderFactory rawReader_;
    Lock lock_;
    std::unique_ptr<ULRPowerReader> powerReader_;
};

}  // namespace dulm
