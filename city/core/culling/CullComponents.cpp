/*
 * Ties the cull states to the tags that stand for them: which tags an entity gets, which terms a
 * query needs to find one state, and which states a list can have at all.
 */
#include "city/core/CullComponents.h"

#include "engine/entities/Query.h"

namespace city::CullComponentsExtension {

ComponentSet GetComponentSet(CullStateList list) {
    if (list == CullStateList::PreInit) {
        return ComponentSet::Of<CullStateBakingTag, CullStateComponent, InPermittedRangeTag, InViewOfCameraTag,
                                PreInitInCameraTag, CulledEventTag>();
    }
    return ComponentSet::Of<CullStateBakingTag, CullStateComponent, InPermittedRangeTag, InViewOfCameraTag, CulledEventTag>();
}

void InitStateQuery(QueryBase& query, CullState state, bool addViewOfCameraComponent) {
    query.AddTerm(TypeOf<CulledEventTag>(), TermKind::NotOn);
    // Nothing here rules out InViewOfCameraTag, so the close state also finds what is in view.
    if (state == CullState::CloseToCamera) query.AddTerm(TypeOf<InPermittedRangeTag>(), TermKind::On);
    if (state == CullState::PreInitInCamera) {
        query.AddTerm(TypeOf<PreInitInCameraTag>(), TermKind::Any, 0);
        query.AddTerm(TypeOf<InPermittedRangeTag>(), TermKind::Any, -1);
    }
    // Without the flag the query asks only that the entity is not culled.
    if (state == CullState::InViewOfCamera && addViewOfCameraComponent)
        query.AddTerm(TypeOf<InViewOfCameraTag>(), TermKind::On);
}

bool IsAvailable(CullState state, CullStateList list) {
    // PreInitInCameraTag is only in the PreInit set, so with another list no entity could reach
    // that state.
    return state == CullState::InViewOfCamera || state == CullState::CloseToCamera ||
           (state == CullState::PreInitInCamera && list == CullStateList::PreInit);
}

}  // namespace city::CullComponentsExtension
