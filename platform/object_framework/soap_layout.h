// What writing a data object as text and reading it back need to know of its type, worked out once.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/object_framework/data_object.h"
#include "platform/object_framework/type.h"

namespace Ardel {

/// Objects and arrays may stand in one another this deep; writing and reading more raises a runtime fault.
inline constexpr int kMaxSoapDepth = 100;

/// An element's name, and both its tags as they are written when there is no attribute.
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
    /// Raises a runtime fault that names the first property type that isn't registered.
    explicit SoapLayout(const DataObjectType& type);

    /// Inherited ones first.
    const std::vector<SoapProperty>& Properties() const { return _properties; }
    /// The position of the property, which is looked for at the expected one first; -1 when there is none.
    int Find(const char* name, int expected) const;

private:
    void Add(const DataClass& dataClass);

    std::vector<SoapProperty> _properties;
    std::vector<int> _byName;
};

}  // namespace Ardel
