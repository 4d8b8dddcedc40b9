/*
 * Computes the properties of a data class once, with their tags, and finds them by name. The list
 * runs from the topmost parent class down, while a second list of positions is sorted by name, so
 * that a search doesn't disturb the order of the properties.
 */
#include "platform/object_framework/soap_layout.h"

#include <algorithm>
#include <cstring>

namespace Ardel {

SoapTag::SoapTag(std::string_view elementName) {
    open.append("<").append(elementName).append(">");
    close.append("</").append(elementName).append(">");
}

SoapLayout::SoapLayout(const DataObjectType& type) {
    const Welmo::Ref<DynamicData> sample(type.Create());
    Add(sample->_GetClass());
    for (std::size_t i = 0; i < _properties.size(); i++) _byName.push_back(static_cast<int>(i));
    std::sort(_byName.begin(), _byName.end(), [this](int a, int b) {
        return std::strcmp(_properties[static_cast<std::size_t>(a)].info->name,
                           _properties[static_cast<std::size_t>(b)].info->name) < 0;
    });
}

void SoapLayout::Add(const DataClass& dataClass) {
    if (dataClass.parent != nullptr) Add(*dataClass.parent);
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const PropertyInfo& info = dataClass.record->properties[i];
        Type* type = Property{&info, dataClass.record, static_cast<int>(i)}.GetType();
        _properties.push_back({dataClass.members[i], &info, type, SoapTag(info.name)});
    }
}

// `expected` must not be negative but may lie past the end: after the last of 3 properties a
// caller passes 3, which goes straight to the binary search.
int SoapLayout::Find(const char* name, int expected) const {
    const auto nameAt = [this](int position) { return _properties[static_cast<std::size_t>(position)].info->name; };
    if (expected < static_cast<int>(_properties.size()) && std::strcmp(nameAt(expected), name) == 0) return expected;
    const auto found = std::lower_bound(_byName.begin(), _byName.end(), name, [&](int position, const char* wanted) {
        return std::strcmp(nameAt(position), wanted) < 0;
    });
    return found != _byName.end() && std::strcmp(nameAt(*found), name) == 0 ? *found : -1;
}

const SoapLayout& DataObjectType::GetSoapLayout() const {
    const SoapLayout* layout = _soapLayout.load(std::memory_order_acquire);
    if (layout != nullptr) return *layout;
    auto* created = new SoapLayout(*this);
    // If another thread stored its layout first, the exchange fails and puts that thread's pointer
    // into `layout`. This copy is then deleted, and both threads use the same one.
    if (_soapLayout.compare_exchange_strong(layout, created, std::memory_order_acq_rel)) return *created;
    delete created;
    return *layout;
}

}  // namespace Ardel
