// ./run draw-characters: what characters of the city do with their weapons, for whoever changes a clip, a weapon or them.
#include "apps/PeopleSheet.h"
#include "city/core/NpcTypes.h"
#include "city/npc/Weapon.h"
#include "engine/animation/Animator.h"
#include "engine/base/Commands.h"
#include "engine/window/Window.h"

namespace city {

namespace {

// What an animator is told, and how long ago.
struct Moment {
    float Forward = 0, Side = 0;               // yInput, and xInput
    std::vector<std::string_view> Switches{};  // bools and triggers
    float Seconds = 1;
    Vec3 Blow{0, 0, 0};  // HitFrontDirection, HitSideDirection, HitReactionType
    bool Sits = false;
};

// Copies one moment for a list of times. The copies differ in Seconds alone, so the columns of the
// sheet follow one clip from left to right.
std::vector<Moment> Course(const Moment& moment, std::initializer_list<float> seconds) {
    std::vector<Moment> moments;
    for (const float at : seconds) moments.emplace_back(moment).Seconds = at;
    return moments;
}

// Eight ways to go, x to the side and y forward; Seconds keeps its default of 1. The order matters
// to --close, which shows entries 0, 3 and 6: standing, {0.5, 1} and straight back.
std::vector<Moment> AnyWay(const std::vector<std::string_view>& switches) {
    constexpr Vec2 Ways[] = {{0, 0}, {0, 0.585f}, {0, 1}, {0.5f, 1}, {1, 1}, {-1, 1}, {0, -1}, {0.87f, -1}};
    std::vector<Moment> moments;
    for (const Vec2& way : Ways) moments.push_back({.Forward = way.y, .Side = way.x, .Switches = switches});
    return moments;
}

// Six blows to somebody who stands, one to somebody who moves forward and one to somebody who
// aims. That makes eight columns, as in the other acts except sit.
std::vector<Moment> Blows() {
    std::vector<Moment> moments;
    for (const Vec3& blow : {Vec3(1, 0, 0), {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {1, -1, 1}, {1, 1, 1}})
        moments.push_back({.Switches = {"Hit"}, .Seconds = 0.16f, .Blow = blow});
    moments.push_back({.Forward = 1, .Switches = {"Hit"}, .Seconds = 0.16f, .Blow = {1, 0, 0}});
    moments.push_back({.Switches = {"Hit", "IsAiming"}, .Seconds = 0.2f, .Blow = {1, 1, 1}});
    return moments;
}

const std::vector<std::pair<std::string_view, std::vector<Moment>>>& Acts() {
    // Built on the first call and then kept, so that the iterator DrawCharacters finds can be
    // compared with the end that a later call returns.
    static const std::vector<std::pair<std::string_view, std::vector<Moment>>> acts{
        {"hold", AnyWay({})},
        {"aim", AnyWay({"IsAiming"})},
        {"shoot", Course({.Switches = {"IsShooting", "IsAiming"}}, {0.04f, 0.1f, 0.16f, 0.2f, 0.24f, 0.3f, 0.4f, 0.55f})},
        {"reload", Course({.Switches = {"IsRealoding"}}, {0.1f, 0.3f, 0.5f, 0.8f, 1.0f, 1.3f, 1.5f, 1.7f})},
        {"fall", Course({.Switches = {"StartFalling"}}, {0.1f, 0.25f, 0.35f, 0.45f, 0.5f, 0.6f, 0.75f, 0.9f})},
        {"land", Course({.Switches = {"StartFalling", "Falling"}}, {0.4f, 0.75f, 0.9f, 1.0f, 1.2f, 1.5f, 1.9f, 2.3f})},
        {"hit", Blows()},
        {"sit", Course({.Switches = {"IsAiming"}, .Sits = true}, {0.5f, 2.5f})},
    };
    return acts;
}

// Goes in steps of 10 ms, rounded to a whole number of them: 0.16 s makes 16 steps. Zero or
// negative seconds make none, and Show relies on that.
void Pass(Animator& animator, float seconds) {
    constexpr float Step = 0.01f;
    for (int step = 0; step < std::lround(seconds / Step); ++step) animator.Advance(Step);
}

// Hangs a copy of the weapon on the hand and tells the animator which one it is. The id comes from
// the template, not from the copy. The character needs a Person and an Animator.
void TakeWeapon(SceneObject& character, std::string_view type) {
    const SceneObject* weapon = Assets::LoadTemplate(fmt::format("City/Weapons/{}", type));
    if (!weapon) throw UsageError(fmt::format("content/City/Weapons has no {}.template", type));
    character.GetStage().Copy(*weapon, &character.Get<Person>()->HandAnchor());
    Animator& animator = *character.Get<Animator>();
    animator.SetBool("HandsInPosition", true);
    animator.SetFloat("WeaponID", static_cast<float>(weapon->Get<Weapon>()->AnimatorId()));
}

// Lets stance and movement settle for a second, sets the switches, then spends the moment's time
// in two parts, with Falling switched off in between. Landing at 0.4 s is thus 0.3 s of falling
// and 0.1 s after it. A moment of 0.16 s ends within the first part; the second gets -0.14 s and
// takes no step.
void Show(SceneObject& character, const Moment& moment) {
    constexpr float Ready = 1, FallBeforeLanding = 0.3f;  // seconds
    constexpr int SittingLayer = 4;
    Animator& animator = *character.Get<Animator>();
    animator.SetFloat("yInput", moment.Forward);
    animator.SetFloat("xInput", moment.Side);
    animator.SetFloat("HitFrontDirection", moment.Blow.x);
    animator.SetFloat("HitSideDirection", moment.Blow.y);
    animator.SetInteger("HitReactionType", static_cast<int>(moment.Blow.z));
    // Set before the first Pass, so that whoever sits has been seated for a second when the
    // switches come.
    animator.SetLayerWeight(SittingLayer, moment.Sits ? 1 : 0);
    Pass(animator, Ready);
    for (const std::string_view name : moment.Switches) animator.SetBool(name, true);
    Pass(animator, std::min(moment.Seconds, FallBeforeLanding));
    animator.SetBool("Falling", false);
    Pass(animator, moment.Seconds - FallBeforeLanding);
}

int DrawCharacters(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string weapon = options.Text("--weapon", "Revolver"), file = options.Text("--picture", "characters.png");
    const std::string wanted = options.Text("--act", "hold");
    const bool isClose = options.Flag("--close");
    options.ExpectNoMore();
    const auto act = std::ranges::find(Acts(), wanted, [](const auto& each) { return each.first; });
    if (act == Acts().end())
        throw UsageError(fmt::format("--act takes hold, aim, shoot, reload, fall, land, hit or sit, not \"{}\"", wanted));

    const Window window = Window::Hidden();
    Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
    engine::PeopleSheet sheet(renderer, {1920, 420}, isClose ? 0.95f : -0.1f, isClose ? 1.65f : 2.15f);
    // Rounds up: eight moments taken three at a time give (8 + 2) / 3 = 3 columns, and the two of
    // sit give one, at 0.5 s. The index i * step therefore stays within the moments.
    const size_t step = isClose ? 3 : 1, columns = (act->second.size() + step - 1) / step;
    for (const float turn : {180.0f, 90.0f}) {
        for (size_t i = 0; i < columns; ++i) {
            // A new copy for each picture, so that no switch or clip time is left over from the
            // moment before.
            SceneObject& character = sheet.Stage().Copy(Assets::Load<PersonRecipe>("People/Gangster")->Template());
            // Comes before TakeWeapon and Show, because the parameters they set are meant for this
            // controller.
            character.Get<Animator>()->controller = Assets::Load<AnimatorController>("People/Controllers/Character");
            character.SetPositionAndRotation(sheet.Place(i, columns), AngleAxis(turn, Up));
            if (weapon != "none") TakeWeapon(character, weapon);
            Show(character, act->second[i * step]);
        }
        sheet.FinishRow();
    }
    return sheet.Whole().Save(file) ? 0 : 1;
}

}  // namespace

COMMAND("draw-characters",
        "[--picture FILE] [--weapon Revolver|TommyGun|none] [--act hold|aim|shoot|reload|fall|land|hit|sit] [--close]",
        "Draws what a character does with a weapon, from the front and the side", DrawCharacters);

}  // namespace city
