#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/net/NetworkComponent.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

namespace game {

class ChoiceWheel;

struct EmoteWheelItem {
    std::string EmoteName, InfoText;
    std::string EmoteIcon;
    std::string EmoteAnimationTriggerName;
    float EmoteAnimationLength = 1;  // s
    // The arms' emotes are on layer 2 of the figure's animator, and the player walks on. The whole body's are on layer 0.
    bool isOnlyUpperBodyAnimation = false;
};

// What a figure can say without words: content/World/Emotes.asset.
class Emotes final : public SettingsAsset {
public:
    std::vector<EmoteWheelItem> emotes;  // in the order of ChoiceWheel
};

// Emotes, and the wheel to choose one from. Each peer sets the figure's `Situation::isPlayingAnimation` while one lasts.
class EmoteWheel final : public NetworkComponent {
public:
    Ref<Emotes> emotes;
    Ref<SceneObject> EmoteWheelUi;  // a template with a ChoiceWheel, for the local player

    void PlayEmote(const EmoteWheelItem& emote);  // of the local player, who shows it to everybody
    void CancelAnimation();

    void CmdPlayEmote(const std::string& animationTriggerName, bool isOnlyUpperBodyAnimation);
    void RpcPlayEmote(const std::string& animationTriggerName, bool isOnlyUpperBodyAnimation);

    void OnStartLocalPlayer() override;
    void OnStart() override;
    void OnFrame() override;

private:
    const EmoteWheelItem* Find(const std::string& animationTriggerName, bool isOnlyUpperBodyAnimation) const;
    bool HasHandsFree() const;
    void Show(const EmoteWheelItem& emote);
    void SetPose(bool hasArms, bool hasBody);

    Ref<ChoiceWheel> wheel_;
    Tween end_;
    RateLimit limit_{{.Tries = 5, .Seconds = 5}};
};

}  // namespace game
