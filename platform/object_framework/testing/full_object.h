// Data objects for tests.
#pragma once

#include <string>

#include "platform/object_framework/testing/sample.h"

namespace Sample {

Welmo::Ref<Tag> MakeTag(const std::string& key, Ardel::Any* value = nullptr);
Welmo::Ref<Ardel::MoRef> MakePainterRef(const std::string& id);

/// Returns an object in which every property is set. Many values are unusual, such as special characters and extreme
/// numbers, to reveal mistakes in the code that copies, writes or reads them.
Welmo::Ref<Derived> MakeFull();

}  // namespace Sample
