// An object that has a value for every kind of property.
#pragma once

#include <string>

#include "platform/object_framework/testing/sample.h"

namespace Sample {

Welmo::Ref<Tag> MakeTag(const std::string& key, Ardel::Any* value = nullptr);
Welmo::Ref<Ardel::MoRef> MakePainterRef(const std::string& id);

/// Every property is set, to something that a careless copier, writer or reader would change.
Welmo::Ref<Derived> MakeFull();

}  // namespace Sample
