// Describes how objects of a class are written as SOAP text and read back. The description is computed once for each
// class.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/object_framework/data_object.h"
#include "platform/object_framework/type.h"

namespace Ardel {

/// The maximum nesting depth of objects and arrays in a SOAP text. Writing or reading a deeper text throws a
/// RuntimeFault.
inline constexpr int kMaxSoapDepth = 100;

/// The start tag and the end tag of an XML element without attributes.
struct SoapTag {
    explicit SoapTag(std::string_view elementName);
    std::string_view GetName() const { return std::string_view(open).substr(1, open.size() - 2); }

    std::string open;
    std::string close;
};

struct SoapProperty {
    MemberInfo member;
    const PropertyInfo* info;
    Type* type;
    SoapTag tag;
};

class SoapLayout {
public:
    /// Throws a RuntimeFault if the type of a property isn't registered. The fault names the type.
    explicit SoapLayout(const DataObjectType& type);

    /// Returns all properties, inherited ones first.
    const std::vector<SoapProperty>& Properties() const { return _properties; }
    /// Returns the position of the property with this name, or -1 if there is none. Checks the position `expected`
    /// first, which saves a search if the properties come in their usual order.
    int Find(const char* name, int expected) const;

private:
    void Add(const DataClass& dataClass);

    std::vector<SoapProperty> _properties;
    std::vector<int> _byName;
};

}  // namespace Ardel
