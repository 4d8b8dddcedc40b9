// Values and types as people and the log see them.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Ardel {

/// The C++ class of a schema name: "kor.pexa.host.DiskMapping" gives "Kor::Pexa::Host::DiskMapping".
std::string GetClassName(const TypeInfo& type);
/// The class that holds a value of this property, or this value: "Ardel::Array<std::string>".
std::string DescribeType(const PropertyInfo& property);
std::string DescribeClass(const Any& value);

/// Marked as secret, or a wrapped data key: whoever can unwrap it has the data.
bool IsConfidential(const PropertyInfo& property);

/// One line, "(kor.pexa.host.DiskMapping) {ssd = .., nonSsd = [..]}". What is confidential shows as "<secret>".
std::string FormatValue(const Any* value, bool skipUnset);

/// An argument of a log line: prints the value without its unset properties, and only when the line is written.
class SkipUnsetFormatter {
public:
    explicit SkipUnsetFormatter(const Any* value) : _value(value) {}
    friend std::string ToLogText(const SkipUnsetFormatter& formatter) { return FormatValue(formatter._value, true); }

private:
    const Any* _value;
};

}  // namespace Ardel
