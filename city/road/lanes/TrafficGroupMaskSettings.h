#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Assets.h"

#include <string>
#include <vector>

namespace city {

struct CustomGroupData {
    std::string GroupName;
    TrafficGroupType TrafficGroup = TrafficGroupType::Default;
    friend bool operator==(const CustomGroupData&, const CustomGroupData&) = default;
};

// The traffic groups of the whole project: content/Orvane/TrafficGroupMaskSettings.asset, read when first asked for.
class TrafficGroupMaskSettings : public SettingsAsset {
public:
    TrafficGroupType DefaultGroup = ~TrafficGroupType::Tram;
    std::vector<CustomGroupData> CustomGroups = {
        {"Default", TrafficGroupType::Default},
        {"Parking", TrafficGroupType::Default | TrafficGroupType::Taxi | TrafficGroupType::Police},
    };

    static TrafficGroupMaskSettings* Get();  // null while there is no such file
    // Without settings both answer TrafficGroupType::Default.
    static TrafficGroupType GetDefault();
    static TrafficGroupType GetCustomGroup(int groupIndex);  // the default group when there is no such entry
    static void SetCustomGroup(int groupIndex, TrafficGroupType group);
    static std::vector<std::string> GroupHeaders();
};

}  // namespace city
