// ./run draw-characters: what characters of the city do with their weapons, for whoever changes a clip, a weapon or them.
#include "apps/PeopleSheet.h"
#include "city/npc/NpcBehaviour.h"
#include "engine/animation/Animator.h"
#include "engine/base/Commands.h"
#include "engine/window/Window.h"

namespace city {

namespace {

// What the animator is told. The forward value 1 is a run, and the side is right angles to the left.
struct Doing {
    float Forward = 0, Side = 0;
    const char *First = nullptr, *Second = nullptr;  // switches
    float Seconds = 1;
    float Before = 0;  // seconds with the weapon in the hand, before the switches count
};

struct Act {
    std::string_view Name;
    std::vector<Doing> Moments;
};

Doing Later(Doing doing, float seconds) {
    doing.Seconds = seconds;
    return doing;
}

std::vector<Doing> Course(const Doing& doing, std::initializer_list<float> seconds) {
    std::vector<Doing> moments;
    for (const float at : seconds) moments.push_back(Later(doing, at));
    return moments;
}

const std::vector<Act>& Acts() {
    static const std::vector<Act> acts{
        {"hold",
         {{},
          {.Forward = 0.585f},
          {.Forward = 1},
          {.Forward = 1, .Seconds = 1.2f},
          {.Forward = 1, .Side = 1},
          {.Forward = 1, .Side = -1},
          {.Forward = -1},
          {.Forward = -1, .Side = 0.5f}}},
        {"aim",
         {{.First = "IsAiming"},
          {.Forward = 0.585f, .First = "IsAiming"},
          {.Forward = 1, .First = "IsAiming"},
          {.Forward = 1, .Side = 0.5f, .First = "IsAiming"},
          {.Forward = 1, .Side = 1, .First = "IsAiming"},
          {.Forward = 1, .Side = -1, .First = "IsAiming"},
          {.Forward = -1, .First = "IsAiming"},
          {.Forward = -1, .Side = 0.87f, .First = "IsAiming"}}},
        {"shoot", Course({.First = "IsShooting", .Second = "IsAiming", .Before = 1},
                         {0.02f, 0.06f, 0.1f, 0.14f, 0.18f, 0.22f, 0.26f, 0.3f})},
        {"reload",
         Course({.First = "IsRealoding", .Second = "IsAiming", .Before = 1}, {0.1f, 0.3f, 0.5f, 0.7f, 0.9f, 1.1f, 1.4f, 1.8f})},
        {"fall", Course({.First = "StartFalling", .Before = 1}, {0.1f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.9f, 1.2f})},
        {"land",
         Course({.First = "StartFalling", .Second = "Falling", .Before = 1}, {0.3f, 0.6f, 0.8f, 1.0f, 1.2f, 1.4f, 1.7f, 2.1f})},
        {"hit", Course({.First = "Hit", .Before = 1}, {0.05f, 0.1f, 0.15f, 0.2f, 0.3f, 0.4f, 0.5f, 0.7f})},
    };
    return acts;
}

void Put(engine::PeopleSheet& sheet, const std::string& weapon, const Doing& doing, const Vec3& place, float turn) {
    Stage& stage = sheet.Stage();
    SceneObject& character = stage.Copy(Assets::Load<PersonRecipe>("People/Player")->Template());
    character.SetPositionAndRotation(place, AngleAxis(turn, Up));
    Animator& animator = *character.Get<Animator>();
    animator.controller = Assets::Load<AnimatorController>("People/Controllers/Character");
    if (weapon != "none") {
        stage.Copy(*Assets::LoadTemplate("City/Weapons/" + weapon), &character.Get<Person>()->HandAnchor());
        animator.SetBool("HandsInPosition", true);
        animator.SetFloat("WeaponID", weapon == "Revolver" ? 0.0f : 1.0f);
    }
    animator.SetFloat("yInput", doing.Forward);
    animator.SetFloat("xInput", doing.Side);
    constexpr float Step = 0.01f;
    const auto pass = [&](float seconds) {
        for (int step = 0; step < std::lround(seconds / Step); ++step) animator.Advance(Step);
    };
    if (doing.First && std::string_view(doing.First) == "Falling") animator.SetBool("Falling", true);
    pass(doing.Before);
    for (const char* name : {doing.First, doing.Second})
        if (name) animator.SetBool(name, true);
    pass(Step);
    if (doing.Second && std::string_view(doing.Second) == "Falling") animator.SetBool("Falling", false);
    pass(doing.Seconds - Step);
}

int DrawCharacters(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string weapon = options.Text("--weapon", "Revolver"), file = options.Text("--picture", "characters.png");
    const std::string wanted = options.Text("--act", "hold");
    options.ExpectNoMore();
    const auto act = std::ranges::find(Acts(), wanted, &Act::Name);
    if (act == Acts().end())
        throw UsageError(fmt::format("--act takes hold, aim, shoot, reload, fall, land or hit, not \"{}\"", wanted));

    const Window window = Window::Hidden();
    Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
    engine::PeopleSheet sheet(renderer, {1920, 420}, -0.1f, 2.15f);
    for (const float turn : {180.0f, 90.0f}) {
        for (size_t i = 0; i < act->Moments.size(); ++i)
            Put(sheet, weapon, act->Moments[i], sheet.Place(i, act->Moments.size()), turn);
        sheet.FinishRow();
    }
    return sheet.Whole().Save(file) ? 0 : 1;
}

}  // namespace

COMMAND("draw-characters", "[--picture FILE] [--weapon Revolver|TommyGun|none] [--act hold|aim|shoot|reload|fall|land|hit]",
        "Draws what a character does with a weapon, from the front and the side", DrawCharacters);

}  // namespace city
