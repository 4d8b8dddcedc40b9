#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/decommission.h"
#include "platform/runtime/log.h"
#include "platform/runtime/object.h"

namespace PexaQuilmUtil {

/// The process's handles for the directory client and the compliance library. There is only one instance, which the
/// first call of GetInstance() creates. It exists until the process exits.
class QuilmHandles : public Welmo::ObjectImpl {
public:
    /// Returns the instance. Thread-safe. Throws the SystemError fault if a library can't be opened, and tries again on
    /// the next call.
    static QuilmHandles* GetInstance();

    uint64_t GetComplianceHandle() const { return _complianceHandle; }
    const Welmo::Service::Logger& Log() const { return *_logger; }

private:
    QuilmHandles();
    ~QuilmHandles() override;

    static constexpr uint32_t kNoHandle = 0xffffffff;

    uint32_t _directoryHandle = kNoHandle;  // kNoHandle if other code was opening the client at the same time
    uint64_t _complianceHandle = 0;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

/// Gives access to the cluster directory. All code that uses the directory must first create a QuilmUtil on the stack.
/// The first one opens the directory client, which then stays open.
class QuilmUtil : public Welmo::ObjectImpl {
public:
    /// Throws the SystemError fault if the directory client or the compliance library can't be opened.
    QuilmUtil() : _handles(QuilmHandles::GetInstance()) {}
    ~QuilmUtil() override = default;

    /// Returns true if the object is accessible. Returns false and logs an error if this is unknown.
    bool IsObjectAccessible(const PEXAUUID& object) const;
    bool IsObjectDeleted(const PEXAUUID& object, const PEXAUUID& cluster) const;

    /// Predicts what would happen to data if this host or one of its disks were decommissioned. `uuid` identifies the
    /// host, the disk, or a single object to check. The caller must zero `result` before the call, and free its lists
    /// with WhatIfDecomDestroy().
    KELM_ReturnStatus WhatIfDecom(const PEXAUUID& uuid, PexaWhatIfResult& result) const;
    void WhatIfDecomDestroy(PexaWhatIfResult& result) const;

    uint64_t GetComplianceHandle() const { return _handles->GetComplianceHandle(); }

    using NamedObject = std::pair<std::string, std::string>;  // uuid and name
    /// Appends to `names` all objects that have a name directly below `parent`, which is the uuid of a datastore or an
    /// object. If the host is in no cluster, clears `names` instead. Throws the SystemError fault if the directory
    /// can't be read.
    void GetNuvkoNamesForParent(const PEXAUUID& parent, const PEXAUUID& cluster, std::vector<NamedObject>& names) const;

    // The next two functions identify a virtual machine by the path of its configuration file. There are two formats:
    // "[datastore] home/name.zelt" contains the datastore's name, and "[] /bvfs/volumes/identifier/home/name.zelt"
    // contains the identifier under which the datastore is mounted.

    /// Returns the name of the virtual machine's home directory. Throws the InvalidArgument fault if `vmId` is
    /// malformed, and the InvalidDatastore fault if the datastore's identifier isn't in `datastores`.
    std::string ResolveVmPath(const std::string& vmId, const std::vector<std::string>& datastores) const;
    /// Returns the uuid of the storage object that contains the virtual machine's files. The home directory is named
    /// after this uuid. Throws the InvalidArgument fault if it isn't, and the same faults as ResolveVmPath().
    PEXAUUID MapVmId(const std::string& vmId, const std::vector<std::string>& datastores) const;

private:
    QuilmHandles* const _handles;
};

}  // namespace PexaQuilmUtil
