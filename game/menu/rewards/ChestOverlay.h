#pragma once

#include "engine/audio/AudioSource.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/menu/MainMenuManager.h"

namespace game {

class PlayerCurrencyController;
class RewardManager;

// A chest that stands before the camera. It jumps a few times when it is knocked on, then it opens and shows a reward.
class ChestOverlay : public MenuOverlay {
public:
    Ref<RewardManager> rewardManager;
    Ref<SceneObject> chestTemplate, chestLid;
    Ref<SceneObject> bulletParticle;  // a template: what flies off at a knock
    Ref<SceneObject> openingEffect;   // is on while the chest stands open
    Ref<SceneObject> backdrop;        // would hide the chest
    Ref<AudioSource> sound;
    Ref<AudioClip> knockSound, openingSound;

    int price = 0;              // coins, which are paid when it opens
    int maxClickCount = 3;      // knocks before the one that opens it
    float showRewardDelay = 1;  // seconds after the lid has begun to rise
    float spawnPosZOffset = 5;  // metres from the camera to what flies off
    Vec3 punch{0, 0, 0};        // of its scale
    float punchDuration = 0.4f;
    int punchVibrato = 8;
    float elasticity = 1;
    Vec3 endPoint{0, 0, 0};  // where a jump leads
    float power = 0.3f;      // its height
    float jumpDuration = 0.4f;
    float rotationDuration = 0.5f, rotationPower = 10;
    int rotationVibrato = 8;
    Vec3 endRotationPoint{0, 0, 0}, lidEndPositionPoint{0, 0, 0}, lidEndRotationPoint{0, 0, 0};
    float endRotationDuration = 0.5f;

    Ref<ui::Button> chestButton, knock, done;
    Ref<ui::Label> hint, rewardText, rewardNote;
    Ref<SceneObject> rewardContent, rewardHolder, rewardTemplate;
    int clickCounter = 0;  // knocks that are left

    void DoClickingAnimation();
    void SpawnParticleOnClick();
    void DoOpenAnimation();
    void ShowReward();
    void ResetTemplateTransform();
    void GiveOne();  // the next one costs nothing
    bool IsReady() const { return state_ == State::Ready; }

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    enum class State : uint8_t { Ready, Opening, Open };
    struct Stand {
        Vec3 Position{0, 0, 0}, Scale{1, 1, 1};
        Quat Rotation = Identity;
    };
    static Stand StandOf(const SceneObject& object);
    static void Put(SceneObject& object, const Stand& stand);
    void GetReady();
    void Greet();
    int Cost() const { return isPresent_ ? 0 : price; }
    PlayerCurrencyController& Purse() const;
    void RaiseLid();

    bool isPresent_ = false;
    State state_ = State::Open;  // it gets ready when it is first seen
    Stand chestInitial_, lidInitial_;
    Tween opening_;  // until the reward shows
};

}  // namespace game
