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

/// The process's open handles of the directory client and the compliance library. There is one such object, made by the
/// first accessor and kept to the process's end.
class QuilmHandles : public Welmo::ObjectImpl {
public:
    /// From any thread. Throws the system-error fault when a library cannot be opened; the next call tries again.
    static QuilmHandles* GetInstance();

    uint64_t GetComplianceHandle() const { return _complianceHandle; }
    const Welmo::Service::Logger& Log() const { return *_logger; }

private:
    QuilmHandles();
    ~QuilmHandles() override;

    static constexpr uint32_t kNotOurs = 0xffffffff;

    uint32_t _directoryHandle = kNotOurs;  // stays so when somebody else is just opening the library
    uint64_t _complianceHandle = 0;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

/// Whoever uses the directory holds one on the stack: the first one opens the directory client, which stays open.
class QuilmUtil : public Welmo::ObjectImpl {
public:
    /// Throws as QuilmHandles::GetInstance does.
    QuilmUtil() : _handles(QuilmHandles::GetInstance()) {}
    ~QuilmUtil() override = default;

    /// False also when the library cannot tell, which is logged.
    bool IsObjectAccessible(const PEXAUUID& object) const;
    bool IsObjectDeleted(const PEXAUUID& object, const PEXAUUID& cluster) const;

    /// What would happen if this host, or a disk of it, were taken out of service: to all its data, or to one object.
    /// The result comes in zeroed, and its lists are freed through WhatIfDecomDestroy.
    KELM_ReturnStatus WhatIfDecom(const PEXAUUID& uuid, PexaWhatIfResult& result) const;
    void WhatIfDecomDestroy(PexaWhatIfResult& result) const;

    uint64_t GetComplianceHandle() const { return _handles->GetComplianceHandle(); }

    using NamedObject = std::pair<std::string, std::string>;  // uuid, name
    /// Appends the objects that have a name directly below the parent; leaves none on a host in no cluster. Throws the
    /// system-error fault when the directory cannot be read.
    void GetNuvkoNamesForParent(const PEXAUUID& parent, const PEXAUUID& cluster, std::vector<NamedObject>& names) const;

    // Machines are named by their configuration file: "[datastore] home/name.zelt", or with the path under which the
    // datastore is mounted, "[] /bvfs/volumes/identifier/home/name.zelt".

    /// The machine's home directory. Throws the invalid-argument fault when it is named otherwise, and the
    /// invalid-datastore fault unless it lies on a datastore with one of these identifiers.
    std::string ResolveVmPath(const std::string& vmId, const std::vector<std::string>& datastores) const;
    /// The object that the machine's files are in, which its home directory is named after. Throws the invalid-argument
    /// fault also when that is no uuid.
    PEXAUUID MapVmId(const std::string& vmId, const std::vector<std::string>& datastores) const;

private:
    QuilmHandles* const _handles;
};

}  // namespace PexaQuilmUtil
