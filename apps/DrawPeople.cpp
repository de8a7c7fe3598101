// ./run draw-people: pictures for whoever makes a person or a clip.
#include "apps/PeopleSheet.h"
#include "city/ground/CityLayout.h"
#include "city/run/CityRun.h"
#include "engine/animation/Animator.h"
#include "engine/base/Commands.h"
#include "engine/people/Dog.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/Skinning.h"
#include "engine/scene/AssetsIn.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

namespace engine {

namespace {

// What the options ask for, handed unchanged to whichever view draws. A view may ignore parts of
// it: the dogs use Turn alone.
struct Request {
    std::vector<std::string> People;  // paths below People/; none: everybody
    std::string Clip, Look;
    float Turn = 0;  // degrees away from facing the camera
};

// Turns both a missing asset and one of another type into a UsageError that names the path, so
// callers get a reference and need no check of their own.
template <typename T>
T& Load(std::string_view folder, const std::string& name) {
    const std::string path = fmt::format("{}/{}", folder, name);
    T* asset = Assets::Exists(path) ? Assets::Load<T>(path) : nullptr;
    if (!asset) throw UsageError(fmt::format("{}/{}.asset is missing, or is no {}", Assets::Root(), path, TypeName<T>));
    return *asset;
}

// Finds the recipes for the names, or all of them when no name is given, passers-by first. The
// result is never empty, which callers rely on when they take front() or divide by its size.
std::vector<PersonRecipe*> Cast(const Request& request) {
    std::vector<PersonRecipe*> cast;
    for (const std::string& name : request.People) {
        // A name is looked up among the passers-by first, so one that exists in both folders means
        // the passer-by.
        const bool isPasserBy = Assets::Exists("People/PassersBy/" + name);
        cast.push_back(&Load<PersonRecipe>("People", isPasserBy ? "PassersBy/" + name : name));
    }
    if (!cast.empty()) return cast;
    cast = AssetsIn<PersonRecipe>("People/PassersBy");
    std::ranges::copy(AssetsIn<PersonRecipe>("People"), std::back_inserter(cast));
    if (cast.empty()) throw std::runtime_error(fmt::format("There is nobody in {}/People", Assets::Root()));
    return cast;
}

struct Posing {
    Vec3 Position;
    float Turn;
    AnimationClip* Clip = nullptr;
    float Time = 0;  // normalised
};

// Holds a figure still at one time of a clip. The controller is made anew for each figure and has
// a single state, so no transition can lead away from the pose. Advancing by 0 applies it without
// moving the clip on.
void Pose(Animator& animator, AnimationClip* clip, float time) {
    animator.controller = Assets::Create<AnimatorController>("Posing");
    animator.controller->layers = {{.States = {{.Name = "Pose", .Clip = clip}}}};
    animator.Play("Pose", {.NormalizedTime = time});
    animator.Advance(0);
}

// Copies a person into the current stage, places, colours and poses them. The caller must have
// made the right stage current, be it that of a sheet or of a city.
Person& Put(const PersonRecipe& recipe, const Posing& posing, std::string_view look) {
    SceneObject& object = Stage::Current().Copy(recipe.Template());
    object.SetPositionAndRotation(posing.Position, AngleAxis(posing.Turn, Up));
    Person& person = *object.Get<Person>();
    person.Renderer().tint = Rgb(0xC03028);  // a team's colour, on the garment that takes one
    // Near keeps the mesh of the recipe's template. Crowd takes the crowd mesh itself, and far and
    // tiny take the meshes below it, such as the crowd mesh's name followed by /far.
    if (look != "near") person.Renderer().mesh = recipe.CrowdMesh() + (look == "crowd" ? "" : fmt::format("/{}", look));
    Pose(*object.Get<Animator>(), posing.Clip, posing.Time);
    return person;
}

// A stand-in shows where the clip points a gun.
void Arm(Person& person, std::string_view clip) {
    // The clip's name decides: 0.19 for a pistol, 0.8 for a long gun and no box for anything else.
    // The box is moved forward by a quarter of its length, so a long gun reaches from 0.2 behind
    // the hand to 0.6 in front of it, if the mesh is a centred cube of size 1.
    const float length = clip.starts_with("Pistol") ? 0.19f : clip.starts_with("LongGun") ? 0.8f : 0;
    if (length > 0) PutMesh("Box", Rgb(0x202020), {0, 0.06f, length * 0.25f}, {0.03f, 0.04f, length}, &person.HandAnchor());
}

Picture DrawRows(PeopleSheet& sheet, const Request& request, size_t inARow) {
    const std::vector<PersonRecipe*> cast = Cast(request);
    for (size_t i = 0; i < cast.size(); ++i) {
        // A cast smaller than a row spreads over the whole width. In a larger one the last row
        // keeps the spacing of the others: of 15 people at 13 in a row, the last two stand in the
        // first two columns.
        Put(*cast[i], {sheet.Place(i % inARow, std::min(inARow, cast.size())), 180 + request.Turn}, request.Look);
        // The second condition closes a last row that is not full. When the cast fills its rows
        // exactly, both hold for the same person and the row is still finished once.
        if ((i + 1) % inARow == 0 || i + 1 == cast.size()) sheet.FinishRow();
    }
    return sheet.Whole();
}

Picture DrawEverybody(Renderer& renderer, const Request& request) {
    PeopleSheet sheet(renderer, {1950, 460}, -0.1f, 2.05f);
    return DrawRows(sheet, request, 13);
}

Picture DrawFaces(Renderer& renderer, const Request& request) {
    PeopleSheet sheet(renderer, {1950, 400}, 1.08f, 2.02f);
    return DrawRows(sheet, request, 9);
}

// One row of dogs, each in another clip at a chosen time. FinishRow clears away persons, not dogs,
// so a second row here would need its own clearing.
Picture DrawDogs(Renderer& renderer, const Request& request) {
    constexpr std::pair<const char*, float> Acts[] = {
        {"Stand", 0.1f}, {"Walk", 0.1f}, {"Trot", 0.2f}, {"Gallop", 0.6f}, {"Sit", 0}};
    PeopleSheet sheet(renderer, {1920, 360}, -0.1f, 1.02f);
    for (size_t i = 0; i < std::size(Acts); ++i) {
        SceneObject& dog = Stage::Current().Create("Dog");
        dog.SetPositionAndRotation(sheet.Place(i, std::size(Acts)), AngleAxis(110 + request.Turn, Up));
        Animator& animator = dog.Add<Animator>();
        dog.Add<Dog>().Build();
        // Comes after Build, so that the dog's body is there when the pose is applied.
        Pose(animator, &Load<AnimationClip>("Dogs", Acts[i].first), Acts[i].second);
    }
    sheet.FinishRow();
    return sheet.Whole();
}

// Ragdolls, pushed from behind in mid-stride: a moment later, and at rest.
Picture DrawFallen(Renderer& renderer, const Request& request) {
    constexpr size_t InARow = 6;
    PeopleSheet sheet(renderer, {1920, 360}, -0.3f, 1.9f);
    const std::vector<PersonRecipe*> cast = Cast(request);
    // At 0.02 s a step these are 0.3, 0.6 and 4 seconds after the push. Each row starts with new
    // people, since FinishRow has removed the last ones.
    for (const int steps : {15, 30, 200}) {
        for (size_t i = 0; i < InARow; ++i) {
            // They start 0.6 to the left of their column because the push carries them to the
            // right. The clip time grows by 0.15 per column, from 0 to 0.75, so that they fall
            // from different points of the stride.
            const Posing posing{sheet.Place(i, InARow) - Right * 0.6f, 90 + request.Turn,
                                &Load<AnimationClip>("People/Clips", "Walking"), 0.15f * static_cast<float>(i)};
            // A cast of fewer than six is repeated, so one person fills the row. Of a larger cast
            // the first six are shown.
            Person& person = Put(*cast[i % cast.size()], posing, request.Look);
            person.SetLimp(true);
            // The push goes to the right whatever --turn says, so it comes from behind only when
            // that is 0. It follows SetLimp, so that it meets a body that is already limp.
            person.BoneObject(Bone::Chest).Get<RigidBody>()->AddForce(Right * 40.0f, ForceMode::Impulse);
        }
        for (int step = 0; step < steps; ++step) Stage::Current().Frame(0.02f);
        sheet.FinishRow();
    }
    return sheet.Whole();
}

// Two rows of the same eight moments, from the front and from the side. Without --person it is the
// Player who acts, not everybody as in the other views.
Picture DrawClip(Renderer& renderer, const Request& request) {
    constexpr size_t Moments = 8;
    PeopleSheet sheet(renderer, {1920, 420}, -0.1f, 2.15f);
    AnimationClip& clip = Load<AnimationClip>("People/Clips", request.Clip);
    const PersonRecipe& recipe = request.People.empty() ? Load<PersonRecipe>("People", "Player") : *Cast(request).front();
    for (const float turn : {180.0f, 90.0f}) {
        for (size_t i = 0; i < Moments; ++i) {
            // A loop ends where it begins, so its times go from 0 to 7/8 and do not show the same
            // pose twice. Any other clip goes from 0 to 7/7, which includes its last pose.
            const float time = static_cast<float>(i) / (clip.Data()->Loops ? Moments : Moments - 1);
            Arm(Put(recipe, {sheet.Place(i, Moments), turn + request.Turn, &clip, time}, request.Look), clip.Name());
        }
        sheet.FinishRow();
    }
    return sheet.Whole();
}

// Before the sunlit shop nearest to the crossing in the city's middle: z leads from the wall to the street.
Placement PavementIn(const city::CityLayout& layout) {
    std::optional<city::Door> best;
    const auto distance = [&](const city::Door& door) { return Distance(door.Position, layout.Sights.Crossing); };
    for (const city::BlockLayout& block : layout.Blocks) {
        for (const city::House& house : block.Houses) {
            // The door must face nearly along negative z, within about 26 degrees, and the house
            // must have a shop.
            const bool suits = house.Door.Outward.z < -0.9f && house.Look.Facade != city::Facade::WithoutShops;
            // Of two doors at the same distance the first one found stays.
            if (suits && (!best || distance(house.Door) < distance(*best))) best = house.Door;
        }
    }
    if (!best) throw std::runtime_error("The city has no shop in the sun");
    const Quat outward = LookRotation(best->Outward);
    // Moves 6 to the side as seen along the outward direction and keeps that rotation, so the
    // places in DrawStreet can be given relative to the shop wall.
    return Placement::Of(best->Position + outward * Right * 6.0f, outward);  // clear of the door
}

// Both points are in the pavement's own coordinates, with x along the wall and z towards the
// street.
struct StreetView {
    Vec3 From, To;  // on the pavement
    float FieldOfView = 60;
};

// Starts a whole city, finds a stretch of pavement and puts walkers on it by hand. They are added
// after the last Run, so they keep exactly the places and poses given here.
Picture DrawStreet(Renderer& renderer, const Request& request, const StreetView& view) {
    struct Walker {
        const char* Name;
        float X, Z, Turn, Time;
    };
    constexpr Walker Walkers[] = {{"Chidi", -1.25f, 0.7f, -90, 0.27f}, {"Hana", -1.1f, 1.8f, -94, 0.72f},
                                  {"Emil", 0.45f, 0.8f, -90, 0.2f},    {"Ada", -0.35f, 2.35f, -90, 0.22f},
                                  {"Farah", 2.0f, 1.05f, 90, 0.7f},    {"Bruno", 0.3f, 2.9f, -88, 0.7f},
                                  {"Joy", 3.5f, 1.9f, -90, 0.2f},      {"Dana", 1.5f, 3.3f, -90, 0.76f},
                                  {"Ivo", 6.2f, 2.4f, -90, 0.2f},      {"Gus", 4.6f, 3.4f, 90, 0.23f}};
    city::CityRun run(city::CityRun::DefaultScene, [](city::CityPlan& plan) { plan.Roads.Lanes = 2, plan.Cars = 0; });
    if (!run.Start()) throw std::runtime_error("The city does not start");
    const Placement pavement = PavementIn(*run.Builder()->Layout());
    // The yaw of the direction from wall to street. The walkers' turns are added to it, so that 90
    // and -90 lead along the pavement whichever way the shop faces.
    const float facing = ToEuler(LookRotation(pavement.Z)).y;
    // Set before the city runs, so that its second of life is already centred on the place to be
    // drawn.
    run.SetCullPoint(pavement.Position);
    run.Run(1);

    AnimationClip& walk = Load<AnimationClip>("People/Clips", "Walking");
    for (const auto& [name, x, z, turn, time] : Walkers)
        Put(*Cast({.People = {name}}).front(), {pavement.ToWorld({x, 0, z}), facing + turn, &walk, time}, request.Look);
    Put(Load<PersonRecipe>("People", "Player"), {pavement.ToWorld({-5, 0, 2.2f}), facing + 90, &walk, 0.2f}, request.Look);
    PutMesh("Saloon", Rgb(0x2F5D8C), pavement.ToWorld({6.2f, 0, 5.15f}), Vec3(1))
        .Owner()
        .SetRotation(AngleAxis(facing - 90, Up));

    // A point needs the pavement's position and rotation, a direction its rotation alone; hence
    // ToWorld for one and Along for the other.
    run.Camera().Owner().SetPositionAndRotation(pavement.ToWorld(view.From), LookRotation(pavement.Along(view.To - view.From)));
    run.Camera().fieldOfView = view.FieldOfView;
    renderer.Draw(run.Stage(), {1280, 720});
    return renderer.Read();
}

// Shoulder and distant name no field of view and get the 60 degrees of StreetView.
Picture DrawView(Renderer& renderer, const Request& request, std::string_view view) {
    if (view == "row") return DrawEverybody(renderer, request);
    if (view == "faces") return DrawFaces(renderer, request);
    if (view == "dogs") return DrawDogs(renderer, request);
    if (view == "fallen") return DrawFallen(renderer, request);
    if (view == "street") return DrawStreet(renderer, request, {{-4, 1.62f, 5.4f}, {0.7f, 1.05f, 2.5f}, 42});
    if (view == "shoulder") return DrawStreet(renderer, request, {{-7.5f, 1.7f, 1.65f}, {0, 0.25f, 1.65f}});
    if (view == "distant") return DrawStreet(renderer, request, {{-57, 1.7f, 18}, {0, 1.7f, 2}});
    throw UsageError(fmt::format("--view takes row, faces, dogs, fallen, street, shoulder or distant, not \"{}\"", view));
}

// Checks the options before it opens a window, except for the name of the view, which DrawView
// checks. A clip takes precedence over the view, whose default is row, and Refuse keeps the two
// from being given together.
int DrawPeople(std::span<const std::string> arguments) {
    Options options(arguments);
    if (options.Has("--clip")) options.Refuse({"--view"}, "beside --clip");
    Request request{.Clip = options.Text("--clip", ""),
                    .Look = options.Text("--look", "near"),
                    .Turn = static_cast<float>(options.Number("--turn", 0, -360, 360))};
    // People stays empty without the option, and Cast takes that to mean everybody.
    if (options.Has("--person")) request.People.push_back(options.Text("--person", ""));
    const std::string view = options.Text("--view", "row"), file = options.Text("--picture", "people.png");
    options.ExpectNoMore();
    if (request.Look != "near" && request.Look != "crowd" && request.Look != "far" && request.Look != "tiny")
        throw UsageError(fmt::format("--look takes near, crowd, far or tiny, not \"{}\"", request.Look));

    const Window window = Window::Hidden();
    Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
    return (request.Clip.empty() ? DrawView(renderer, request, view) : DrawClip(renderer, request)).Save(file) ? 0 : 1;
}

}  // namespace

COMMAND(
    "draw-people",
    "[--picture FILE] [--clip NAME | --view row|faces|dogs|fallen|street|shoulder|distant] [--person NAME] [--look near|crowd|far|tiny] [--turn DEGREES]",
    "Draws everybody, or one person at eight moments of a clip, from the front and the side", DrawPeople);

}  // namespace engine
