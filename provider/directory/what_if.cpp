#include "provider/directory/what_if.h"

#include "platform/directory/pexa_uuid.h"

namespace Hostsvc {

using Kor::Pexa::Host::PexaWhatIfEvacDetail;
using Welmo::Ref;

Ref<Ardel::Array<std::string>> BuildUuidTextArray(const PEXAUUID* uuids, uint32_t count) {
    const Ref<Ardel::Array<std::string>> texts(new Ardel::Array<std::string>);
    for (uint32_t i = 0; i < count; ++i) texts->push_back(PexaUuidToText(uuids[i]));
    return texts;
}

Ref<PexaWhatIfEvacDetail> BuildWhatIfEvacDetail(const PexaWhatIfSection& section) {
    const Ref<PexaWhatIfEvacDetail> detail(new PexaWhatIfEvacDetail);
    detail->success = section.outcome == 1;
    if (section.outcome == 0) {
        detail->extraSpaceNeeded = static_cast<int64_t>(section.extraSpaceNeeded);
        detail->failedDueToInaccessibleObjects = section.failedForObjects == 1;
    } else {
        detail->bytesToSync = static_cast<int64_t>(section.bytesToSync);
        detail->inaccessibleObjects = BuildUuidTextArray(section.inaccessibleObjects, section.inaccessibleCount);
        detail->incompliantObjects = BuildUuidTextArray(section.incompliantObjects, section.incompliantCount);
    }
    return detail;
}

}  // namespace Hostsvc
