/*
 * Checks the game's people from recipe to ragdoll: mesh sizes, foot contact, joints, aiming,
 * sitting, falling and the bodies they leave. Tests put copies of a recipe's template on a stage,
 * give the animator a clip or a controller, step time and then measure bones, rigid bodies or
 * skinned vertices. Lengths are in metres, and a person faces along z until turned. Many limits
 * are tolerances on simulated motion, so a change to a clip, the skeleton or the frame step can
 * shift the results. The last test writes its own content instead of using the game's.
 */
#include "engine/animation/Animator.h"
#include "engine/base/Random.h"
#include "engine/people/Fallen.h"
#include "engine/people/Person.h"
#include "engine/people/PersonClips.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Joint.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"
#include "engine/render/Skinning.h"
#include "engine/scene/AssetsIn.h"
#include "tests/engine/scene/TestContent.h"

namespace engine {

namespace {

using enum Bone;

// gtest makes a new fixture, and with it a new stage, for each test, so people and colliders of
// one test cannot disturb another.
struct People : testing::Test {
    // Passers-by come first, then the recipes found under `People`. The ragdoll test takes the
    // first 25 by index, so there must be at least that many.
    static std::vector<PersonRecipe*> Everybody() {
        std::vector<PersonRecipe*> all = AssetsIn<PersonRecipe>("People/PassersBy");
        std::ranges::copy(AssetsIn<PersonRecipe>("People"), std::back_inserter(all));
        return all;
    }
    static std::vector<AnimationClip*> AllClips() {
        std::vector<AnimationClip*> clips;
        // The path is relative, so the tests must run from the folder that holds `content`. The
        // order of a directory is not fixed, which is why tests put the clip's name in a trace.
        // The stem drops the file's extension, because assets are loaded by their bare names.
        for (const auto& file : std::filesystem::directory_iterator("content/People/Clips"))
            clips.push_back(Assets::Load<AnimationClip>("People/Clips/" + file.path().stem().string()));
        return clips;
    }
    static const Mesh& MeshCalled(const std::string& name) { return Meshes::Find(MeshNamed(name))->Shape; }
    // Applies the renderer's posed bones to its mesh on the CPU. The result is in the world, so
    // `HeightsOf` can be compared with a floor or a roof as well as with a person's own height.
    static std::vector<SkinnedVertex> SkinOf(const Person& person) {
        return Skin(MeshCalled(person.Renderer().mesh), person.Renderer().PosedBones());
    }
    static auto HeightsOf(const Person& person) {
        const auto [low, high] = std::ranges::minmax(SkinOf(person), {}, [](const SkinnedVertex& at) { return at.Position.y; });
        return std::pair(low.Position.y, high.Position.y);
    }
    static Animator& AnimatorOf(const Person& person) { return *person.Owner().Get<Animator>(); }

    // The animator gets one layer with one state, so the clip plays without blending. Without a
    // clip that state is empty and the person stands upright, which the check of heights relies
    // on. Tests of blends replace this controller before they step time.
    Person& Put(const PersonRecipe& recipe, AnimationClip* clip = nullptr) {
        Person& person = *stage.Copy(recipe.Template()).Get<Person>();
        Ref<AnimatorController>& controller = AnimatorOf(person).controller = Assets::Create<AnimatorController>("OneClip");
        controller->layers = {{.States = {{.Name = "Only", .Clip = clip}}}};
        return person;
    }
    void LayGround() {
        auto& ground = stage.Create("Ground").Add<BoxCollider>();
        ground.SetSize({900, 2, 900});
        // The box is 2 high and its centre is 1 below the origin, so its top lies at y = 0, where
        // the soles belong.
        ground.SetCenter(-Up);
    }
    void Pass(float seconds) {
        // At 0.02 s a frame, 0.3 s makes 15 frames. Rounding keeps a product that falls just short
        // of a whole number from losing a frame.
        for (int frame = 0; frame < std::lround(seconds * 50); ++frame) stage.Frame(0.02f);
    }

    Stage stage;
    PersonRecipe& shortest = *Assets::Load<PersonRecipe>("People/PassersBy/Nora");
    PersonRecipe& tallest = *Assets::Load<PersonRecipe>("People/PassersBy/Ivo");
};

TEST_F(People, AreOfTrueSizeAndWithinTheirBudgets) {
    // Stands before the loading and mesh building below, so that their complaints are caught; each
    // line logged becomes a failure at the end.
    LogCapture log;
    EXPECT_FALSE(AssetsIn<PersonRecipe>("People/PassersBy").empty());
    for (const PersonRecipe* recipe : Everybody()) {
        SCOPED_TRACE(recipe->Name());
        const Mesh &crowd = MeshCalled(recipe->CrowdMesh()), &far = MeshCalled(recipe->CrowdMesh() + "/far"),
                   &tiny = MeshCalled(recipe->CrowdMesh() + "/tiny");
        // `Triangles` holds three indices for each triangle, hence the division by 3.
        EXPECT_THAT(MeshCalled(recipe->NearMesh()).Triangles.size() / 3,
                    testing::AllOf(testing::Gt(1500u), testing::Lt(2600u)));
        EXPECT_LT(crowd.Vertices.size(), 800u);
        EXPECT_LT(far.Triangles.size() / 3, 130u);
        EXPECT_LT(tiny.Triangles.size() / 3, 30u);
        // The simpler meshes save on triangles alone and keep the vertex count of the crowd mesh.
        for (const Mesh* simple : {&far, &tiny}) EXPECT_EQ(simple->Vertices.size(), crowd.Vertices.size());
        const auto [sole, crown] = HeightsOf(Put(*recipe));
        EXPECT_NEAR(sole, 0, 0.002f);
        // Headwear sits above the crown, so it gets twice the tolerance.
        EXPECT_NEAR(crown, recipe->Height, recipe->Headwear == Headwear::None ? 0.025f : 0.05f);
    }
    for (const LogLine& line : log.Lines()) ADD_FAILURE() << line.Text;
}

TEST_F(People, CanWearAnyGarmentsTogether) {
    // The fixed seed gives the same 150 outfits in each run, so the index in a failure is enough
    // to find the outfit again. Braced initialisers are evaluated in order, so adding or moving a
    // field below changes the outfits that follow.
    RandomGenerator random(7);
    // Picks a value from 0 up to `last`. The values named below must therefore be the last of
    // their enums; one added after them would go untried until it is named here.
    const auto any = [&]<typename T>(T last) { return static_cast<T>(random.NextInt(0, static_cast<int>(last) + 1)); };
    for (int i = 0; i < 150; ++i) {
        const PersonMeshes meshes = MakeMeshes({.Sex = any(Sex::Woman),
                                                .Build = random.NextFloat(),
                                                .Age = random.NextFloat(16, 100),
                                                .Hair = any(HairStyle::Bun),
                                                .FacialHair = any(FacialHair::Beard),
                                                .Glasses = any(true),
                                                .Top = any(TopGarment::Uniform),
                                                .Tie = any(true) ? std::optional(Color()) : std::nullopt,
                                                .Legs = any(LegGarment::Skirt),
                                                .Shoes = any(Footwear::Boots),
                                                .Headwear = any(Headwear::Hood),
                                                .Bag = any(Bag::Satchel)});
        EXPECT_LT(meshes.Crowd.Vertices.size(), 800u) << i;
        EXPECT_LT(meshes.Far.Triangles.size() / 3, 130u) << i;
        EXPECT_TRUE(std::ranges::all_of(meshes.Near.Vertices, [](const MeshVertex& at) {
            return Length(at.Position) < 1.85f && at.Detail.z <= 1;
        })) << i;
    }
}

TEST_F(People, TakeAHatThatIsMergedOntoTheirBones) {
    MeshBuilder build;
    build.Box(Up * 0.2f, Vec3(0.1f));
    // The hat comes second, so the last triangle index of the merged mesh belongs to it.
    std::array parts{MeshCalled(tallest.NearMesh()), build.Take()};
    parts[1].Bones = {{"Head"}};
    const Mesh merged = MergeSkinned(parts);
    const PerBone<Placement> bones = tallest.BonesIn(PoseAt(*Assets::Load<AnimationClip>("People/Clips/Land")->Data(), 0.3));
    // The same hat vertex is reached in two ways: skinned as part of the merged mesh, and carried
    // straight by the head bone. They agree only if merging linked the hat's own first bone to the
    // head of the body.
    EXPECT_LT(Distance(Skin(merged, bones).at(merged.Triangles.back()).Position,
                       bones[Head].ToWorld(parts[1].Vertices[parts[1].Triangles.back()].Position)),
              1e-4f);
}

struct Footwork {
    float Slide = 0, Lowest = 0;  // of a planted foot; of the soles
    float Contacts = 0;           // heels and balls on the ground, on average
};

// Carries a person along for a stride and a half.
Footwork WalkAlong(Person& person, const Vec3& velocity) {
    constexpr int Steps = 150;
    Animator& animator = People::AnimatorOf(person);
    // The length is read once, so callers set the animator's controller and parameters first. A
    // clip of 1 s gives steps of 0.01 s, and 150 of them cover 1.5 s.
    const float step = animator.CurrentState().Length * 1.5f / Steps;
    std::array<std::optional<Vec3>, 4> planted;  // heel and ball of each foot
    Footwork feet;
    for (int i = 0; i < Steps; ++i) {
        // The body is moved from outside, so a foot stays in place only if the clip carries it
        // back as fast as the body goes forward.
        person.Owner().SetPosition(person.Owner().Position() + velocity * step);
        animator.Advance(step);
        for (size_t point = 0; point < planted.size(); ++point) {
            const SceneObject& foot = person.BoneObject(point < 2 ? LeftFoot : RightFoot);
            // Points 0 and 1 are the left heel and ball, 2 and 3 the right ones. The foot bone
            // sits at the ankle, so the sole is `AnkleHeight` below it.
            const Vec3 at = foot.ToWorld({0, -skeleton::AnkleHeight, point % 2 ? skeleton::Ball : skeleton::Heel});
            // A point higher than 3 mm is lifted and forgets its place. The first step on the
            // ground sets a new place, and later steps measure how far the point has slid from it,
            // height left out. Each later step adds 1/150, so one point down for 51 steps in a row
            // counts as 50/150, a third of a contact.
            if (at.y > 0.003f) planted[point].reset();
            else if (!planted[point]) planted[point] = at;
            else feet.Slide = std::max(feet.Slide, Length(Flat(at - *planted[point]))), feet.Contacts += 1.0f / Steps;
            feet.Lowest = std::min(feet.Lowest, at.y);
        }
        // The four points miss the rest of the shoe, so the whole mesh is skinned as well, but
        // only at each fifth step, 30 times in all.
        if (i % 5 == 0) feet.Lowest = std::min(feet.Lowest, People::HeightsOf(person).first);
    }
    return feet;
}

TEST_F(People, PlantTheirFeetInEveryWalkAndRun) {
    for (AnimationClip* clip : AllClips()) {
        // Clips that stay on the spot have no velocity to hold the feet against.
        if (clip->Data()->Travel == Zero) continue;
        for (const PersonRecipe* recipe : {&shortest, &tallest}) {
            SCOPED_TRACE(clip->Name() + ", " + recipe->Name());
            // `Travel` is not scaled by height, so the shortest and the tallest must both keep
            // their feet still at the same speed.
            const Footwork feet = WalkAlong(Put(*recipe, clip), clip->Data()->Travel);
            EXPECT_LT(feet.Slide, 0.02f);
            EXPECT_GT(feet.Lowest, -0.01f);
            // Without this a clip that floats above the ground would pass, since feet that never
            // touch it cannot slide.
            EXPECT_GT(feet.Contacts, 1 / 3.0f);
        }
    }
}

// Between two clips a foot may skim the ground, but it is not dragged through it.
TEST_F(People, LiftTheirFeetBetweenTheGaitsOfABlend) {
    for (const float speed : {1.8f, 3.0f, 4.0f}) {
        for (const float heading : {0.0f, 22.0f, -67.0f, 115.0f, -157.0f}) {
            SCOPED_TRACE(fmt::format("{} m/s, {} degrees", speed, heading));
            // The person is not turned, so headings other than 0 make them walk sideways or
            // backwards and mix several clips. The same velocity goes to the animator and to
            // `WalkAlong`; if they differed, the feet would slide however good the blend was.
            const Vec3 velocity = AngleAxis(heading, Up) * Forward * speed;
            Person& person = Put(tallest);
            AnimatorOf(person).controller = Assets::Load<AnimatorController>("People/Controllers/OnFoot");
            AnimatorOf(person).SetFloat("VelocityX", velocity.x);
            AnimatorOf(person).SetFloat("VelocityZ", velocity.z);
            const Footwork feet = WalkAlong(person, velocity);
            EXPECT_LT(feet.Slide, 0.2f);
            EXPECT_GT(feet.Lowest, -0.025f);
        }
    }
}

// The velocities are those at which the city moves its characters.
TEST_F(People, KeepTheirFeetPlantedWhileTheyFaceTheirAim) {
    const struct {
        float Heading, Speed, Side, Forward;
    } ways[] = {{0, 4, 0, 1},          {-45, 4, 0.5f, 1},        {90, 4, -1, 1},      {-70, 4, 0.78f, 1}, {180, 2.8f, 0, -1},
                {135, 2.8f, 0.5f, -1}, {-102, 2.8f, -0.87f, -1}, {0, 0.74f, 0, 0.3f}, {0, 2.85f, 0, 0.8f}};
    for (const auto& [heading, speed, side, forward] : ways) {
        SCOPED_TRACE(fmt::format("{} m/s, {} degrees", speed, heading));
        Person& person = Put(tallest);
        AnimatorOf(person).controller = Assets::Load<AnimatorController>("People/Controllers/Character");
        AnimatorOf(person).SetFloat("xInput", side);
        AnimatorOf(person).SetFloat("yInput", forward);
        // Gives the animator a second to settle, since `WalkAlong` takes the length of the current
        // state at its start.
        AnimatorOf(person).Advance(1);
        const Footwork feet = WalkAlong(person, AngleAxis(heading, Up) * Forward * speed);
        EXPECT_LT(feet.Slide, 0.035f);
        EXPECT_GT(feet.Lowest, -0.025f);
    }
}

TEST_F(People, HaveClipsWhoseLoopsCloseAndWhoseJointsBendTheRightWay) {
    LogCapture log;
    for (const AnimationClip* clip : AllClips()) {
        SCOPED_TRACE(clip->Name());
        const Motion& motion = *clip->Data();
        const auto change = [&](double from, double to) {
            const PerBone<Placement> a = tallest.BonesIn(PoseAt(motion, from)), b = tallest.BonesIn(PoseAt(motion, to));
            float most = 0;
            for (const Bone bone : AllBones) most = std::max(most, Distance(a[bone].Position, b[bone].Position));
            return most;
        };
        // Pose times are fractions of the clip. For a clip that loops, no bone may move by 1 mm or
        // more between its very end and its start, or a jerk would show in each round.
        EXPECT_TRUE(!motion.Loops || change(0.99999, 0) < 0.001f);
        for (double time = 0; time < 1; time += 0.05) {
            const BodyPose pose = PoseAt(motion, time);
            for (const BodySide side : BothSides) {
                // A shin or forearm hangs along -Up before its turn. A bent knee must take the
                // foot backwards, to negative z, and a bent elbow the hand forwards, to positive
                // z.
                EXPECT_LE((pose.Turns[OnSide(side, RightShin)] * -Up).z, 0);
                EXPECT_GE((pose.Turns[OnSide(side, RightForearm)] * -Up).z, 0);
            }
        }
    }
    for (const LogLine& line : log.Lines()) ADD_FAILURE() << line.Text;
}

TEST_F(People, RunAndAimAtOnce) {
    for (const PersonRecipe* recipe : {&shortest, &tallest}) {
        Person& person = Put(*recipe);
        Animator& animator = AnimatorOf(person);
        animator.controller = Assets::Load<AnimatorController>("People/Controllers/OnFoot");
        // The grip hangs on the hand anchor, so the left hand has to follow a target that itself
        // moves with the animation.
        SceneObject& grip = stage.Create("Grip", &person.HandAnchor());
        grip.SetLocalPosition({-0.05f, 0, 0.22f});
        animator.Goal(Limb::LeftHand) = {.Weight = 1, .Target = grip};
        animator.SetBool("IsAiming", true);
        // Turned away from the axes of the world, so that mixing up directions of the world and of
        // the body shows.
        person.Owner().SetRotation(AngleAxis(70, Up));
        for (const Vec2 velocity : {Vec2(0, 4), Vec2(-4, 0), Vec2(1, -2)}) {
            animator.SetFloat("VelocityX", velocity.x);
            // The second part of the `Vec2` is the speed forwards, which the animator calls z.
            animator.SetFloat("VelocityZ", velocity.y);
            // Leaves time for the blend from the previous direction before anything is measured.
            Pass(0.3f);
            float widestStep = 0;
            for (int frame = 0; frame < 40; ++frame) {
                stage.Frame();
                EXPECT_GT(Dot(person.HandAnchor().Forward(), person.Owner().Forward()), std::cos(3 * DegreesToRadians));
                EXPECT_LT(Distance(person.BoneObject(LeftHand).Position(), grip.Position()), 0.01f);
                widestStep = std::max(
                    widestStep, Distance(person.BoneObject(LeftFoot).Position(), person.BoneObject(RightFoot).Position()));
            }
            // The feet must at some moment be well apart; otherwise the aim might hold only
            // because the legs had stopped running.
            EXPECT_GT(widestStep, 0.35f);
        }
    }
}

TEST_F(People, SitUnderTheRoofOfASaloonWithTheirFeetOnThePedals) {
    constexpr float Floor = 0.28f, Roof = 1.4f;
    for (const PersonRecipe* recipe : Everybody()) {
        Person& person = Put(*recipe, Assets::Load<AnimationClip>("People/Clips/Driving"));
        person.Owner().SetPosition(Up * Floor);
        // The pedals are given in the world, so they include the height of the floor on which the
        // person is placed.
        const Vec3 left(-0.18f, Floor + 0.1f, 0.55f), right(0.1f, Floor + 0.14f, 0.68f);
        AnimatorOf(person).Goal(Limb::LeftFoot) = {.Weight = 1, .Position = left};
        AnimatorOf(person).Goal(Limb::RightFoot) = {.Weight = 1, .Position = right};
        stage.Frame();
        EXPECT_LT(Distance(person.BoneObject(LeftFoot).Position(), left), 0.01f);
        EXPECT_LT(Distance(person.BoneObject(RightFoot).Position(), right), 0.01f);
        // Knees above the hips show that he really sits with his legs up, and does not merely
        // reach the pedals.
        EXPECT_GT(person.BoneObject(LeftShin).Position().y, person.BoneObject(LeftThigh).Position().y);
        EXPECT_LT(HeightsOf(person).second, Roof) << recipe->Name();
        EXPECT_EQ(person.groundSpot, 0);
    }
}

TEST_F(People, AreListedWithTheBonesThatThePlainFunctionUses) {
    Person& person = Put(tallest, Assets::Load<AnimationClip>("People/Clips/Running"));
    person.Owner().SetPositionAndRotation({1, 0, 5}, AngleAxis(40, Up));
    // With the person's own renderer off, the outfit is the one mesh left to be seen. It is made
    // for the shortest but worn by the tallest, so bones taken from the wrong recipe would show.
    person.Renderer().SetEnabled(false);
    SkinnedRenderer& outfit = person.AddOutfit(shortest);
    outfit.Owner().SetActive(true);
    Pass(0.2f);
    MeshList list;
    SceneView().Fill(list, {}, DrawnScene::Of(stage));
    EXPECT_EQ(list.Count(MeshList::FirstShadow), 1u);
    EXPECT_EQ(list.Count(MeshList::SeeThrough), 1u) << "the spot on the ground";
    const std::vector<MeshList::Listed> seen = list.Read(MeshList::Eye);
    ASSERT_EQ(seen.size(), 1u);
    const Mesh& mesh = MeshCalled(shortest.NearMesh());
    const std::vector<Placement> posed = outfit.PosedBones();
    for (size_t bone = 0; bone < BoneCount; ++bone) {
        // `Numbers` is read as a row of placements, one for each bone in the order of
        // `mesh.Bones`, so this cast depends on how the list lays them out.
        const Placement& listed = reinterpret_cast<const Placement*>(seen[0].Numbers)[bone];
        // The listed bones are relative to the place of the drawn mesh, while the plain function
        // works in the world, so the place is applied first. The point `Up`, unlike the origin,
        // also reveals a wrong turn.
        EXPECT_LT(Distance(seen[0].Drawn->Place.ToWorld(listed.ToWorld(Up)),
                           SkinPlacement(mesh.Bones[bone], posed[bone]).ToWorld(Up)),
                  1e-4f);
    }
}

TEST_F(People, FallAsRagdollsFromTheStrongestPushAndComeToRest) {
    LayGround();
    std::vector<Person*> people;
    const std::vector<PersonRecipe*> recipes = Everybody();
    for (size_t i = 0; i < 25; ++i) {
        people.push_back(&Put(*recipes[i], i % 2 ? Assets::Load<AnimationClip>("People/Clips/Running") : nullptr));
        // 25 people at steps of 14.4 degrees fill a circle of radius 30. The push below has the
        // same heading, so they fly outwards and away from each other.
        people.back()->Owner().SetPosition(AngleAxis(14.4f * i, Up) * Forward * 30.0f);
    }
    Pass(0.3f);
    for (size_t i = 0; i < people.size(); ++i) {
        // Taken before the person goes limp, to show that the ragdoll starts from the animated
        // pose.
        const Vec3 foot = people[i]->BoneObject(LeftShin).Position();
        people[i]->SetLimp(true);
        const std::vector<RigidBody*> bodies = people[i]->Owner().GetAllInChildren<RigidBody>();
        ASSERT_EQ(bodies.size(), 11u);
        EXPECT_LT(Distance(people[i]->BoneObject(LeftShin).Get<RigidBody>()->Position(), foot), 1e-3f)
            << "from the pose it had";
        // Each of the 11 bodies gets its own impulse of 50, so a person gets 550 in all. The pitch
        // runs through 0, -10, -20 and -30 degrees.
        for (RigidBody* body : bodies)
            body->AddForce(FromEuler({-10.0f * (i % 4), 14.4f * i, 0}) * Forward * 50.0f, ForceMode::Impulse);
    }
    float opening = 0;
    for (int frame = 0; frame < 300; ++frame) {
        stage.Frame(0.02f);
        // The two anchors of a joint should coincide, so their distance tells how far a limb is
        // pulled from its socket. The worst of the 6 simulated seconds counts.
        for (const Joint* joint : stage.FindAll<Joint>())
            opening = std::max(opening, Distance(joint->AnchorInWorld(), joint->ConnectedAnchorInWorld()));
    }
    EXPECT_LT(opening, 0.02f);
    for (Person* person : people) {
        SCOPED_TRACE(person->Name());
        for (const RigidBody* body : person->Owner().GetAllInChildren<RigidBody>()) {
            // A centre of mass this low would mean that the limb has sunk into the ground.
            EXPECT_GT(body->WorldCenterOfMass().y, 0.03f);
            EXPECT_TRUE(body->IsSleeping());
        }
        EXPECT_LT(HeightsOf(*person).second, 0.9f);
    }
    const auto isStretchedOut = [](const Person* person) {
        const Vec3 feet = Lerp(person->BoneObject(LeftFoot).Position(), person->BoneObject(RightFoot).Position(), 0.5f);
        // The distance from feet to neck grows with the person, so the limit is scaled by the
        // recipe.
        return Distance(feet, person->BoneObject(Neck).Position()) > 1.1f * person->recipe->Scale();
    };
    EXPECT_GE(std::ranges::count_if(people, isStretchedOut), 17) << "else they seem to stand on hands and feet";

    // Person 1 has an odd index and so the running clip, which must take over again.
    people[1]->SetLimp(false);
    Pass(0.1f);
    EXPECT_GT(people[1]->BoneObject(Head).Position().y, 1.3f) << "runs again";
    // The ragdoll moved the bones on its own, so their offsets from their parents must be
    // restored, or the body would stay stretched.
    EXPECT_EQ(people[1]->BoneObject(Chest).LocalPosition(), skeleton::OffsetOf(Chest));
}

// Limp people and cars pass through each other, so the flight alone keeps them apart.
TEST_F(People, NeitherFlyHighNorAreSeenInsideTheCarThatRunsThemOver) {
    LayGround();
    const Vec3 saloon{1.8f, 1.45f, 4.6f}, bus{2.5f, 3.1f, 11.5f};
    for (const Vec3& size : {saloon, bus}) {
        for (const float speed : {3.0f, 8.0f, 12.5f, 15.0f, 25.0f, 40.0f}) {
            for (const float beside : {-0.8f, 0.0f, 0.4f}) {
                SCOPED_TRACE(fmt::format("{} m long, {} m/s, {} m beside its middle", size.z, speed, beside));
                Person& person = Put(tallest, Assets::Load<AnimationClip>("People/Clips/Walking"));
                person.Owner().SetPosition({beside, 0, 0});
                stage.Frame();
                person.SetLimp(true);
                // No car is on the stage: this number is the z of its front, which starts half a
                // metre short of the person and moves on by `speed` in the loop.
                float front = -0.5f;
                // The last vector is where the person stands as seen from the middle of the car.
                // That middle is at `front - size.z / 2`, so for the saloon the person is 2.3 +
                // 0.5 = 2.8 ahead of it.
                ThrowLimp(person.Owner(), Throw::ByCar({Forward * speed, size, {beside, 0, size.z / 2 - front}}));
                const auto isInside = [&](const RigidBody* limb) {
                    constexpr float Floor = 0.35f, Bonnet = 1.2f;  // metres
                    const Vec3 at = limb->WorldCenterOfMass();
                    // The first 1.2 m of the saloon are a bonnet 0.9 high, over which a limb may
                    // pass; behind it the car has its full height. The bus is 3.1 high from its
                    // front on. Limbs below `Floor` count as lying under the car.
                    const float behind = front - at.z, top = size == saloon && behind < Bonnet ? 0.9f : size.y;
                    return behind > 0 && behind < size.z && std::abs(at.x) < size.x / 2 && at.y > Floor && at.y < top;
                };
                int framesInside = 0, framesInTheAir = 0;
                float highest = 0;
                for (int frame = 0; frame < 200; ++frame) {
                    stage.Frame(0.02f);
                    front += speed * 0.02f;
                    // Adds one for a frame in which at least one limb is inside, however many
                    // there are.
                    framesInside += std::ranges::any_of(person.Owner().GetAllInChildren<RigidBody>(), isInside);
                    highest = std::max(highest, person.BoneObject(Hips).Position().y);
                    framesInTheAir +=
                        std::ranges::all_of(person.Owner().GetAllInChildren<RigidBody>(),
                                            [](const RigidBody* limb) { return limb->WorldCenterOfMass().y > 0.4f; });
                }
                EXPECT_LE(framesInside, 2);
                // 25 frames are half a second with all the limbs above 0.4 m.
                EXPECT_LT(framesInTheAir, 25) << "beside a fast car he seems to hang there";
                EXPECT_LT(highest, 2) << "he seems to be thrown into the air";
                EXPECT_GT(person.BoneObject(Hips).Position().y, 0.05f);
                EXPECT_LT(person.BoneObject(Hips).Position().y, 0.5f);
                // The next case is thrown from nearly the same spot, so this person has to be out
                // of its way.
                person.Owner().SetActive(false);
            }
        }
    }
}

TEST_F(People, LeaveABodyWhichLiesThereAsLongAsSomebodyLooks) {
    LayGround();
    SceneObject& camera = stage.Create("Camera");
    camera.SetTag("MainCamera");
    camera.Add<SceneCamera>();
    camera.SetPosition({0, 1, -8});
    Person& person = Put(tallest);
    person.SetLimp(true);
    // The fall must be over before the place of the hips is noted, for the body is compared with
    // it later.
    Pass(3);
    const Vec3 hips = person.BoneObject(Hips).Position();
    LeaveBody(person, *person.Owner().GetScene());
    // The body has a `Person` of its own, so this one can get up and go elsewhere.
    person.SetLimp(false);
    person.Owner().SetPosition({0, 0, 50});
    // Looks the body up anew at each call, because a reference would dangle once the body is
    // removed.
    const auto body = [&] { return stage.Find("Body of " + person.Name()); };
    Pass(30);
    ASSERT_TRUE(body());
    EXPECT_LT(Distance(body()->Get<Person>()->BoneObject(Hips).Position(), hips), 0.02f);
    MeshList list;
    SceneView().Fill(list, {.Eyes = camera.Get<SceneCamera>()->View()}, DrawnScene::Of(stage));
    EXPECT_EQ(list.Count(MeshList::SeeThrough), 2u) << "spots on the ground, his and that of the body";
    // With the camera's back to it, the body is gone within 11 s, though it outlasted 30 s in
    // view.
    camera.SetRotation(AngleAxis(180, Up));
    Pass(11);
    EXPECT_FALSE(body());

    // The person is still at z = 50, so the new body lies 20 in front of the camera instead of 8.
    // It stays in view, yet goes between 110 and 122 s.
    camera.SetPositionAndRotation({0, 1, 30}, Identity);
    person.SetLimp(true);
    LeaveBody(person, *person.Owner().GetScene());
    Pass(110);
    EXPECT_TRUE(body());
    Pass(12);
    EXPECT_FALSE(body()) << "from afar, it doesn't lie there for ever";
}

TEST_F(People, DoNotStayOnTheirKneesWhenTheyCollapseWithoutAPush) {
    LayGround();
    std::vector<Person*> people;
    for (const char* clip : {"Idle", "Walking", "PistolAim"}) {
        for (const PersonRecipe* recipe : {&shortest, &tallest}) {
            people.push_back(&Put(*recipe, Assets::Load<AnimationClip>(fmt::format("People/Clips/{}", clip))));
            people.back()->Owner().SetPosition(Right * 5.0f * static_cast<float>(people.size()));
        }
    }
    // One frame puts them into the pose of their clip, from which the collapse then starts.
    stage.Frame();
    for (Person* person : people) person->SetLimp(true);
    Pass(4);
    for (const Person* person : people) {
        // Somebody kneeling would have hips higher than this. Being asleep shows that the pose is
        // final and not a moment of the fall.
        EXPECT_LT(person->BoneObject(Hips).Position().y, 0.35f);
        EXPECT_TRUE(person->BoneObject(Hips).Get<RigidBody>()->IsSleeping());
    }
}

TEST_F(People, LieFlatThoughTheyFellAgainstAWallOrABin) {
    LayGround();
    const Vec3 wall{5, 6, 4}, post{0.16f, 6, 0.16f}, bin{0.5f, 0.9f, 0.5f};
    std::vector<Person*> people;
    std::vector<Vec3> ways;
    for (const Vec3& size : {wall, post, bin}) {
        for (const char* clip : {"Idle", "Walking", "PistolAim"}) {
            for (float turn = 0; turn < 360; turn += 45) {
                // Eight directions for each clip and obstacle make 72 people, 10 apart. They are
                // not turned, so they fall against the obstacle forwards, sideways and backwards.
                const Vec3 place = Right * 10.0f * static_cast<float>(people.size()), way = AngleAxis(turn, Up) * Forward;
                SceneObject& obstacle = stage.Create("Obstacle");
                obstacle.SetPositionAndRotation(place + way * 0.6f, LookRotation(way));
                auto& box = obstacle.Add<BoxCollider>();
                box.SetSize(size);
                // The box starts at the obstacle's origin and reaches away from the person, so its
                // near face is 0.6 off whatever its depth.
                box.SetCenter({0, size.y / 2, size.z / 2});
                people.push_back(&Put(tallest, Assets::Load<AnimationClip>(fmt::format("People/Clips/{}", clip))));
                people.back()->Owner().SetPosition(place);
                ways.push_back(way);
            }
        }
    }
    stage.Frame();
    for (size_t i = 0; i < people.size(); ++i) {
        people[i]->SetLimp(true);
        for (RigidBody* body : people[i]->Owner().GetAllInChildren<RigidBody>())
            body->AddForce(ways[i] * 10.0f, ForceMode::Impulse);
    }
    Pass(6);
    const auto isUp = [](const Person* person) {
        // Hips or neck too high means that they lean on the obstacle or sit against it.
        return person->BoneObject(Hips).Position().y > 0.35f || person->BoneObject(Neck).Position().y > 0.45f;
    };
    EXPECT_LE(std::ranges::count_if(people, isUp), 3) << "of " << people.size();
}

struct HandMadePeople : TestContent {
    HandMadePeople() : TestContent(StageMode::Playing) {}
};

TEST_F(HandMadePeople, AppearInATemplateThoughSomeLinesAreWrong) {
    Write("Bob.asset", "PersonRecipe\n  height 1.6\n  top Toga\n  legs Shorts\n");
    Write("Wave.asset", "PoseClip\n  like @Wave.asset\n  keys\n    - rightHand 0.3 1.7 0.1\n      nose 1 2 3\n    - time 9\n");
    Write("Waving.asset", "AnimatorController\n  layers\n    - states\n        - clip @Wave.asset\n");
    Write("Bob.template", "object Bob\n  Person\n    recipe @Bob.asset\n  Animator\n    controller @Waving.asset\n");
    // Created before the template is loaded, since that is when the complaints about the files can
    // arise.
    LogCapture log;
    stage->Copy(*Assets::LoadTemplate("Bob"));
    stage->Frame();
    const Person& bob = *stage->FindFirst<Person>();
    // The hand's height in the clip is scaled to the person: 1.7 for a body of 1.75 becomes about
    // 1.554 for Bob's 1.6.
    EXPECT_NEAR(bob.BoneObject(RightHand).Position().y, 1.7f * 1.6f / 1.75f, 0.01f);
    EXPECT_EQ(bob.recipe->Legs, LegGarment::Shorts);
    for (const char* named : {"Bob.asset:3", "Wave.asset:5", "Wave.asset:6: the key at 9 s"})
        EXPECT_TRUE(log.Contains(named)) << named;
}

}  // namespace
}  // namespace engine
