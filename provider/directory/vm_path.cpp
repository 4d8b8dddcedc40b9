#include "provider/directory/vm_path.h"

#include <algorithm>
#include <boost/regex.hpp>

#include "platform/base_types/faults.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/files.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"

namespace PexaQuilmUtil {

std::string FindDatastore(const std::string& name) {
    if (name == "." || name == ".." || name.find('/') != std::string::npos) return "";
    return Welmo::System::ReadLink(std::string(kVolumes) + name).value_or("");
}

std::string QuilmUtil::ResolveVmPath(const std::string& vmId, const std::vector<std::string>& datastores) const {
    static const auto& byName = *new boost::regex(R"(^\[([^\]]*)\][\s]*([^/\s]*)/.*\.zelt$)");
    static const auto& byVolume = *new boost::regex(R"(^\[\][^/]*/bvfs/volumes/([^/]*)/([^/]*)/.*\.zelt$)");
    const bool hasVolume = vmId.starts_with("[]");
    boost::smatch match;
    if (!boost::regex_search(vmId, match, hasVolume ? byVolume : byName, boost::match_single_line) ||
        match.length(2) == 0) {
        _handles->Log().Log(Welmo::LEVEL_ERROR, "Error parsing vmID path: %1", vmId);
        Ardel::ThrowInvalidArgument("Malformed VMID: '" + vmId + "'");
    }
    const std::string given = match[1];
    const std::string datastore = hasVolume ? given : FindDatastore(given);
    if (!hasVolume && !datastore.empty())
        _handles->Log().Log(Welmo::LEVEL_INFO, "pexaDatastore real path: %1", datastore);
    if (std::ranges::find(datastores, datastore) != datastores.end()) return match[2];

    const std::string name = hasVolume ? std::string(kVolumes) + given : given;
    _handles->Log().Log(Welmo::LEVEL_ERROR, "Error looking up datastore by %1: %2", hasVolume ? "URL" : "name", name);
    throw Kor::Fault::InvalidDatastore::Exception(nullptr, name);
}

PEXAUUID QuilmUtil::MapVmId(const std::string& vmId, const std::vector<std::string>& datastores) const {
    const std::string home = ResolveVmPath(vmId, datastores);
    PEXAUUID object;
    if (!PexaUuidFromText(home, object)) {
        _handles->Log().Log(Welmo::LEVEL_ERROR, "Error parsing home directory '%1'", home);
        Ardel::ThrowInvalidArgument("Invalid VMID: " + vmId);
    }
    _handles->Log().Log(Welmo::LEVEL_INFO, "Complete: Mapped VMID '%1' --> '%2'", vmId, FormatUuidLogArg(&object));
    return object;
}

}  // namespace PexaQuilmUtil
