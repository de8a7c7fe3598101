#include "game/dealing/dialogue/DialogueManager.h"

#include "engine/base/Log.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Layers.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/rig/ClearView.h"
#include "game/screens/Attention.h"

#include <algorithm>

namespace game {

RECORD(DialogueAnswer) {
    field("Text", &DialogueAnswer::Text);
    field("Needs", &DialogueAnswer::Needs).Help("Variables that must be at least so large, or the answer isn't offered");
    field("Sets", &DialogueAnswer::Sets).Help("Variables, 1 for true and 0 for false");
    field("Adds", &DialogueAnswer::Adds);
    field("Then", &DialogueAnswer::Then).Help("The name of the line that follows. Without one the conversation ends");
}
RECORD(DialogueLine) {
    field("Name", &DialogueLine::Name).Help("Lines without one are openings, which take turns");
    field("Text", &DialogueLine::Text);
    field("Needs", &DialogueLine::Needs)
        .Help("Of an opening: variables that must be at least so large. Then it goes before others");
    field("Answers", &DialogueLine::Answers).Help("Without any, the player can only leave");
}
RECORD(Conversation) {
    field("Title", &Conversation::Title).Help("By which a DialogueTrigger starts it");
    field("Speaker", &Conversation::Speaker).Help("What the player sees the other one called");
    field("Sets", &Conversation::Sets).Help("Variables, when it starts");
    field("Lines", &Conversation::Lines);
}
ASSET(Conversations) { field("conversations", &Conversations::conversations); }

COMPONENT(DialogueManager) {
    field.Order(10001);  // right after the camera
    field("conversations", &DialogueManager::conversations);
    field("camera", &DialogueManager::camera).Help("Looks at the two while they talk, if it has a CameraDirector");
}

COMPONENT(DialogueTrigger) {
    field("conversation", &DialogueTrigger::conversation).Help("The title of a conversation");
    field("actor", &DialogueTrigger::actor).Help("The player");
}

namespace {

constexpr float ChestHeight = 1.2f;

Vec3 ChestOf(const SceneObject& person) { return person.Position() + Up * ChestHeight; }

// How much of the way from a place is free of walls.
float FreeShare(const Vec3& from, const Vec3& way, uint32_t layers) {
    constexpr float Radius = 0.2f;
    float free = 1;
    for (const Hit& hit : CastSphereAll(from, Radius, way, Length(way), {.Layers = layers, .Triggers = false}))
        free = std::min(free, hit.Distance / Length(way));
    return free;
}

// How much of the picture walls take that stand well before what is seen.
float ShareOfWalls(const Vec3& eye, const Vec3& seen, uint32_t layers) {
    constexpr float HalfWidth = 0.7f;  // of the picture, at a distance of 1
    constexpr float Sides[]{-1, -0.7f, -0.4f, 0.4f, 0.7f, 1};
    const Vec3 way = (seen - eye) * 0.7f, right = Cross(Up, way) * HalfWidth;
    return static_cast<float>(std::ranges::count_if(
               Sides,
               [&](float side) {
                   return CastLine(eye, eye + way + right * side, {.Layers = layers, .Triggers = false}).has_value();
               })) /
           static_cast<float>(std::size(Sides));
}

bool IsPartOf(const SceneObject& object, const SceneObject& person) { return &object == &person || object.IsBelow(person); }

// What an eye meets before a chest.
std::vector<SceneObject*> FindBefore(const Vec3& chest, const Vec3& eye, std::initializer_list<std::string_view> layers) {
    constexpr float Radius = 0.3f, Arm = 0.6f;
    const Vec3 way = chest - eye;
    std::vector<SceneObject*> found;
    for (const Hit& hit : CastSphereAll(eye, Radius, way, std::max(Length(way) - Arm, 0.0f),
                                        {.Layers = Layers::MaskOf(layers), .Triggers = false}))
        found.push_back(hit.Object);
    return found;
}

bool CanTalk(const SceneObject& person) {
    const MPHealth* health = person.Get<MPHealth>();
    return person.IsActiveInHierarchy() && (!health || health->IsAlive());
}

}  // namespace

// The manager

void DialogueManager::OnCreate() {
    if (!*Instance) *Instance = this;
}

void DialogueManager::Start(const std::string& title, SceneObject& player, SceneObject& other) {
    if (IsRunning() || !Enabled() || !Attention::LetsWalk() || GetStage().Time.Now().Elapsed < quietUntil_) return;
    static const std::vector<Conversation> none;
    const std::vector<Conversation>& all = conversations ? conversations->conversations : none;
    const auto found = std::ranges::find(all, title, &Conversation::Title);
    if (found == all.end()) return Log::Error("{}: there is no conversation \"{}\"", PathInScene(other), title);
    conversation_ = *found;
    player_ = &player;
    other_ = &other;
    for (const auto& [name, value] : conversation_.Sets) Variables[name] = value;
    mustStop_ = false;
    phase_ = Phase::Starting;
    Tell(&ConversationListener::OnConversationStart, "OnConversationStart");
    phase_ = Phase::Talking;
    const DialogueLine* opening = NextOpening();
    if (!opening || mustStop_) return Stop();
    LookAtBoth();
    Say(*opening);
}

void DialogueManager::Stop() {
    mustStop_ = true;
    if (phase_ != Phase::Talking) return;
    phase_ = Phase::Ending;
    Tell(&ConversationListener::OnConversationEnd, "OnConversationEnd");
    phase_ = Phase::Silent;
    if (view_) {
        view_->SetEnabled(false);
        camera->opensFor = player_;
    }
    Hide({});
    conversation_ = {};
    answers_.clear();
    OnEnd();
}

// Buyers stand in a row. Who wants to leave the street presses Escape again before the next one speaks.
void DialogueManager::TurnAway() {
    constexpr double Moment = 2;  // s
    Stop();
    quietUntil_ = GetStage().Time.Now().Elapsed + Moment;
}

// Others may come and go meanwhile.
void DialogueManager::Tell(Notice notice, std::string_view name) {
    const auto tell = [&](const SceneObject& person, SceneObject& other) {
        const std::vector<ConversationListener*> found = person.GetAll<ConversationListener>();
        for (const Ref<ConversationListener>& listener : std::vector<Ref<ConversationListener>>(found.begin(), found.end())) {
            auto* component = dynamic_cast<Component*>(listener.Get());
            if (component) GuardHook(*component, name, [&] { (listener.Get()->*notice)(other); });
        }
    };
    tell(*player_, *other_);
    tell(*other_, *player_);
}

// From one side, since behind either of them there may be a wall: where there is room, and if it can be where the camera is
// already. Nothing should stand before them.
void DialogueManager::LookAtBoth() {
    constexpr float Nearest = 3, AboveIt = 0.45f, Body = 0.6f;
    constexpr int InFrontOfPlayersCameras = 10;
    if (!camera) return;
    if (!view_) {
        SceneObject& middle = GetStage().Create("Chests", &GetStage().Create("Between both", &Owner()));
        middle.SetLocalPosition(Up * ChestHeight);
        view_ = GetStage().Create("Conversation camera", &Owner()).Add<VirtualCamera>();
        view_->follow = view_->lookAt = middle;
        view_->priority = InFrontOfPlayersCameras;
        view_->fieldOfView = 45;
        view_->obstacleLayers = Layers::MaskOf({"Default", "Ground"});
    }
    const Vec3 middle = (player_->Position() + other_->Position()) / 2.0f + Up * ChestHeight;
    const Vec3 apart = Flat(other_->Position() - player_->Position()), along = NormalizedSafe(apart);
    const float distance = std::max(Nearest, Length(apart) + Body);
    const Vec3 toCamera = NormalizedSafe(camera->Owner().Position() - middle);
    float best = -INFINITY;
    for (const float degrees : {90, -90, 75, -75, 60, -60, 105, -105, 120, -120}) {
        const Vec3 offset = AngleAxis(degrees, Up) * along * distance + Up * AboveIt;
        int inTheWay = 0;
        for (const SceneObject* person : {player_, other_}) {
            for (const SceneObject* met : FindBefore(ChestOf(*person), middle + offset, {"Post", "Character", "Enemy"}))
                inTheWay += !IsPartOf(*met, *person);
        }
        const float free = FreeShare(middle, offset, view_->obstacleLayers);
        const float walls = ShareOfWalls(middle + offset * free, middle, view_->obstacleLayers);
        const float worth = free - walls + 0.1f * Dot(offset, toCamera) / distance - 0.3f * static_cast<float>(inTheWay);
        if (worth > best) view_->offset = offset, best = worth;
    }
    SceneObject& between = *Ref(view_->follow->Parent());
    between.SetPositionAndRotation(middle - Up * ChestHeight, along == Zero ? Identity : LookRotation(along));
    camera->opensFor = between;                  // as of a player, its place is that of the feet
    view_->targetSize.z = Length(apart) + Body;  // neither of them thins out before the other
    view_->SetEnabled(true);
}

// Passers-by walk on while the two talk.
void DialogueManager::OnLateFrame() {
    std::vector<Ref<ClearView>> before;
    if (IsRunning() && camera && view_) {
        for (const float share : {0.0f, 0.25f, 0.5f, 0.75f, 1.0f}) {
            const Vec3 seen = Lerp(ChestOf(*player_), ChestOf(*other_), share);
            for (SceneObject* met : FindBefore(seen, camera->Owner().Position(), {"Character", "Enemy"})) {
                if (IsPartOf(*met, *player_) || IsPartOf(*met, *other_)) continue;
                ClearView* figure = met->Get<ClearView>();
                before.emplace_back(figure ? figure : &met->Add<ClearView>());
            }
        }
    }
    Hide(std::move(before));
}

void DialogueManager::Hide(std::vector<Ref<ClearView>> strangers) {
    for (const Ref<ClearView>& each : hidden_)
        if (each) each->standsBeforeTheView = false;
    hidden_ = std::move(strangers);
    for (const Ref<ClearView>& each : hidden_) each->standsBeforeTheView = true;
}

bool DialogueManager::IsMet(const Dictionary<std::string, int32_t>& needs) {
    return std::ranges::all_of(needs, [&](const auto& need) { return Variables[need.first] >= need.second; });
}

const DialogueLine* DialogueManager::NextOpening() {
    std::vector<const DialogueLine*> openings;
    for (const bool hasNeeds : {true, false}) {
        if (!openings.empty()) break;
        for (const DialogueLine& line : conversation_.Lines) {
            if (line.Name.empty() && line.Needs.empty() != hasNeeds && IsMet(line.Needs)) openings.push_back(&line);
        }
    }
    return openings.empty() ? nullptr : openings[openings_[conversation_.Title]++ % openings.size()];
}

void DialogueManager::Say(const DialogueLine& line) {
    line_ = line.Text;
    answers_.clear();
    for (const DialogueAnswer& answer : line.Answers) {
        if (IsMet(answer.Needs)) answers_.push_back(answer);
    }
    if (answers_.empty()) answers_.push_back({.Text = "See you around."});
    OnLine();
}

std::vector<std::string> DialogueManager::Answers() const {
    std::vector<std::string> texts;
    for (const DialogueAnswer& answer : answers_) texts.push_back(answer.Text);
    return texts;
}

void DialogueManager::Choose(size_t answer) {
    if (phase_ != Phase::Talking || answer >= answers_.size()) return;
    const DialogueAnswer chosen = answers_[answer];
    for (const auto& [name, value] : chosen.Sets) Variables[name] = value;
    for (const auto& [name, value] : chosen.Adds) Variables[name] += value;
    const auto next = std::ranges::find(conversation_.Lines, chosen.Then, &DialogueLine::Name);
    if (!chosen.Then.empty() && next != conversation_.Lines.end()) Say(*next);
    else Stop();
}

// Who talks

void FaceTo(SceneObject& person, const SceneObject& other) {
    const Vec3 way = (other.Position() - person.Position()) * Vec3(1, 0, 1);
    if (Length(way) > 0.01f) person.SetRotation(LookRotation(Normalized(way)));
}

void DialogueTrigger::Use() {
    DialogueManager* manager = DialogueManager::Instance->Get();
    if (!manager) return Log::Error("{} can't talk: the scene has no DialogueManager", PathInScene(*this));
    if (!actor || !CanTalk(*actor) || !CanTalk(Owner()) || !Enabled()) return;
    if (!actor->Get<DialogueTrigger>()) actor->Add<DialogueTrigger>();  // notices when the player goes
    manager->Start(conversation, *actor, Owner());
}

void DialogueTrigger::SpeakUp() {
    const PlayerController* player = actor ? actor->Get<PlayerController>() : nullptr;
    if (!player || !player->IsFighting()) Use();
}

void DialogueTrigger::OnCreate() {
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { StopTalking(); });
}

void DialogueTrigger::StopTalking() {
    DialogueManager* manager = DialogueManager::Instance->Get();
    if (manager && manager->IsWith(Owner())) manager->Stop();
}

namespace Dialogue {

void Set(const std::string& variable, int32_t value) {
    if (DialogueManager* manager = DialogueManager::Instance->Get()) manager->Variables[variable] = value;
    else Log::Error("{} can't be set: the scene has no DialogueManager", variable);
}

int32_t GetInteger(const std::string& variable) {
    const DialogueManager* manager = DialogueManager::Instance->Get();
    const auto found = manager ? manager->Variables.find(variable) : std::map<std::string, int32_t>::const_iterator();
    return manager && found != manager->Variables.end() ? found->second : 0;
}

bool GetBool(const std::string& variable) { return GetInteger(variable) != 0; }

std::string Title() {
    const DialogueManager* manager = DialogueManager::Instance->Get();
    return manager ? manager->Title() : "";
}

}  // namespace Dialogue

}  // namespace game
