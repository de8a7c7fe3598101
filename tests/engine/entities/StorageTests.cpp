/*
 * Exercises entity storage through its public calls: handles, components, copies, queries, command
 * buffers, hashes and misuse reports. The small component types at the top differ mainly in their
 * base, and with it in how they are switched, shared, copied or destroyed. Each test builds its
 * own EntityManager, but the worker pool is shared, and two tests leave it with the thread count
 * they set last. Larger tests work out the expected result beside the storage with plain
 * containers and compare the two.
 */
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/Query.h"
#include "engine/entities/QueryScope.h"
#include "engine/entities/RecordRef.h"
#include "engine/entities/WorldHash.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

using namespace engine;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

struct Speed {
    // The test of changes relies on this default: its first frames ask for 3 and so write nothing
    // to a fresh Speed.
    float Value = 3;
};
struct Path {
    int Lane = 0;
};
struct PlayerTag {};
struct Culled : Switchable {};
struct Motor : Switchable {
    int Gear = 1;
};
// Carries an entity reference inside a buffer, so copying and playback have to translate handles
// in list elements as well as in plain components.
struct Wheel : BufferElement {
    float Radius = 0.4f;
    Entity Value;
};
struct Follows {
    float Distance = 2;
    Entity Leader;
};
// Equality spans both fields: {1, 1} and {1, 2} are different shared values although their Number
// agrees.
struct District : Shared {
    int Number = 0;
    int Level = 0;
    bool operator==(const District&) const = default;
};
struct SoundInstance : CleanUp {
    int Handle = 0;
};
// A std::string has a real copy constructor and destructor, so these values may not be duplicated
// or dropped as plain bytes.
struct BakedName : BuildTime {
    std::string Value = "a name that is too long to lie in the string itself";
};

// --- handles ---

TEST(Entities, AHandleNeverMatchesAnotherEntity) {
    // Declared outside the block so that the handle outlives the manager that issued it.
    Entity old;
    {
        EntityManager disposed;
        old = disposed.Create(Speed{});
    }
    EntityManager entities, neighbour;
    const Entity first = entities.Create(Speed{1});
    // The index agrees and yet the handle must not match, so what tells the two managers apart has
    // to lie in the rest of the handle.
    EXPECT_EQ(first.Index, old.Index) << "indexes are the same in every run";
    EXPECT_FALSE(entities.Exists(old));
    EXPECT_FALSE(neighbour.Exists(first));
    // This is the neighbour's first creation too, so it takes the very index that first has in the
    // other manager.
    neighbour.Create(Speed{});
    EXPECT_FALSE(neighbour.Exists(first));

    // Long enough for every counter to come round.
    std::vector<Entity> seen;
    entities.Destroy(first);
    for (int i = 0; i < 200'000; ++i) {
        const Entity entity = entities.Create();
        ASSERT_FALSE(entities.Exists(first));
        seen.push_back(entity);
        entities.Destroy(entity);
    }
    // Sorting puts equal handles side by side, so finding no equal neighbours proves that none of
    // the 200,000 was given out twice.
    std::ranges::sort(seen);
    EXPECT_EQ(std::ranges::adjacent_find(seen), seen.end());
    EXPECT_LT(entities.Create().Index, 10) << "indexes are reused";
}

TEST(Entities, QuestionsAboutNobodyAnswerNo) {
    EntityManager entities;
    const Entity dead = entities.Create(Speed{}, Culled{});
    entities.Destroy(dead);
    entities.Create(Speed{}, Culled{});  // takes the index over
    // A default handle, a stale one whose index is in use again, and made-up ones that are
    // negative, huge or close to real ones.
    for (const Entity nobody : {Entity(), dead, Entity(-1, 1), Entity(0, 1), Entity(1 << 30, 1), Entity(1, 0)}) {
        EXPECT_FALSE(entities.Exists(nobody));
        EXPECT_FALSE(entities.Has<Speed>(nobody));
        EXPECT_FALSE(entities.IsOn<Culled>(nobody));
        EXPECT_EQ(entities.TryGet<Speed>(nobody), nullptr);
        // For a buffer the answer is an empty span, where a plain component gives a null pointer.
        EXPECT_TRUE(entities.TryGet<Wheel>(nobody).empty());
        // Taking away from nobody is quietly ignored, while giving a value to nobody throws.
        entities.Remove<Speed>(nobody);
        entities.Destroy(nobody);
        EXPECT_THROW(entities.Set(nobody, Speed{}), Misuse);
        EXPECT_THROW(entities.Add(nobody, Speed{}), Misuse);
    }
    // The survivor is the entity that took over the dead one's index; a Remove or Destroy that
    // went by index alone would have hit it.
    EXPECT_EQ(entities.Count(), 1);
}

// --- components ---

TEST(Entities, AddingWhatIsThereReplacesTheValueOrChangesNothing) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{5}, Motor{.Gear = 2});
    entities.Switch<Motor>(car, false);
    // Without a value, Add leaves an existing component as it is: Speed stays 5. With a value it
    // overwrites, but the switch stays as it was, so Motor gets Gear 4 and is still off.
    entities.Add<Speed>(car);
    entities.Add<Motor>(car);
    EXPECT_EQ(entities.Get<Speed>(car).Value, 5);
    entities.Add(car, Speed{6});
    entities.Add(car, Motor{.Gear = 4});
    EXPECT_EQ(entities.Get<Speed>(car).Value, 6);
    EXPECT_EQ(entities.Get<Motor>(car).Gear, 4);
    EXPECT_FALSE(entities.IsOn<Motor>(car));
    // The second Remove finds nothing and does no harm. After a real removal the component starts
    // afresh, with Gear 1 instead of 4.
    entities.Remove<Motor>(car);
    entities.Remove<Motor>(car);
    entities.Add<Motor>(car);
    EXPECT_TRUE(entities.IsOn<Motor>(car)) << "on when added";
    EXPECT_EQ(entities.Get<Motor>(car).Gear, 1);
}

TEST(Entities, SeveralComponentsComeTogether) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{5}, Motor{.Gear = 2});
    entities.Switch<Motor>(car, false);
    // One call replaces Speed and brings three new components. Motor is not named in it, so its
    // switched-off state has to survive the change.
    entities.Add(car, Speed{6}, District{.Number = 3}, Path{.Lane = 4}, PlayerTag());
    EXPECT_EQ(entities.Get<Speed>(car).Value, 6);
    EXPECT_EQ(entities.Get<District>(car).Number, 3);
    EXPECT_EQ(entities.Get<Path>(car).Lane, 4);
    EXPECT_TRUE(entities.Has<PlayerTag>(car));
    EXPECT_FALSE(entities.IsOn<Motor>(car));
    entities.Destroy(car);
    EXPECT_THROW(entities.Add(car, Speed(), Path()), Misuse);
}

TEST(Entities, ABufferIsAnOrderedList) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{});
    Elements<Wheel> wheels = entities.AddBuffer<Wheel>(car);
    for (const float radius : {1, 2, 3, 4, 5, 6}) wheels.Add({.Radius = radius});
    // From 1 2 3 4 5 6 this makes 1 9 2 3 4 5 6. Removing place 0 leaves 9 2 3 4 5 6, and removing
    // place 1 then takes the 2.
    wheels.Insert(1, {.Radius = 9});
    wheels.RemoveAt(0);
    wheels.RemoveAt(1);
    entities.Add<PlayerTag>(car);  // moves the entity
    // The buffer is fetched anew after the move; the Elements obtained before it are not used
    // again.
    const std::span<const Wheel> same = entities.Buffer<Wheel>(car);
    EXPECT_EQ(same.data(), entities.Get<Wheel>(car).data());
    std::vector<float> radii;
    for (const Wheel& wheel : entities.Get<Wheel>(car)) radii.push_back(wheel.Radius);
    EXPECT_THAT(radii, ElementsAre(9, 3, 4, 5, 6));
}

TEST(Entities, SharedValuesAreKeptOnceAndComparedWhole) {
    EntityManager entities;
    const Entity a = entities.Create(Speed{1}, District{.Number = 1, .Level = 1});
    const Entity b = entities.Create(Speed{2}, District{.Number = 1, .Level = 2});
    const Entity c = entities.Create(Speed{3});
    entities.Add(c, District{.Number = 1, .Level = 1});
    // Compares pointers, not values: a got its district on creation and c by Add, yet both must
    // refer to one stored value.
    EXPECT_EQ(entities.TryGet<District>(a), entities.TryGet<District>(c));

    Query<const Speed, const District> cars{entities};
    // b has the same Number but Level 2, so a filter that compared only the first field would let
    // it in.
    cars.Filter(District{.Number = 1, .Level = 1});
    EXPECT_THAT(cars.Snapshot(), ElementsAre(a, c));
    // b now joins the filtered group through a changed value, and a leaves it by losing the
    // component altogether. The filter was set before both changes and has to follow them.
    entities.Set(b, District{.Number = 1, .Level = 1});
    entities.Remove<District>(a);
    EXPECT_THAT(cars.Snapshot(), testing::UnorderedElementsAre(c, b));
    EXPECT_TRUE(cars.Matches());
    // No district has Number 7, so the query finds nobody. Matches disregards the filter and stays
    // true.
    cars.Filter(District{.Number = 7});
    EXPECT_TRUE(cars.IsEmpty());
    EXPECT_TRUE(cars.Matches()) << "a system must run to choose another filter";
}

TEST(Entities, BuildTimeComponentsHoldAnythingAndVanish) {
    EntityManager entities;
    std::vector<Entity> baked;
    for (int i = 0; i < 100; ++i) {
        baked.push_back(entities.Create(BakedName{}, Path{i}));
        entities.Edit<BakedName>(baked[i]).Value += std::to_string(i);
    }
    // One row disappears and another entity changes its set of components. Each name must stay
    // with its owner through both, which the number at its end reveals.
    entities.Destroy(baked[3]);
    entities.Add<Speed>(baked[50]);
    EXPECT_EQ(entities.Get<BakedName>(baked[50]).Value, BakedName().Value + "50");
    EXPECT_EQ(entities.Get<BakedName>(entities.Copy(baked[99])).Value, BakedName().Value + "99");
    EntityManager world;
    // A copy within the manager keeps the build-time name, as the check above shows. A copy into
    // another manager leaves it behind and still brings the Path.
    const Entity live = world.CopyFrom(entities, {&baked[99], 1}).front();
    EXPECT_FALSE(world.Has<BakedName>(live));
    EXPECT_EQ(world.Get<Path>(live).Lane, 99);
}

// --- destruction and copies ---

TEST(Entities, CleanUpComponentsOutliveDestruction) {
    EntityManager entities;
    const Entity horn = entities.Create(Speed{}, SoundInstance{.Handle = 7});
    const Entity other = entities.Create(Speed{}, SoundInstance{.Handle = 8});
    entities.Destroy(horn);
    // The first call takes Speed away but keeps the entity for the sake of its SoundInstance;
    // repeating it changes nothing.
    entities.Destroy(horn);
    EXPECT_TRUE(entities.Exists(horn));
    EXPECT_FALSE(entities.Has<Speed>(horn));

    // The way a system cleans up: what has lost its living part.
    Query<const SoundInstance, Absent<Speed>> lost{entities};
    ASSERT_THAT(lost.Snapshot(), ElementsAre(horn));
    EXPECT_EQ(entities.Get<SoundInstance>(horn).Handle, 7);

    CommandBuffer late(entities);
    // Playback must drop this command. If Speed came back, horn would have a living part again and
    // would no longer count as destroyed.
    late.Add(horn, Speed{});  // for something that is gone
    // Taking the last clean-up component from a destroyed entity ends it for good. The same
    // command on other only removes a component.
    late.Remove<SoundInstance>(horn);
    late.Remove<SoundInstance>(other);
    late.Play();
    EXPECT_FALSE(entities.Exists(horn));
    EXPECT_TRUE(entities.Exists(other)) << "it was not destroyed";
}

TEST(Entities, ACopyBringsItsGroupAndPointsIntoItself) {
    EntityManager entities;
    const Entity road = entities.Create(Path{});
    const Entity car = entities.Create(TemplateTag{}, Follows{.Leader = road}, SoundInstance{}, Culled{});
    const Entity wagon = entities.Create(TemplateTag{}, Follows{.Leader = car});
    const Entity door = entities.Create(TemplateTag{}, Follows{.Leader = wagon});
    entities.Switch<Culled>(car, false);
    // The groups are nested: car lists itself and wagon, and wagon lists itself and door. As car's
    // list does not name door, a copy has to follow the inner group to bring it along.
    for (const Entity member : {car, wagon}) entities.AddBuffer<LinkedEntityGroup>(car).Add({.Value = member});
    for (const Entity member : {wagon, door}) entities.AddBuffer<LinkedEntityGroup>(wagon).Add({.Value = member});
    entities.AddBuffer<Wheel>(wagon).Add({.Value = door});

    Query<const Follows> living{entities};
    EXPECT_TRUE(living.IsEmpty()) << "templates are invisible";
    std::vector<Entity> cars(50);
    entities.Copy(car, cars);
    // Fifty copies of car, wagon and door make 150. They are visible, so TemplateTag was not
    // copied, while the originals stay hidden.
    EXPECT_EQ(living.Count(), 150);
    for (const Entity copy : cars) {
        // The road lies outside the group, so the reference to it is kept. References between
        // members must lead to the members of the same copy, as the checks below follow them from
        // car to wagon to door.
        EXPECT_EQ(entities.Get<Follows>(copy).Leader, road);
        EXPECT_FALSE(entities.IsOn<Culled>(copy));
        // A clean-up component stays with the original, whereas the switched-off state of Culled
        // is carried over.
        EXPECT_FALSE(entities.Has<SoundInstance>(copy));
        const auto group = entities.Get<LinkedEntityGroup>(copy);
        ASSERT_EQ(group.size(), 2u);
        EXPECT_EQ(group[0].Value, copy);
        const Entity ownWagon = group[1].Value, ownDoor = entities.Get<Wheel>(ownWagon)[0].Value;
        EXPECT_EQ(entities.Get<Follows>(ownWagon).Leader, copy);
        EXPECT_EQ(entities.Get<Follows>(ownDoor).Leader, ownWagon);
    }
    // Destroying one car takes its whole nested group with it: 150 - 3 = 147.
    entities.Destroy(cars[7]);
    EXPECT_EQ(living.Count(), 147);
    // The list still holds cars[7], which is already gone; a dead handle among living ones is
    // skipped.
    entities.Destroy(cars);
    EXPECT_TRUE(living.IsEmpty());
    // What remains is the road and the three templates.
    EXPECT_EQ(entities.Count(), 4);
}

TEST(Entities, AnotherWorldsContentComesWithItsReferences) {
    EntityManager baked, entities;
    const Entity outside = baked.Create(Path{1}), node = baked.Create(Path{2}, BakedName{});
    const Entity car = baked.Create(Follows{.Leader = node}, District{.Number = 3});
    const Entity bus = baked.Create(Follows{.Leader = outside});
    const Entity before = entities.Create(Path{9});

    // The copies come back in the order of the request. car is listed before node, so its
    // reference can only be translated once the new handle of node is known.
    const auto copies = entities.CopyFrom(baked, std::array{car, node, bus});
    EXPECT_EQ(entities.Get<Follows>(copies[0]).Leader, copies[1]);
    EXPECT_EQ(entities.Get<District>(copies[0]).Number, 3);
    EXPECT_FALSE(entities.Has<BakedName>(copies[1]));
    // outside was not among the copied, and its handle means nothing in the other manager, so the
    // reference becomes the null entity.
    EXPECT_EQ(entities.Get<Follows>(copies[2]).Leader, Entity());
    // The function decides about a reference that leads out of the copied set: here outside is
    // translated to before, an entity that already lives in the target.
    const auto more = entities.CopyFrom(baked, {&bus, 1}, [&](Entity of) { return of == outside ? before : Entity(); });
    EXPECT_EQ(entities.Get<Follows>(more[0]).Leader, before);
}

// --- queries ---

TEST(Queries, EveryTermKnowsSwitches) {
    EntityManager entities;
    // For a tag and a record with a switch: on, off, absent. All have a Path.
    const Entity on = entities.Create(Path{}, Culled{}, Motor{}), off = entities.Create(Path{}, Culled{}, Motor{});
    const Entity absent = entities.Create(Path{});
    const Entity motor = entities.Create(Path{}, Motor{}), hidden = entities.Create(Path{}, Culled{}, TemplateTag{});
    entities.Switch<Culled>(off, false);
    entities.Switch<Motor>(off, false);

    // Four ways of asking must agree on one expected list. Order is left open, since entities with
    // different components need not come in order of creation.
    const auto expect = [&](const QueryBase& query, std::vector<Entity> found) {
        SCOPED_TRACE(query.Name());
        EXPECT_THAT(query.Snapshot(), testing::UnorderedElementsAreArray(found));
        EXPECT_EQ(query.Count(), static_cast<int>(found.size()));
        EXPECT_EQ(query.IsEmpty(), found.empty());
        EXPECT_EQ(query.Matches(), !found.empty());
    };
    expect(Query<const Path, On<Culled>>{entities}, {on});
    // A switchable component named plainly must be on, just as with On, so the entity off is not
    // found although it has both.
    expect(Query<const Path, Culled, Motor>{entities}, {on});
    expect(Query<const Path, Off<Culled>>{entities}, {off});
    expect(Query<const Path, Off<Culled>, On<Motor>>{entities}, {});
    expect(Query<const Path, Present<Culled>>{entities}, {on, off});
    // Touch asks only for presence and so finds a switched-off Motor too; it has to, or it could
    // never switch one on.
    expect(Query<const Path, Touch<Motor>>{entities}, {on, off, motor});
    // NotOn takes in both the switched-off and those without the component, whereas Absent below
    // leaves out the switched-off.
    expect(Query<const Path, NotOn<Culled>>{entities}, {off, absent, motor});
    expect(Query<const Path, Absent<Culled>>{entities}, {absent, motor});
    expect(Query<const Path, Any<Culled, Motor>>{entities}, {on, motor});
    // Each Any needs one of its terms to be on, and all the Any terms must hold: motor passes the
    // second but fails the first, having neither Culled nor Speed.
    expect(Query<const Path, Any<Culled, Speed>, Any<PlayerTag, Motor>>{entities}, {on});
    expect(Query<const Path, Maybe<Motor>>{entities}, {on, off, absent, motor});
    // A component without a switch counts as on wherever it is present, so this query contradicts
    // itself and finds nobody.
    expect(Query<const Path, NotOn<Path>>{entities}, {});
    // Templates show up when asked for by IncludeTemplates, or when the query names TemplateTag
    // itself, as the next one does.
    expect(Query<On<Culled>, IncludeTemplates>{entities}, {on, hidden});
    expect(Query<On<TemplateTag>>{entities}, {hidden});

    std::map<Entity, int> gears;
    // A switched-off Motor arrives as null, just like a missing one: off gets 0 although its Gear
    // is 1.
    Query<const Path, Maybe<const Motor>>{entities}.Each(
        [&](Entity entity, const Path&, const Motor* of) { gears[entity] = of ? of->Gear : 0; });
    EXPECT_EQ(gears, (std::map<Entity, int>{{on, 1}, {off, 0}, {absent, 0}, {motor, 1}}));
}

TEST(Queries, ALoopSeesWhatItSwitched) {
    EntityManager entities;
    std::vector<Entity> queue(300);
    entities.CreateMany(ComponentSet::Of<Path, Culled>(), queue);
    for (const int period : {3, 100, 1000}) {  // some are off, few, none
        const auto isOn = [&](int i) { return i % period != period - 1; };
        // Sets every switch again, because the loop of the previous round has turned many off.
        // With period 3 the places 2, 5, 8 and so on are off; with period 1000 none are.
        for (int i = 0; i < 300; ++i) entities.Switch<Culled>(queue[i], isOn(i));
        // Each one visited switches its follower off.
        std::vector<int> visited;
        Query<const Path, On<Culled>>{entities}.Each([&](Step at, const Path&) {
            // Counts on CreateMany handing out consecutive indexes in a fresh manager.
            const int place = at.Self.Index - queue[0].Index;
            visited.push_back(place);
            if (place + 1 < 300) entities.Switch<Culled>(queue[place + 1], false);
        });
        // The model: a place is visited if it was on and the place before it was not visited.
        // Period 3 gives 0, 3, 6 and so on; period 1000 gives 0, 2, 4. A loop that read the
        // switches only once, in advance, would visit too many.
        std::vector<int> expected;
        for (int i = 0; i < 300; ++i)
            if (isOn(i) && (expected.empty() || expected.back() != i - 1)) expected.push_back(i);
        EXPECT_EQ(visited, expected);
    }
}

TEST(Queries, ParallelLoopsVisitEachOnceAndNumberThemInOrder) {
    for (const int threads : {1, 3, 8}) {
        Workers::Shared().SetCount(threads);
        EntityManager entities;
        std::vector<Entity> made(20'000);
        entities.CreateMany(ComponentSet::Of<Path, Culled, Motor>(), made);
        for (size_t i = 0; i < made.size(); i += 3) entities.Switch<Culled>(made[i], false);
        Query<Path, Touch<Motor>, On<Culled>> cars{entities};
        cars.Parallel([](Step at, Path& path, Touch<Motor> motor) {
            // Adds instead of assigning, so that a second visit would show as a wrong sum.
            path.Lane += at.Index;
            motor.Switch(at.Index % 2 == 0);
        });
        // The sequential order is the measure: whatever thread visited an entity, its Index must
        // be its position in the snapshot.
        const std::vector<Entity> order = cars.Snapshot();
        for (size_t i = 0; i < order.size(); ++i) ASSERT_EQ(entities.Get<Path>(order[i]).Lane, static_cast<int>(i));
        // Of 20,000 entities 6,667 are switched off, so 13,333 are visited. The even numbers among
        // them are (13,333 + 1) / 2 = 6,667.
        EXPECT_EQ((Query<On<Motor>, On<Culled>>{entities}.Count()), static_cast<int>(order.size() + 1) / 2);
    }
}

// A system writes, others look for changes: in the same frame when they come later, in the next when they came before.
TEST(Queries, ChangesAreSeenOnceByEverySystem) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{}, Path{}, Motor{});
    QueryScope before{&entities, "Before"}, writer{&entities, "Writer"}, after{&entities, "After"};
    const auto inScope = [](QueryScope& scope, auto make) {
        // A query built while the binding lives belongs to that scope; this is why the queries
        // below are made without naming a manager.
        QueryScope::Binding binding(scope);
        return make();
    };
    using Watch = std::unique_ptr<Query<const Path, Changed<Speed>>>;
    const Watch seenBefore = inScope(before, [] { return Watch(new Query<const Path, Changed<Speed>>); });
    const Watch seenAfter = inScope(after, [] { return Watch(new Query<const Path, Changed<Speed>>); });
    const auto speeds = inScope(writer, [] { return std::make_unique<Query<Touch<Speed>, On<Motor>>>(); });

    std::string seen;
    const auto frame = [&](float newSpeed) {
        seen = seenBefore->IsEmpty() ? "" : "before";
        // Ends the run of this scope, so that its next look reports only what was written after
        // this one. Each scope has to do so for itself, right after its own queries.
        before.EndRun();
        speeds->Each([&](Touch<Speed> speed) {
            // Only Set counts as a write. Visiting through Touch and reading the value leaves no
            // trace, or the frames without a new speed would report changes.
            if (newSpeed != speed->Value) speed.Set({newSpeed});
        });
        writer.EndRun();
        if (!seenAfter->IsEmpty()) seen += "after";
        after.EndRun();
        return seen;
    };
    EXPECT_EQ(frame(3), "beforeafter") << "entered";
    EXPECT_EQ(frame(3), "");
    // The writer runs after the first watcher and before the last, so the new value is seen by
    // after at once and by before in the next frame, and then by neither.
    EXPECT_EQ(frame(4), "after");
    EXPECT_EQ(frame(4), "before");
    EXPECT_EQ(frame(4), "");
    // Speed is 4 already, and the write still counts: what is noticed is the writing, not a
    // difference in value.
    entities.Set(car, Speed{4});  // between two frames
    EXPECT_EQ(frame(4), "beforeafter");
    // Has no Motor, so the writer never visits it. It is reported for being new, and its
    // destruction later is not reported at all.
    const Entity gone = entities.Create(Speed{}, Path{});
    EXPECT_EQ(frame(4), "beforeafter");
    entities.Destroy(gone);
    EXPECT_EQ(frame(4), "");
}

TEST(Queries, SinglesAreFoundOnSystemsAndMustBeAlone) {
    EntityManager entities;
    EXPECT_EQ(entities.TrySingle<Path>(), nullptr);
    EXPECT_THROW(entities.Single<Path>(), Misuse);
    const Entity first = entities.Create(SystemTag{}, Path{4});
    EXPECT_EQ(entities.Single<Path>().Lane, 4);
    entities.Create(Path{5});
    EXPECT_EQ((Query<const Path>{entities}.Count()), 1) << "systems' entities are invisible";
    // One Path sits on a system's entity and one on a plain entity. Singles count both, and even
    // the Try form throws when there is more than one.
    EXPECT_THROW(entities.TrySingle<Path>(), Misuse);
    entities.Destroy(first);
    EXPECT_EQ(entities.Single<Path>().Lane, 5);

    struct Config {
        std::string Name;
    };
    struct ConfigReference {
        RecordRef<Config> Of;
    };
    entities.Create(ConfigReference{MakeRecord(Config{"first"})});
    // Holding the reference keeps the first record readable after the component has moved on to
    // the second.
    const RecordRef<Config> held = entities.Single<ConfigReference>().Of;
    entities.EditSingle<ConfigReference>().Of = MakeRecord(Config{"second"});
    EXPECT_EQ(held->Name, "first");
    EXPECT_EQ(entities.Single<ConfigReference>().Of->Name, "second");
}

// --- command buffers ---

TEST(CommandBuffers, PlayInOrderAndDropWhatIsForTheDead) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{1}), dead = entities.Create(Speed{1});
    CommandBuffer later(entities, "Spawner");
    // These handles stand for entities that do not exist yet. Later commands of the same buffer
    // may use them, also inside component values, and playback puts the real ones in their place.
    const Entity first = later.Create(Speed{2}, Culled{});
    const Entity second = later.Create(Follows{.Leader = first});
    later.Append(first, Wheel{.Value = second});
    later.Add(car, Follows{.Leader = second});
    later.Set(car, Speed{2});
    later.Set(car, Speed{3});
    later.Switch<Culled>(first, false);
    // Copies first as it is at this point of the playback: with its Wheel and switched off, but
    // before it is destroyed.
    const Entity copy = later.Copy(first);
    later.Add(copy, PlayerTag{});
    later.Destroy(first);
    later.Add(first, Path{});
    // dead is still alive while this is recorded and is destroyed before playback. Its copy then
    // has no source, so commands for either are dropped without a warning.
    for (const Entity target : {dead, later.Copy(dead)}) {
        later.Add(target, Path{});
        later.Append(target, Wheel{});
        later.Set(target, Speed{});
        later.Destroy(target);
    }
    // The target lives but lacks the component. This is the one command here that must leave a
    // warning, with the names of the buffer and the component.
    later.Set(car, Motor{});  // has none
    entities.Destroy(dead);
    EXPECT_EQ(entities.Count(), 1) << "nothing happens before playback";

    LogCapture log;
    later.Play();
    EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    EXPECT_TRUE(log.Contains("Spawner"));
    EXPECT_TRUE(log.Contains("Motor"));
    EXPECT_EQ(entities.Get<Speed>(car).Value, 3);
    // Reads the real handle of second out of car, as the one returned while recording was only a
    // placeholder.
    const Entity madeSecond = entities.Get<Follows>(car).Leader;
    EXPECT_FALSE(entities.Exists(entities.Get<Follows>(madeSecond).Leader));
    const Entity madeCopy = entities.SingleEntity<PlayerTag>();
    EXPECT_EQ(entities.Get<Wheel>(madeCopy)[0].Value, madeSecond);
    EXPECT_FALSE(entities.IsOn<Culled>(madeCopy));
    // car, second and the copy of first are left.
    EXPECT_EQ(entities.Count(), 3);
}

TEST(CommandBuffers, ParallelRecordingsPlayInTheSameOrderWhateverTheThreads) {
    std::vector<WorldHash> hashes;
    for (const int threads : {1, 3, 8}) {
        Workers::Shared().SetCount(threads);
        EntityManager entities;
        std::vector<Entity> made(5'000);
        entities.CreateMany(ComponentSet::Of<Path, Speed>(), made);
        CommandBuffer later(entities);
        const Entity school = later.Create(PlayerTag{});
        ParallelCommands many = later.Parallel();
        Query<const Path> cars{entities};
        cars.Parallel([&](Step at, const Path&) {
            // Recordings are kept by sort key, not by thread, so playback can put them in the same
            // order however the work was divided.
            CommandBuffer& own = many.At(at.SortKey);
            if (at.Index % 3 == 0) own.Destroy(at.Self);
            const Entity child = own.Create(Path{at.Index});
            // Odd numbers follow themselves and even ones the school, so the references cover both
            // a placeholder of the same recording and one of the main buffer.
            own.Add(child, Follows{.Leader = at.Index % 2 ? child : school});
        });
        // A second loop adds to the same recordings. For every third car a Destroy has already
        // been recorded under this key.
        cars.Parallel([&](Step at, const Path&) { many.At(at.SortKey).Set(at.Self, Speed{4}); });
        later.Play();
        hashes.push_back(WorldHash::Of(entities));
        // The last child has number 4,999, which is odd, so it follows itself. The first has
        // number 0 and follows the school.
        const Entity last = Query<const Follows>{entities}.Snapshot().back();
        EXPECT_EQ(entities.Get<Path>(last).Lane, 4'999);
        EXPECT_EQ(entities.Get<Follows>(last).Leader, last);
        EXPECT_EQ(entities.Get<Follows>(Query<const Follows>{entities}.Snapshot()[0]).Leader,
                  entities.SingleEntity<PlayerTag>());
    }
    EXPECT_EQ(hashes[0].FirstDifference(hashes[1]), "");
    EXPECT_EQ(hashes[0].Total, hashes[2].Total);
}

// --- the hash ---

TEST(WorldHashes, TellContentNotLayout) {
    struct Padded {
        char Letter = 'a';
        double Number = 2;
    };
    struct Pointing : Unhashed {
        const void* To = nullptr;
    };
    const auto hashOf = [](auto change) {
        EntityManager entities;
        // Garbage where the padding is.
        alignas(Padded) std::byte space[sizeof(Padded)];
        // Each run fills the space with another random byte before the object is built in it. If
        // the hash took in the gap between Letter and Number, equal worlds would differ.
        std::memset(space, std::random_device()() & 0xFF, sizeof space);
        // The address may change from run to run too, which is why Pointing is marked Unhashed.
        const Entity a = entities.Create(*new (space) Padded, Pointing{.To = space}), b = entities.Create(Path{1}, Culled{});
        entities.Create(Follows{.Leader = b});
        change(entities, a, b);
        return WorldHash::Of(entities);
    };
    const WorldHash plain = hashOf([](auto&...) {});
    // Each entity leaves its place and returns with the same components, so only the arrangement
    // of the rows can differ.
    const WorldHash moved = hashOf([](EntityManager& entities, Entity a, Entity b) {
        entities.Add<Speed>(b);
        entities.Remove<Speed>(b);
        entities.Add<Speed>(a);
        entities.Remove<Speed>(a);
    });
    EXPECT_EQ(plain.FirstDifference(moved), "");
    EXPECT_EQ(plain.Total, moved.Total);
    const WorldHash switched = hashOf([](EntityManager& entities, Entity, Entity b) { entities.Switch<Culled>(b, false); });
    EXPECT_THAT(std::string(plain.FirstDifference(switched)), HasSubstr("Culled"));
    EXPECT_NE(plain.Total, switched.Total);
    // The additional entity has no component that could be named, so the difference is reported as
    // Entity.
    const WorldHash more = hashOf([](EntityManager& entities, Entity, Entity) { entities.Create(); });
    EXPECT_EQ(plain.FirstDifference(more), "Entity");
}

// --- misuse ---

#if CITY_CHECKS
TEST(Misuse, IsNamedWithItsSystemAndComponent) {
    EntityManager entities;
    std::vector<Entity> cars(200);
    entities.CreateMany(ComponentSet::Of<Speed, Culled>(), cars);
    QueryScope scope{&entities, "TrafficTestSystem"};
    QueryScope::Binding binding(scope);
    Query<Speed> speeds;
    // Also has to catch what is thrown inside a parallel loop, so the exception must reach the
    // thread that started the loop.
    const auto messageOf = [](auto mistake) -> std::string {
        try {
            mistake();
        } catch (const Misuse& misuse) {
            return misuse.what();
        }
        return "nothing was noticed";
    };
    const auto contains = [](const char* component) {
        return testing::AllOf(HasSubstr("TrafficTestSystem"), HasSubstr(component));
    };
    EXPECT_THAT(messageOf([&] { speeds.Each([&](Entity car, Speed&) { entities.Add<Path>(car); }); }), contains("Path"));
    // Every turn reaches for the same row. For cars[3] itself this would be allowed; the turns of
    // the other 199 are the mistake.
    EXPECT_THAT(messageOf([&] { speeds.Parallel([&](Speed&) { entities.Edit<Speed>(cars[3]); }); }), contains("Speed"));
    EXPECT_THAT(messageOf([&] { speeds.Parallel([&](Speed&) { entities.Switch<Culled>(cars[3], false); }); }),
                contains("Culled"));
    // Even reading is refused, because the loop may be writing the Speed of that other entity at
    // the same moment.
    EXPECT_THAT(messageOf([&] { speeds.Parallel([&](Speed&) { entities.TryGet<Speed>(cars[3]); }); }), contains("read"));
    EXPECT_THAT(messageOf([&] { speeds.Parallel([&](Speed&) { entities.TrySingle<Path>(); }); }), contains("Path"));
    EXPECT_THAT(messageOf([&] {
                    CommandBuffer later(entities, "TrafficTestSystem");
                    later.Play();
                    later.Destroy(cars[0]);
                }),
                contains("playback"));
    // What is allowed, and still is after the mistakes.
    speeds.Parallel([&](Entity car, Speed&) {
        // A turn may switch and edit its own entity, and may read a component of another one as
        // long as the loop does not write that type.
        entities.Switch<Culled>(car, false);
        entities.Edit<Speed>(car).Value = entities.TryGet<const Path>(cars[3]) ? 1 : 2;
    });
    // Each runs one turn after another, so switching a different entity is allowed here, unlike in
    // Parallel.
    speeds.Each([&](Speed&) { entities.Switch<Culled>(cars[3], true); });
    // Walks over a snapshot, as destroying entities inside a loop of the query itself would move
    // rows under it.
    for (const Entity car : speeds.Snapshot()) entities.Destroy(car);
    EXPECT_EQ(entities.Count(), 0);
}
#endif

// --- everything at once ---

// Random changes, compared with a simple model after each round: rows move all the time, and nothing may get lost.
TEST(Entities, SurviveAnythingInAnyOrder) {
    struct Model {
        std::optional<int> Lane, Gear;
        // Means something only while Gear has a value; it may be stale otherwise, so the checks
        // below always ask for both.
        bool IsGearOn = true;
        std::optional<std::string> Name;
        std::vector<float> Wheels;
    };
    EntityManager entities;
    std::map<Entity, Model> models;
    // A fixed seed makes the standard generator repeat its sequence, so a failure comes back at
    // the same step.
    std::mt19937 random(5);
    for (int step = 1; step <= 40'000; ++step) {
        const auto pick = [&] { return std::next(models.begin(), random() % models.size()); };
        const int value = static_cast<int>(random() % 1000);
        // Creates until there are 300 entities, which also keeps pick from dividing by zero. After
        // that about one step in eight adds another.
        if (models.size() < 300 || random() % 8 == 0) {
            models[entities.Create(Path{value})].Lane = value;
        } else {
            const auto it = pick();
            auto& [entity, model] = *it;
            switch (random() % 10) {
                case 0:
                    // The order matters: entity and model refer into the map node, so nothing may
                    // use them once it is erased.
                    entities.Destroy(entity), models.erase(it);
                    break;
                case 1:
                    entities.Add(entity, Path{value}), model.Lane = value;
                    break;
                case 2:
                    // This may take the last component. The entity then still exists and counts,
                    // as its model stays in the map.
                    entities.Remove<Path>(entity), model.Lane.reset();
                    break;
                case 3:
                    entities.Add(entity, Motor{.Gear = value});
                    // Adding to an existing Motor keeps its switch, so the model turns it on only
                    // when the Motor is new.
                    if (!model.Gear) model.IsGearOn = true;
                    model.Gear = value;
                    break;
                case 4:
                    entities.Remove<Motor>(entity), model.Gear.reset();
                    break;
                case 5:
                    if (model.Gear) entities.Switch<Motor>(entity, model.IsGearOn = value % 2);
                    break;
                case 6:
                    entities.Add(entity, BakedName{.Value = std::to_string(value) + " and some more letters"});
                    model.Name = std::to_string(value) + " and some more letters";
                    break;
                case 7:
                    entities.Remove<BakedName>(entity), model.Name.reset();
                    break;
                case 8:
                    // AddBuffer on an entity that already has the buffer returns the existing one,
                    // so the wheel is appended to the earlier ones.
                    entities.AddBuffer<Wheel>(entity).Add({.Radius = static_cast<float>(value)});
                    model.Wheels.push_back(static_cast<float>(value));
                    break;
                case 9: {
                    const Model copy = model;
                    // A copy within the manager brings the switch state, the build-time name and
                    // the wheels, so the model can be taken over whole.
                    models[entities.Copy(entity)] = copy;
                    break;
                }
            }
        }
        // Compares everything at each 4,000th step, ten times in all, so that many changes pile up
        // in between.
        if (step % 4'000 != 0) continue;
        ASSERT_EQ(entities.Count(), static_cast<int>(models.size()));
        int running = 0;
        for (const auto& [entity, model] : models) {
            ASSERT_TRUE(entities.Exists(entity));
            const Path* path = entities.TryGet<Path>(entity);
            // Gives the Motor even when it is off, so value and switch are compared separately.
            const Motor* motor = entities.TryGet<Motor>(entity);
            const BakedName* name = entities.TryGet<BakedName>(entity);
            ASSERT_EQ(path ? std::optional(path->Lane) : std::nullopt, model.Lane);
            ASSERT_EQ(motor ? std::optional(motor->Gear) : std::nullopt, model.Gear);
            ASSERT_EQ(name ? std::optional(name->Value) : std::nullopt, model.Name);
            ASSERT_EQ(entities.IsOn<Motor>(entity), model.Gear && model.IsGearOn);
            const auto wheels = entities.TryGet<Wheel>(entity);
            ASSERT_TRUE(std::ranges::equal(wheels, model.Wheels, {}, &Wheel::Radius));
            running += model.Gear && model.IsGearOn;
        }
        // The query has to arrive at the same number as asking each entity in turn.
        ASSERT_EQ((Query<On<Motor>>{entities}.Count()), running);
    }
}

}  // namespace
