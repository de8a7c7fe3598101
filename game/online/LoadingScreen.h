#pragma once

#include "engine/scene/SceneObject.h"
#include "game/screens/Attention.h"

namespace engine::ui {
class Button;
class Image;
class Label;
}  // namespace engine::ui

namespace game {

struct LoadingScreenItem {
    std::string Name;                            // for designers
    Ref<const SceneObject> loadingScreenSprite;  // a template, of which a picture is taken
    std::string tip;
};

// Covers the world for 8.16 s, with a picture, a tip and a few words on what goes on. It goes early when the player doesn't get
// in, or leaves.
class LoadingScreen final : public Component {
public:
    std::vector<LoadingScreenItem> loadingScreenItems;
    std::vector<std::string> loadingTexts;

    Ref<ui::Image> loadingScreenPicture;
    Ref<ui::Label> loadingText, tipText;
    Ref<ui::Button> back;

    static void Open();  // content/World/LoadingScreen.template

    void OnStart() override;
    void OnFrame() override;

private:
    Routine Play();

    Attention attention_;  // nothing opens behind it
};

}  // namespace game
