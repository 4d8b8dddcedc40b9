#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"

namespace Welmo::System {

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kMinute = 60 * kSecond;
constexpr int64_t kDay = 1440 * kMinute;
// Larger years are rejected early. A 64-bit number of microseconds can't represent them.
constexpr int64_t kMaxYear = 300'000;

/// A date in the Gregorian calendar, which is also used for times before its introduction. The functions below
/// calculate with years that begin in March, so that the leap day is the last day of a year.
struct Date {
    int64_t year;
    int64_t month;
    int64_t day;
};

int64_t DaysSince1970(const Date& date) {
    const int64_t year = date.month > 2 ? date.year : date.year - 1;
    const int64_t era = (year >= 0 ? year : year - 399) / 400;
    const int64_t yearOfEra = year - era * 400;
    const int64_t dayOfYear = (153 * (date.month > 2 ? date.month - 3 : date.month + 9) + 2) / 5 + date.day - 1;
    return era * 146'097 + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear - 719'468;
}

Date DateOf(int64_t daysSince1970) {
    const int64_t days = daysSince1970 + 719'468;
    const int64_t era = (days >= 0 ? days : days - 146'096) / 146'097;
    const int64_t dayOfEra = days - era * 146'097;
    const int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36'524 - dayOfEra / 146'096) / 365;
    const int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const int64_t monthFromMarch = (5 * dayOfYear + 2) / 153;
    const int64_t month = monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9;
    return {yearOfEra + era * 400 + (month <= 2 ? 1 : 0), month, dayOfYear - (153 * monthFromMarch + 2) / 5 + 1};
}

/// Reads a string from left to right. If a part is missing or wrong, IsGood() returns false from then on.
class Reader {
public:
    explicit Reader(std::string_view text) : _text(text) {}

    bool IsGood() const { return _isGood; }
    bool Skip(char character) {
        if (!_text.starts_with(character)) return false;
        _text.remove_prefix(1);
        return true;
    }
    void Expect(char character) { _isGood &= Skip(character); }
    void ExpectEnd() { _isGood &= _text.empty(); }
    int64_t Number(size_t minDigits, size_t maxDigits, int64_t max) {
        const std::string_view digits = Digits();
        int64_t value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        _isGood &= digits.size() >= minDigits && digits.size() <= maxDigits && value <= max;
        return _isGood ? value : 0;
    }
    /// Reads the digits of a decimal fraction, and returns it in millionths.
    int64_t Fraction() {
        const std::string_view digits = Digits();
        _isGood &= !digits.empty();
        int64_t value = 0;
        for (size_t i = 0; i < 6; ++i) value = value * 10 + (i < digits.size() ? digits[i] - '0' : 0);
        return value;
    }

private:
    std::string_view Digits() {
        const std::string_view digits = _text.substr(0, _text.find_first_not_of("0123456789"));
        _text.remove_prefix(digits.size());
        return digits;
    }

    std::string_view _text;
    bool _isGood = true;
};

/// Returns false if the text isn't a valid date and time, or if 64 bits of microseconds can't represent it.
bool Parse(std::string_view text, int64_t& utcMicros, int32_t& offsetMinutes) {
    Reader reader(text);
    const bool isNegative = reader.Skip('-');
    Date date{};
    date.year = reader.Number(4, 6, kMaxYear) * (isNegative ? -1 : 1);
    reader.Expect('-');
    date.month = reader.Number(2, 2, 12);
    reader.Expect('-');
    date.day = reader.Number(2, 2, 31);
    reader.Expect('T');
    int64_t ofDay = reader.Number(2, 2, 23) * 60 * kMinute;
    reader.Expect(':');
    ofDay += reader.Number(2, 2, 59) * kMinute;
    reader.Expect(':');
    ofDay += reader.Number(2, 2, 59) * kSecond;
    if (reader.Skip('.')) ofDay += reader.Fraction();
    offsetMinutes = 0;
    const bool isEast = reader.Skip('+');
    if (isEast || reader.Skip('-')) {
        const int64_t hours = reader.Number(2, 2, 14);
        reader.Expect(':');
        offsetMinutes = static_cast<int32_t>(hours * 60 + reader.Number(2, 2, 59)) * (isEast ? 1 : -1);
    } else {
        reader.Skip('Z');
    }
    reader.ExpectEnd();
    if (!reader.IsGood() || date.month == 0) return false;

    const int64_t days = DaysSince1970(date);
    // For a day that doesn't exist, such as February 30, DateOf() returns another day.
    if (DateOf(days).day != date.day) return false;
    ofDay -= offsetMinutes * kMinute;
    // For days before 1970, use the end of the day instead of its start. Otherwise, the multiplication would overflow
    // for the earliest times that 64 bits can represent.
    const int64_t whole = days < 0 ? days + 1 : days;
    const int64_t rest = days < 0 ? ofDay - kDay : ofDay;
    return !__builtin_mul_overflow(whole, kDay, &utcMicros) && !__builtin_add_overflow(utcMicros, rest, &utcMicros);
}

}  // namespace

DateTime::DateTime(std::string_view text) {
    if (!Parse(text, _utcMicros, _offsetMinutes)) throw Exception("Not a date and time: \"" + std::string(text) + "\"");
}

std::string DateTime::ToString() const {
    int64_t days = _utcMicros / kDay;
    int64_t ofDay = _utcMicros % kDay + _offsetMinutes * kMinute;
    while (ofDay < 0) ofDay += kDay, --days;
    while (ofDay >= kDay) ofDay -= kDay, ++days;
    const Date date = DateOf(days);

    std::array<char, 40> text{};
    std::snprintf(text.data(), text.size(), "%s%04lld-%02d-%02dT%02d:%02d:%02d", date.year < 0 ? "-" : "",
                  std::llabs(date.year), static_cast<int>(date.month), static_cast<int>(date.day),
                  static_cast<int>(ofDay / (60 * kMinute)), static_cast<int>(ofDay / kMinute % 60),
                  static_cast<int>(ofDay / kSecond % 60));
    std::string result = text.data();
    if (const int micros = static_cast<int>(ofDay % kSecond); micros != 0) {
        std::snprintf(text.data(), text.size(), ".%06d", micros);
        result += text.data();
    }
    if (_offsetMinutes == 0) return result + "Z";
    const int size = std::abs(_offsetMinutes);
    std::snprintf(text.data(), text.size(), "%c%02d:%02d", _offsetMinutes < 0 ? '-' : '+', size / 60, size % 60);
    return result + text.data();
}

}  // namespace Welmo::System
