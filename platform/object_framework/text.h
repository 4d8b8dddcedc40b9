// Formats values and types as text, for people and logs.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Ardel {

/// Returns the name of the C++ class that belongs to a type. For example, "kor.pexa.host.DiskMapping" becomes
/// "Kor::Pexa::Host::DiskMapping".
std::string GetClassName(const TypeInfo& type);
/// Returns the name of the C++ class of a property's values, for example "Ardel::Array<std::string>".
std::string DescribeType(const PropertyInfo& property);
/// Returns the name of the value's C++ class, for example "Ardel::Array<std::string>".
std::string DescribeClass(const Any& value);

/// Returns true if the property must not be logged, because it is marked as secret or contains a wrapped data key.
bool IsConfidential(const PropertyInfo& property);

/// Returns a value as text, for example "(kor.pexa.host.DiskMapping) {ssd = .., nonSsd = [..]}". If `skipUnset` is
/// true, unset properties are omitted. Confidential properties are shown as "<secret>".
std::string FormatValue(const Any* value, bool skipUnset);

/// Formats a value for a log message, without its unset properties. The text is created only if the message is written
/// to the log. The value must exist until then.
class SkipUnsetFormatter {
public:
    explicit SkipUnsetFormatter(const Any* value) : _value(value) {}
    friend std::string ToLogText(const SkipUnsetFormatter& formatter) { return FormatValue(formatter._value, true); }

private:
    const Any* _value;
};

}  // namespace Ardel
