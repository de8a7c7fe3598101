/*
 * Writes scene and template files into a temporary content folder, loads them into a stage, and
 * compares the objects, the log and the text that saving gives back. The component types here
 * exist to cover the kinds of field a file can hold: numbers, references, lists, dictionaries and
 * records that contain themselves. Later tests feed in damaged, very deep and very large text, and
 * compare in-memory versions of a scene that share their common parts.
 */
#include "TestContent.h"

#include "engine/scene/Describe.h"
#include "engine/scene/SceneText.h"

#include <chrono>
#include <random>

namespace engine {

namespace {

struct ILight {
    virtual ~ILight() = default;
};
struct Lamp : Component, ILight {
    float brightness = 1;
    Ref<Lamp> next;
    Ref<SceneObject> post;
    std::vector<Ref<Component>> parts;
    Ref<Lamp> prefab;
    Ref<ILight> light;
};
COMPONENT(Lamp) {
    field("brightness", &Lamp::brightness);
    field("next", &Lamp::next);
    field("post", &Lamp::post);
    field("parts", &Lamp::parts);
    field("prefab", &Lamp::prefab);
    field("light", &Lamp::light);
}
struct Wire : Component {
    std::vector<Vec3> points;
};
COMPONENT(Wire) { field("points", &Wire::points); }
// A record that holds itself, so a text can nest it as deep as it likes; BrokenFilesDoNoHarm
// relies on this.
struct Tree {
    std::vector<Tree> Branches;
};
RECORD(Tree) { field("Branches", &Tree::Branches); }
struct Forest : Component {
    Tree root;
    SerializableDictionary<Ref<SceneObject>, int> heights;
};
COMPONENT(Forest) {
    field("root", &Forest::root);
    field("heights", &Forest::heights);
}

// Must be exactly what the writer produces, since AreReadAndWrittenAlike compares the saved file
// with it byte for byte. Street refers to #9 before that object appears, so references must be
// resolved after the objects are read. A component reference counts from zero: #9:Lamp:1 is the
// second Lamp of Post. End has no id because nothing refers to it.
constexpr std::string_view Street = R"(object "Street" #4
  position 1 2 3
  angles 0 90 0
  tag "Road"
  layer 6
  Lamp
    brightness 2.5
    next #9:Lamp:1
    post #9
    parts #4 #9:Lamp:1 #9:Wire none
    light #9
  object "Post" #9 inactive
    rotation 0.18257418 0.36514837 0.5477226 0.73029673
    scale 1 2 1
    Lamp disabled
    Lamp
      next #4
    Wire
      points
        - 0 0 0
        - 0.1 0 0
object "End"
  angles -9 0 0
  Forest
    heights
      - #9 = 3
      - #4 = 1
)";

struct SceneFiles : TestContent {};

TEST_F(SceneFiles, AreReadAndWrittenAlike) {
    LogCapture log;
    Write("Roads/Street.scene", Street);
    Scene* scene = stage->LoadScene("Roads/Street");
    ASSERT_TRUE(scene);
    // The streamed part is evaluated only when the expectation fails, so Lines()[0] is not touched
    // while the log is empty.
    EXPECT_TRUE(log.Lines().empty()) << log.Lines()[0].Text;
    SceneObject& street = *scene->Roots()[0];
    const Lamp& lamp = *street.Get<Lamp>();
    EXPECT_EQ(scene->Name(), "Street");
    EXPECT_EQ(street.EulerAngles(), Vec3(0, 90, 0));
    EXPECT_EQ(lamp.next, lamp.post->GetAll<Lamp>()[1]);
    EXPECT_EQ(lamp.next->next, &lamp);
    // "light #9" names an object without a component, which stands for the first component there
    // that fits the field's type. Here that is Post's disabled Lamp, as the next check shows.
    EXPECT_EQ(lamp.light, lamp.post->Get<ILight>());
    EXPECT_FALSE(lamp.post->Get<Lamp>()->Enabled());
    EXPECT_EQ(scene->Roots()[1]->Get<Forest>()->heights[street], 1);
    ASSERT_TRUE(stage->SaveScene(*scene, "Copy"));
    EXPECT_EQ(Read("Copy.scene"), Street);

    // Ids stay when others come, also through a copy that brings none of its own.
    stage->Copy(street);
    // First is referred to by its own Lamp and so needs an id when saved. It gets #10, one above
    // the highest id in the file, 9, while Street keeps #4 although it now comes second.
    SceneObject& first = stage->Create("First");
    first.SetSiblingIndex(0);
    first.Add<Lamp>().post = first;
    ASSERT_TRUE(stage->SaveScene(*scene, "Copy"));
    EXPECT_EQ(Read("Copy.scene").find("object \"First\" #10\n  Lamp\n    post #10\nobject \"Street\" #4\n"), 0u);
}

TEST_F(SceneFiles, ReferToTemplatesAndNotToOtherScenes) {
    // The two templates refer to each other: Big to Small one, and Small one to the Bulb inside
    // Big by its id. Loading has to end in spite of the circle. The path with a space stands in
    // quotes, the other does not.
    Write("Lamps/Big.template",
          "object \"Big\"\n  Lamp\n    prefab \"@Lamps/Small one.template\"\n  object \"Bulb\" #7\n    Lamp\n");
    Write("Lamps/Small one.template", "object \"Small\"\n  Lamp\n    prefab @Lamps/Big.template#7\n");
    SceneObject* big = Assets::LoadTemplate("Lamps/Big");
    ASSERT_TRUE(big);
    Lamp& small = *big->Get<Lamp>()->prefab;
    EXPECT_EQ(small.prefab->Name(), "Bulb");
    EXPECT_EQ(Assets::LoadTemplate("Lamps/Small one"), &small.Owner());
    // Saving under a new name also moves the template's identity: the reference to it in
    // Here.scene below is written as @Again.template.
    ASSERT_TRUE(Assets::SaveTemplate(small.Owner(), "Again"));
    EXPECT_EQ(Read("Again.template"), Read("Lamps/Small one.template"));

    LogCapture log;
    Scene& here = stage->CreateScene("Here");
    Lamp& lamp = stage->Create("A").Add<Lamp>();
    // From here on new objects go to There, so B lies in another scene than A. A scene file cannot
    // name it, and the field is stored as none with a line in the log.
    stage->SetActiveScene(stage->CreateScene("There"));
    lamp.next = stage->Create("B").Add<Lamp>();
    lamp.prefab = small;
    ASSERT_TRUE(stage->SaveScene(here, "Here"));
    EXPECT_EQ(Read("Here.scene"), "object \"A\"\n  Lamp\n    next none\n    prefab @Again.template\n");
    EXPECT_TRUE(log.Contains("the reference to 'B' is not stored"));
}

TEST_F(SceneFiles, MistakesAreNamedAndSkipped) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"object \"A\" #1\nobject \"B\" #1\n", "2: #1 is the id of an earlier object"},
        {"object \"A\"\n  Missing\n    x 1\n", "2: there is no component type 'Missing'"},
        {"object \"A\"\n  Forest\n    Lamp\n", "3: Forest has no field 'Lamp'"},
        {"object \"A\"\n  Lamp\n    next #5\n", "3: next: '#5' means no object"},
        {"object \"A\" #1\n  Lamp\n    next #1:Wire\n", "3: next: '#1:Wire' means no component"},
        {"object \"A\" #1\n  Wire\n  Lamp\n    next #1:Wire\n", "4: next: '#1:Wire' is of another type"},
        {"\xEF\xBB\xBFobject \"A\"\n  layer 40\n",
         "2: Default, or a number below 32 expected, not '40'"},  // after a byte-order mark
        {"object \"A\"\n  position 1 2 nan\n", "2: the number is not finite"},
        {"object \"A\"\n  layer Sky\n", "2: Default, or a number below 32 expected, not 'Sky'"},
        {"Lamp\n", "1: an object is expected here"},
    };
    for (const auto& [text, message] : cases) {
        LogCapture log;
        // The object added at the end shows that reading goes on after the mistake.
        Write("Case.scene", fmt::format("{}object \"Last\"\n", text));
        const Scene* scene = stage->LoadScene("Case");
        ASSERT_TRUE(scene);
        EXPECT_TRUE(log.Contains(message)) << message << (log.Lines().empty() ? "" : log.Lines()[0].Text);
        EXPECT_EQ(scene->Roots().back()->Name(), "Last");
    }
    LogCapture log;
    // An absent file, a way out of the folder, an absolute path, an empty part and an empty path:
    // each must give no scene and one error, five in all.
    for (const auto path : {"Missing", "../Case", "/etc/passwd", "a//b", ""}) EXPECT_FALSE(stage->LoadScene(path));
    EXPECT_EQ(log.Count(LogLevel::Error), 5);
}

// Whatever a file holds: it is read without harm, and what came of it can be stored.
TEST_F(SceneFiles, BrokenFilesDoNoHarm) {
    LogCapture log;
    std::string deep;
    // Each object is indented by one space more than the one before, which nests them 3000 deep.
    for (int i = 0; i < 3000; ++i) deep += std::string(static_cast<size_t>(i), ' ') + "object \"x\"\n";
    Write("Case.scene", deep);
    EXPECT_TRUE(stage->LoadScene("Case"));
    deep = "object \"x\"\n  Forest\n    root\n      Branches\n        ";
    // Opens 100,000 nested list items on a single line. A reader that called itself for each level
    // without a limit would run out of stack.
    for (int i = 0; i < 100'000; ++i) deep += "- Branches ";
    Write("Case.scene", deep);
    EXPECT_TRUE(stage->LoadScene("Case"));

    // The fixed seed gives the same damage on each run, so a failing round can be repeated.
    std::mt19937 random(1);
    const std::string_view pieces[] = {"\n", "  ", "- ", "#4", "\"", "object ", "Lamp", std::string_view("", 1)};
    for (int round = 0; round < 2000; ++round) {
        std::string text(Street);
        // Makes one to four changes. An erase can leave nothing, and the check for empty text then
        // prevents a remainder by zero in the next line.
        for (unsigned changes = random() % 4 + 1; changes > 0 && !text.empty(); --changes) {
            const size_t at = random() % text.size();
            switch (random() % 4) {
                case 0:
                    // Since at is below the size, this can only shorten the text, and at least one
                    // character stays.
                    text.resize(at + 1);
                    break;
                case 1:
                    text.erase(at, random() % 20);
                    break;
                case 2:
                    text[at] = static_cast<char>(random());
                    break;
                case 3:
                    text.insert(at, pieces[random() % std::size(pieces)]);
                    break;
            }
        }
        log.Clear();
        Write("Case.scene", text);
        Scene* scene = stage->LoadScene("Case");
        ASSERT_TRUE(scene);
        // One round in twenty also stores the result, 100 of the 2000. First may differ from the
        // damaged text, but loading First and storing it again must change nothing.
        if (round % 20 == 0) {
            std::filesystem::remove(File("First.scene"));
            std::filesystem::remove(File("Second.scene"));
            ASSERT_TRUE(stage->SaveScene(*scene, "First"));
            ASSERT_TRUE(stage->SaveScene(*stage->LoadScene("First"), "Second"));
            ASSERT_EQ(Read("First.scene"), Read("Second.scene")) << text;
        }
        // Also covers the scene loaded from First. Without this the scenes of all rounds would
        // pile up in the stage.
        for (const auto& loaded : stage->Scenes()) stage->UnloadScene(*loaded);
        stage->EndFrame();
    }
}

TEST_F(SceneFiles, VersionsOfASceneShareWhatIsAlike) {
    constexpr int Many = 1000;
    SceneObject& roads = stage->Create("Roads", &stage->Create("Town"));
    for (int i = 0; i < Many; ++i) stage->Create("Lamp", &roads).Add<Lamp>().post = roads;
    Scene* scene = &stage->ActiveScene();
    // Given an earlier version, TextOf can reuse its unchanged parts. The edits touch three of
    // 1000 lamps: one is moved, one gets a reference and one an id. So after must need less than a
    // hundredth of the full size beside before.
    const SceneText before = TextOf(*scene);
    roads.Child(Many / 2)->SetLocalPosition({1, 0, 0});
    roads.Child(3)->Get<Lamp>()->next = roads.Child(0)->Get<Lamp>();  // which gets an id
    const SceneText after = TextOf(*scene, before);
    EXPECT_LT(after.SizeBeside(before), before.Size() / 100);
    EXPECT_FALSE(after == before);
    // Sharing must not show in the content: a text made without an earlier version is equal.
    EXPECT_EQ(after, TextOf(*scene));

    ASSERT_TRUE(stage->SaveScene(*scene, "Saved"));
    EXPECT_EQ(Read("Saved.scene"), after.Whole() + '\n');
    EXPECT_EQ(TextOf(LoadSceneText(*stage, after, "Again"), before), after);
}

TEST_F(SceneFiles, TenThousandObjectsLoadAtOnce) {
    std::string text;
    for (int i = 1; i <= 10'000; ++i) {
        // Lamp i refers to object 10001 - i, so the first half points forward and the second half
        // back. The tenth root, Lamp 10, must therefore point to Lamp 9991.
        text += fmt::format(
            "object \"Lamp {}\" #{}\n  position {} 0 1.5\n  Lamp\n    next #{}\n  Wire\n    points\n      - 1 2 3\n  Lamp\n", i,
            i, i, 10'001 - i);
    }
    Write("Large.scene", text);
    const auto start = std::chrono::steady_clock::now();
    const Scene* scene = stage->LoadScene("Large");
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    ASSERT_EQ(scene->Roots().size(), 10'000u);
    EXPECT_EQ(scene->Roots()[9]->Get<Lamp>()->next->Name(), "Lamp 9991");
    EXPECT_LT(time.count(), 5);  // a tenth of a second at most, when the machine is free and no sanitizer watches
}

}  // namespace

}  // namespace engine
