#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

namespace Welmo {

/// A value that may be missing. In memory, the value comes first, then a flag of one byte that says whether it is set.
/// Unset() only clears the flag, so GetValue() still returns the old value.
template <class T>
class Optional {
public:
    Optional() = default;
    Optional(T value) : _value(std::move(value)), _isSet(true) {}  // NOLINT(google-explicit-constructor)

    bool IsSet() const { return _isSet; }
    const T& GetValue() const { return _value; }
    T GetValueOr(const T& other) const { return _isSet ? _value : other; }
    void SetValue(T value) {
        _value = std::move(value);
        _isSet = true;
    }
    void Unset() { _isSet = false; }

    /// Deleted, because `if (option)` would look like a test of an Optional<bool>'s value.
    explicit operator bool() const = delete;
    bool operator==(const Optional& other) const {
        return _isSet == other._isSet && (!_isSet || _value == other._value);
    }

private:
    T _value{};
    bool _isSet = false;
};

/// An optional bool in a single byte: 0 is false, 1 is true, and -1 means that no value is set.
template <>
class Optional<bool> {
public:
    Optional() = default;
    Optional(bool value) : _state(value ? 1 : 0) {}  // NOLINT(google-explicit-constructor)

    bool IsSet() const { return _state >= 0; }
    /// Returns false if no value is set.
    bool GetValue() const { return _state > 0; }
    bool GetValueOr(bool other) const { return IsSet() ? _state > 0 : other; }
    void SetValue(bool value) { _state = value ? 1 : 0; }
    void Unset() { _state = -1; }

    explicit operator bool() const = delete;
    bool operator==(const Optional& other) const { return _state == other._state; }

private:
    std::int8_t _state = -1;
};

static_assert(sizeof(Optional<bool>) == 1 && sizeof(Optional<int>) == 8 && sizeof(Optional<long>) == 16);
static_assert(std::is_trivially_copyable_v<Optional<bool>> && std::is_trivially_copyable_v<Optional<long>>);

}  // namespace Welmo
