#pragma once

#include "city/core/SceneBootstrap.h"
#include "engine/ui/Elements.h"
#include "engine/ui/Panel.h"

namespace city {

// The page of the loading scene.
class LoadingScreen : public Component {
public:
    Ref<ui::Image> sliderImage;
    Ref<ui::Label> progressText, notice;
    Ref<ui::Panel> panel;

    static LoadingScreen* Instance();  // null while there is none
    // Loads the loading scene beside the open ones, and ends when its page hides them. When there is no such page, it ends
    // after an error line.
    static Routine Open();
    // Ends when the scene's start-up does, so that nobody is seen to appear. The bar shows how far that is.
    static Routine FollowStartUp(Ref<SceneBootstrapBase> bootstrap);

    // Of the bar: until the scene is there. Its start-up fills the rest.
    static constexpr float LoadingShare = 0.5f;
    static void ShowProgress(float progress);  // from 0 to 1
};

// One change of scene runs at a time. It is that of the first component that asks here, for as long as that lives.
bool ClaimSceneChange(Component& changer);
bool IsSceneChanging();
void EndSceneChange();  // for a changer that makes room for the next one

}  // namespace city
