/*
 * Checks two rules of the settings through their reflected fields, the way a menu would reach
 * them: which fields are shown for the present values, and how one distance adjusts its partner.
 * No menu or scene is needed, only the asset itself.
 */
#include "city/core/CullConfig.h"
#include "city/core/GeneralSettings.h"
#include "engine/scene/Fields.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// The field must exist, since its pointer is used unchecked. The asset is passed as its
// SettingsAsset base, from which the condition reads the other values.
template <typename T>
bool IsShown(const T& asset, std::string_view field) {
    const TypeInfo& type = TypeInfo::Of<T>();
    return type.FindField(field)->IsShown(type, static_cast<const SettingsAsset*>(&asset));
}

TEST(SettingsMenu, ShowsOnlyWhatApplies) {
    CullConfig culling;
    culling.overrideBehindCamera = true;
    EXPECT_FALSE(IsShown(culling, "behindMaxDistance"));
    // The override alone is not enough; the field appears only when the cull method uses the
    // camera's view as well.
    culling.cullMethod = CullMethod::CameraView;
    EXPECT_TRUE(IsShown(culling, "behindMaxDistance"));

    GeneralSettingDataSimulation general;
    EXPECT_TRUE(IsShown(general, "cullPhysics"));
    general.worldSimulationType = WorldSimulationType::HybridScene;
    EXPECT_FALSE(IsShown(general, "cullPhysics")) << "an inherited field";
    EXPECT_FALSE(IsShown(general, "wheelSystemSupport"));
}

TEST(SettingsMenu, KeepsTheVisibleDistanceWithinTheMaximum) {
    CullConfig culling;
    // Writing through reflection changes the raw float only. Changed then runs the field's
    // reaction, which brings the partner into line.
    const auto edit = [&](std::string_view name, float value) {
        const Field& field = *TypeInfo::Of<CullConfig>().FindField(name);
        SettingsAsset* owner = &culling;
        *static_cast<float*>(field.In(owner)) = value;
        field.Changed(owner);
    };
    // The value edited last wins: raising the visible distance lifts the maximum to 300, and
    // lowering the maximum to 10 pulls the visible distance down.
    edit("visibleDistance", 300);
    EXPECT_EQ(culling.maxDistance, 300);
    edit("maxDistance", 10);
    EXPECT_EQ(culling.visibleDistance, 10);
    edit("behindMaxDistance", 5);
    EXPECT_EQ(culling.behindVisibleDistance, 5);
}

}  // namespace
}  // namespace city
