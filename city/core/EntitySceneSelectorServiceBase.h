#pragma once

#include "city/core/SimpleFactoryBase.h"
#include "city/core/WorldInteractView.h"
#include "engine/entities/EntityManager.h"
#include "engine/scene/Event.h"

#include <map>
#include <memory>

namespace city {

// Puts buttons and markers into the world, so that a player can pick something. While a caller has listed entries it shows
// these; otherwise it offers every entity that the derived service names.
class EntitySceneSelectorServiceBase : public SimpleFactoryBase<WorldInteractView> {
public:
    static constexpr std::string_view DefaultKey = "DefaultButtons";
    static constexpr std::string_view Caption = "Select";

    // The caller may keep an entry and move it. Its button follows.
    struct SceneEntityData {
        int BindingID = 0;  // an entity's index, or any number; there is one button for each
        Vec3 Position{0, 0, 0};
        Quat Rotation{1, 0, 0, 0};
        std::function<void()> OnClick;
        std::string Text{Caption};      // on its button
        Ref<WorldInteractView> Button;  // set by the service
    };
    using Entries = std::vector<std::shared_ptr<SceneEntityData>>;

    bool draw = false;  // off: buttons stay as they are, but none outlives its entity
    bool drawSceneMesh = true;
    std::string sceneMesh = "Sphere";
    std::string defaultMaterial, selectedMaterial;  // the second is for SelectedEntity, and for entries while that is none
    Vec3 meshOffset{0, 0, 0};
    int meshLayer = 0;

    Entity SelectedEntity;
    Event<Entity> OnEntitySelected;

    void Initialize() { Populate(); }
    // In place of those that the key had. An entry whose id has a button already is left out.
    void SetSelectedEntities(const Entries& entries, std::string_view key = DefaultKey);
    void ClearSelectedEntities(std::string_view key = DefaultKey);
    void ClearAll();  // all entries; the buttons of entities stay

    // What a frame does while `draw` is on. Without an action, a click on an entity raises OnEntitySelected.
    void ShowAll(const std::function<void(Entity)>& onSelect = {});
    void ReleaseButton(Entity entity);

    void OnFrame() override;
    void OnDestroy() override;

protected:
    virtual std::vector<Entity> GetSceneEntities(EntityManager& entities) const = 0;  // each has a LocalToWorld
    virtual bool IsAvailable(Entity) const { return true; }                           // else it gets only a marker

private:
    bool ShowEntries() const;  // false when there are none
    void ShowEntities(EntityManager& entities, const std::function<void(Entity)>& onSelect);
    void DrawButton(Entity entity, const Vec3& position, const std::function<void(Entity)>& onSelect);
    void DrawSceneMesh(Entity entity, const Vec3& position, const Quat& rotation) const;
    void ReleaseButtons(const std::function<bool(Entity)>& which);
    bool IsBound(int bindingId) const;

    std::map<std::string, Entries, std::less<>> listed_;
    std::map<Entity, Ref<WorldInteractView>> entityButtons_;
};

}  // namespace city
