/*
 * Works out which traffic groups a mask lets through. A mask takes the project's default, lists
 * the allowed groups, lists the forbidden ones or points to a custom group by index, and GetValue
 * turns each of these into one set of groups. The default and the custom groups come from a
 * settings asset that is loaded when first needed and then shared.
 */
#include "city/road/TrafficGroupMask.h"

#include "city/road/lanes/TrafficGroupMaskSettings.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"

namespace city {

std::span<const std::string_view> ChoicesOf(TrafficGroupType) {
    return detail::EnumNames<TrafficGroupType>(std::make_index_sequence<BitsOf(TrafficGroupType::RoadService) + 1>());
}

RECORD(TrafficGroupMask) {
    using enum TrafficGroupMask::MaskType;
    // Makes the conditions below, so that the editor shows the one field that GetValue reads for
    // the chosen type.
    const auto isOf = [](TrafficGroupMask::MaskType type) {
        return [type](const TrafficGroupMask& mask) { return mask.TrafficMaskGroup == type; };
    };
    field("TrafficMaskGroup", &TrafficGroupMask::TrafficMaskGroup);
    field("TrafficGroupAllowed", &TrafficGroupMask::TrafficGroupAllowed).ShowIf(isOf(Allowed));
    field("TrafficGroupForbidden", &TrafficGroupMask::TrafficGroupForbidden).ShowIf(isOf(Forbidden));
    field("GroupIndex", &TrafficGroupMask::GroupIndex).Range(0, 1000).ShowIf(isOf(CustomGroup));
}
RECORD(CustomGroupData) {
    field("GroupName", &CustomGroupData::GroupName);
    field("TrafficGroup", &CustomGroupData::TrafficGroup);
}
ASSET(TrafficGroupMaskSettings) {
    field("DefaultGroup", &TrafficGroupMaskSettings::DefaultGroup).Help("A sum of TrafficGroupType; -3: all but trams");
    field("CustomGroups", &TrafficGroupMaskSettings::CustomGroups);
}

// Forbidden gives the complement: with Tram forbidden the result is ~Tram, the value that
// DefaultGroup starts with.
TrafficGroupType TrafficGroupMask::GetValue() const {
    switch (TrafficMaskGroup) {
        case MaskType::Default:
            return TrafficGroupMaskSettings::GetDefault();
        case MaskType::Allowed:
            return TrafficGroupAllowed;
        case MaskType::Forbidden:
            return ~TrafficGroupForbidden;
        case MaskType::CustomGroup:
            return TrafficGroupMaskSettings::GetCustomGroup(GroupIndex);
    }
    // A type that has no case above lets no group through.
    return {};
}

TrafficGroupMask TrafficGroupMask::WithoutTrams() const {
    TrafficGroupMask mask = *this;
    mask.TrafficGroupAllowed &= ~TrafficGroupType::Tram;
    // A mask that comes to the same groups as a newly made one is replaced by that, so the two
    // also agree in the fields that GetValue doesn't read.
    return mask.GetValue() == TrafficGroupMask().GetValue() ? TrafficGroupMask() : mask;
}

TrafficGroupMask TrafficGroupMask::OfCars() {
    return {.TrafficMaskGroup = MaskType::Allowed,
            .TrafficGroupAllowed = TrafficGroupType::Default | TrafficGroupType::Taxi | TrafficGroupType::Police};
}

TrafficGroupMaskSettings* TrafficGroupMaskSettings::Get() {
    static PerPeer<Ref<TrafficGroupMaskSettings>> cached;
    Ref<TrafficGroupMaskSettings>& settings = *cached;
    constexpr auto path = "Orvane/TrafficGroupMaskSettings";
    // While there is no file, every call asks for it again, so one that is added later gets picked
    // up.
    if (!settings && Assets::Exists(path)) settings = Assets::Load<TrafficGroupMaskSettings>(path);
    return settings.Get();
}

TrafficGroupType TrafficGroupMaskSettings::GetDefault() {
    const auto* settings = Get();
    return settings ? settings->DefaultGroup : TrafficGroupType::Default;
}

// Checks the index for reading and writing alike. The pointer goes into the vector, so it must not
// be kept while groups are added or removed.
static CustomGroupData* FindGroup(TrafficGroupMaskSettings* settings, int index) {
    const bool exists = settings && index >= 0 && index < static_cast<int>(settings->CustomGroups.size());
    return exists ? &settings->CustomGroups[index] : nullptr;
}

TrafficGroupType TrafficGroupMaskSettings::GetCustomGroup(int groupIndex) {
    const CustomGroupData* group = FindGroup(Get(), groupIndex);
    return group ? group->TrafficGroup : GetDefault();
}

// An index without an entry is ignored. The change is made in the loaded settings; nothing is
// written to the file here.
void TrafficGroupMaskSettings::SetCustomGroup(int groupIndex, TrafficGroupType group) {
    if (CustomGroupData* present = FindGroup(Get(), groupIndex)) present->TrafficGroup = group;
}

// The names keep the order of CustomGroups, so the place of a name is the GroupIndex to store.
std::vector<std::string> TrafficGroupMaskSettings::GroupHeaders() {
    std::vector<std::string> names;
    if (const auto* settings = Get()) {
        for (const CustomGroupData& group : settings->CustomGroups) names.push_back(group.GroupName);
    }
    return names;
}

}  // namespace city
