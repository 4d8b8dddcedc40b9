// The objects of the cluster's directory, with how they are laid out.
#pragma once

#include <functional>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/object_configuration.h"

/// Gets an object's entry and its layout. False ends the walk.
using QuilmObjectVisitor = std::function<bool(const QUILMEntryHeader& entry, const PexaDobmNode& root)>;

/// Visits all objects of the host's first cluster, or only those that this host owns. One whose layout is damaged is
/// logged and passed over; `damaged` gets these. Returns what the walk failed with, or KELM_OK; it fails too while the
/// directory isn't ready.
KELM_ReturnStatus VisitQuilmObjects(bool ofThisHost, const QuilmObjectVisitor& visit,
                                    std::vector<PEXAUUID>* damaged = nullptr);
/// The same for one object, whoever owns it, or only if this host does. KELM_NOT_FOUND: there is none.
KELM_ReturnStatus VisitQuilmObject(const PEXAUUID& uuid, const QuilmObjectVisitor& visit, bool ofThisHost = false);
