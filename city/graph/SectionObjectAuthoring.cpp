#include "city/graph/SectionObjectAuthoring.h"

#include "city/road/IRelatedObjectProvider.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(SectionObjectAuthoring) {
    field("sectionObjectType", &SectionObjectAuthoring::sectionObjectType)
        .Help(
            "AttachToClosest: the nearest section. CreateNewIfNessesary: that of its own place. ProviderObject: that of the "
            "object which it belongs to. CustomObject: that of `customSectionObject`");
    field("includeChilds", &SectionObjectAuthoring::includeChilds);
    field("customSectionObject", &SectionObjectAuthoring::customSectionObject);
}

std::vector<Entity> EntitiesOfTree(Baker& baker, const SceneObject& root) {
    std::vector<Entity> entities;
    const auto add = [&](const auto& self, const SceneObject& object) -> void {
        if (const Entity entity = baker.Of(&object, Place::None)) entities.push_back(entity);
        for (const SceneObject* child : object.Children()) self(self, *child);
    };
    add(add, root);
    return entities;
}

BAKER(SectionObjectAuthoring) {
    const SceneObject* related = authoring.customSectionObject.Get();
    if (authoring.sectionObjectType == SectionObjectType::ProviderObject) {
        const auto* provider = authoring.Owner().Get<IRelatedObjectProvider>();
        related = provider ? provider->RelatedObject() : nullptr;
        if (!related) {
            Log::Error(
                "SectionObjectAuthoring. Object '{}' doesn't have a component that implements 'IRelatedObjectProvider', add "
                "implementation to any component and assign related scene section object",
                authoring.Name());
        }
    }

    SectionObjectBakingData data{.SectionObjectType = authoring.sectionObjectType,
                                 .RelatedObject = baker.Of(related, Place::None),
                                 .Position = authoring.Owner().Position()};
    if (authoring.includeChilds) data.ChildEntities = EntitiesOfTree(baker, authoring.Owner());
    else data.ChildEntities = {baker.Self(Place::None)};
    baker.Add(baker.Self(Place::None), data);
}

}  // namespace city
