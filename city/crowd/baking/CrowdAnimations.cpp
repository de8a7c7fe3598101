/*
 * Describes the data from which a crowd is made, field by field, and answers the lookups in it. A
 * CrowdRecipe ties the rest together: its collection says which animations exist, and its clips
 * say what is baked for them. The two meet by GUID or, where a clip has none, by the name that
 * AnimationName returns.
 */
#include "city/crowd/CrowdAnimations.h"

#include "city/crowd/AnimationTables.h"
#include "city/crowd/graph/AnimatorGraph.h"
#include "engine/animation/AnimatorController.h"
#include "engine/scene/Describe.h"

namespace city {

using CollectionEntry = AnimationCollectionContainer::AnimationData;

RECORD(CollectionEntry) {
    using T = CollectionEntry;
    field("Name", &T::Name);
    field("UniqueAnimation", &T::UniqueAnimation).Help("It has several instances, and whoever plays it takes one");
    field("AllowDuplicate", &T::AllowDuplicate).ShowIf("UniqueAnimation").Help("Any instance is picked, and none taken");
    field("InstanceCount", &T::InstanceCount).Range(0, 1000).ShowIf("UniqueAnimation");
    field("AnimationType", &T::AnimationType).Help("A skin may lack one that is optional");
    field("Guid", &T::Guid).Help("Any text that no other animation has. It stays when the name changes");
}
// The order of the list counts. The clips of a skin follow it, the optional ones last, so moving
// an entry can change the index of its clip.
ASSET(AnimationCollectionContainer) { field("animations", &AnimationCollectionContainer::animations); }

RECORD(ClipData) {
    field("Clip", &ClipData::Clip);
    field("HasCustomFrameRate", &ClipData::HasCustomFrameRate);
    field("CustomFrameRate", &ClipData::CustomFrameRate).Range(1, 60).ShowIf("HasCustomFrameRate");
    field("Interpolate", &ClipData::Interpolate).Help("Off: it jumps from frame to frame");
    field("Offset", &ClipData::Offset).Unit("m").Help("By which the whole person is moved");
    field("CustomAnimationName", &ClipData::CustomAnimationName).Help("None: the name of the clip");
    field("Guid", &ClipData::Guid).Help("Of its animation. None: that is found by name");
}
ASSET(TemplateClipDataContainer) {
    field("frameRate", &TemplateClipDataContainer::frameRate).Range(1, 60).Help("Of the clips that have none of their own");
    field("clips", &TemplateClipDataContainer::clips);
}

// PedestrianSkins::Build passes the animations, states and graph on to components of its object,
// while the rigController goes to the Animator of each rig.
ASSET(CrowdRecipe) {
    field("people", &CrowdRecipe::people).Help("A folder of the content: each PersonRecipe in it is a skin");
    field("animations", &CrowdRecipe::animations);
    field("clips", &CrowdRecipe::clips).Help("What is baked for them");
    field("states", &CrowdRecipe::states).Help("Which animation shows what a pedestrian does");
    field("graph", &CrowdRecipe::graph).Help("Which animation follows which on a crowd skin");
    field("rigController", &CrowdRecipe::rigController).Help("The same on a classic rig");
}

// A custom name wins. Without one it is the name of the clip, and with neither the result is an
// empty string, as a missing clip is not touched.
std::string ClipData::AnimationName() const { return CustomAnimationName.empty() && Clip ? Clip->Name() : CustomAnimationName; }

const CollectionEntry* AnimationCollectionContainer::GetAnimation(int index) const {
    // std::ssize is signed, so an index of -1 is compared as it stands and gives null, as does one
    // equal to the size. The pointer leads into the vector and does not outlive a change of its
    // length.
    return index >= 0 && index < std::ssize(animations) ? &animations[index] : nullptr;
}

const CollectionEntry* AnimationCollectionContainer::GetAnimation(std::string_view guid) const {
    const auto found = std::ranges::find(animations, guid, &AnimationData::Guid);
    // An empty GUID gives null even if an entry has an empty one too, or entries without a GUID
    // would be taken for a match. Of several with the same GUID, the first is returned.
    return guid.empty() || found == animations.end() ? nullptr : &*found;
}

}  // namespace city
