#pragma once

#include "engine/ui/Blocks.h"

namespace engine::ui {

// What suits the player's machine, for any menu: two buttons that say how the picture is shown, and change it. Both
// settings are kept from run to run.
class PictureControls final : public Component {
public:
    Ref<Button> fullScreen, quality;

    static PictureControls& AddTo(const Box& parent);
    static void OnClickFullScreen();
    static void OnClickQuality();
    void OnFrame() override;
};

}  // namespace engine::ui
