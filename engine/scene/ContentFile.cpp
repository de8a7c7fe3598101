/*
 * Stores trees of scene objects and single settings assets as indented text, and reads them back.
 * Reading goes in two passes: MakeObjects or MakeAsset builds the things and notes in unread_
 * where their fields begin, then ReadFields loads those fields, so that a reference can mean an
 * object further down in the file. Writing collects the targets of references first, gives them
 * ids, and then puts out the text. NameOf and Find are the two ends of the same notation for
 * references and have to change together.
 */
#include "engine/scene/ContentFile.h"

#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/Stage.h"

#include <filesystem>
#include <fstream>
#include <unordered_set>

namespace engine {

namespace {

// The root counts as 1. Prepare refuses deeper trees before Save goes on, which also bounds the
// recursion of Write and keep, as neither counts its depth.
constexpr int DeepestObject = 200;
// Higher ids in a file are refused, which leaves the ++last in Save more than a billion values
// before an int overflows.
constexpr int HighestId = 1'000'000'000;
constexpr std::string_view AssetEnding = ".asset", TemplateEnding = ".template";

bool WriteFile(const std::string& file, const std::string& text) {
    std::error_code error;
    // The error is not looked at here: without the folder the stream does not open, and the test
    // of out below notices that.
    std::filesystem::create_directories(std::filesystem::path(file).parent_path(), error);
    // Beside it first: whoever is interrupted here, or reads meanwhile, finds a whole file.
    const std::string fresh = file + ".new";
    std::ofstream out(fresh, std::ios::binary);
    out << text << '\n';
    // Closing writes out what is still buffered, and a failure there marks the stream as bad. The
    // tests of out have to come after it.
    out.close();
    if (out) std::filesystem::rename(fresh, file, error);
    if (out && !error) return true;
    Log::Error("{} cannot be written", file);
    std::filesystem::remove(fresh, error);
    return false;
}

// The first thing on or of the object that the reference accepts.
Object* FirstFitting(SceneObject& object, const detail::ReferenceAccess& access) {
    // The object itself goes before its components. NameOf uses the same order to tell when a
    // reference can do without a component's name.
    if (access.Set(nullptr, &object)) return &object;
    for (Component* component : object.Components()) {
        if (access.Set(nullptr, component)) return component;
    }
    return nullptr;
}

// ":TypeName" or ":TypeName:1", counted among the object's components of exactly that type.
Component* FindNamed(SceneObject& object, std::string_view name) {
    int index = 0;
    if (const auto colon = name.rfind(':'); colon != std::string_view::npos) {
        const auto number = name.substr(colon + 1);
        if (std::from_chars(number.data(), number.data() + number.size(), index).ec != std::errc()) return nullptr;
        name = name.substr(0, colon);
    }
    for (Component* component : object.Components()) {
        // The index counts down at components of the wanted type and no others. For "Light:1" the
        // first Light takes it from 1 to 0, and the second is returned.
        if (component->Type().Name == name && index-- == 0) return component;
    }
    return nullptr;
}

// The counterpart of FindNamed: the first Light is ":Light", the second ":Light:1". The number
// depends on the order of the components, so it is worked out anew at each save.
std::string NameAmongComponents(const Component& component) {
    int index = 0;
    for (const Component* other : component.Owner().Components()) {
        if (other == &component) break;
        index += &other->Type() == &component.Type();
    }
    return index ? fmt::format(":{}:{}", component.Type().Name, index) : fmt::format(":{}", component.Type().Name);
}

// Collects the text of one file. For a tree, Prepare has to run for all roots and the ids have to
// be given before the first Write; otherwise a reference to a later root would count as one to
// another file, and one to an object without an id would be stored as #0.
class TreeWriter {
public:
    explicit TreeWriter(std::string file) : file_(std::move(file)) {
        // The callback keeps the address of this writer, so the writer must stay where it was
        // made.
        out_.SaveReference = [this](Object& target, const detail::ReferenceAccess& access) { WriteReference(target, access); };
    }

    // Objects that are referred to need ids before the first line is written.
    template <typename GiveId>
    bool Prepare(SceneObject& object, int depth, const GiveId& giveId) {
        if (depth > DeepestObject) {
            Log::Error("{}: '{}' lies too deep in its tree to be stored", file_, object.Name());
            return false;
        }
        inside_.insert(&object);
        for (Component* component : object.Components()) {
            for (const Field& field : component->Type().Fields()) {
                if (!field.Type->HasReferences()) continue;
                // This pass looks at the targets and hands each back as it was. giveId gets null
                // for a target that is no scene object or component, such as settings.
                field.Type->MapReferences(field.In(component), [&](Object* target) {
                    giveId(ObjectOf(*target));
                    return target;
                });
            }
        }
        for (SceneObject* child : object.Children()) {
            if (!Prepare(*child, depth + 1, giveId)) return false;
        }
        return true;
    }
    bool Holds(const SceneObject* object) const { return inside_.contains(object); }

    // Leaves out what has its default value, since reading starts from a new object: a moved door
    // gets a position line, but no scale or layer. The id is there if the object has one; 0 means
    // none.
    void Write(const SceneObject& object) {
        out_.Line("object");
        out_.Quoted(object.Name());
        if (const int id = ContentFile::IdOf(object)) out_.Word(fmt::format("#{}", id));
        if (!object.IsActive()) out_.Word("inactive");
        out_.Indent();
        if (object.LocalPosition() != Zero) Line("position", &object.LocalPosition().x, 3);
        if (object.LocalRotation() != Identity) {
            // Angles are what people read; they are written when nothing is lost by it.
            const Vec3 angles = ToEuler(object.LocalRotation());
            if (FromEuler(angles) == object.LocalRotation()) Line("angles", &angles.x, 3);
            else Line("rotation", &object.LocalRotation().x, 4);
        }
        if (object.LocalScale() != Vec3(1, 1, 1)) Line("scale", &object.LocalScale().x, 3);
        if (!object.Tag().empty()) {
            out_.Line("tag");
            out_.Quoted(object.Tag());
        }
        if (object.Layer()) {
            out_.Line("layer");
            out_.Number(object.Layer());
        }
        for (const Component* component : object.Components()) {
            out_.Line(component->Type().Name);
            if (!component->Enabled()) out_.Word("disabled");
            out_.Indent();
            SaveFields(component->Type(), component, nullptr, out_);
            out_.Unindent();
        }
        for (const SceneObject* child : object.Children()) Write(*child);
        out_.Unindent();
    }
    void Write(const SettingsAsset& asset) {
        out_.Line(asset.Type().Name);
        out_.Indent();
        SaveFields(asset.Type(), &asset, nullptr, out_);
        out_.Unindent();
    }
    // Nothing reaches the disk before this, so a save that Prepare refuses leaves the old file as
    // it was.
    bool Finish() const { return WriteFile(file_, out_.Text()); }

    static SceneObject* ObjectOf(Object& target) {
        if (auto* component = dynamic_cast<Component*>(&target)) return &component->Owner();
        return dynamic_cast<SceneObject*>(&target);
    }

private:
    void Line(std::string_view name, const float* numbers, int count) {
        out_.Line(name);
        for (int i = 0; i < count; ++i) out_.Number(numbers[i]);
    }
    void WriteReference(Object& target, const detail::ReferenceAccess& access) {
        const std::string name = NameOf(target, access);
        if (name.find_first_of(" \t\"\\") == std::string::npos) out_.Word(name);
        else out_.Quoted(name);
    }
    // Gives "#12" for an object of this file, "@props/door.template" for the root of another
    // template, "@props/door.template#3" for an object below that root, and "@props/far.asset" for
    // settings. A component's name follows where the object alone would lead Find to something
    // else.
    std::string NameOf(Object& target, const detail::ReferenceAccess& access) const {
        SceneObject* object = ObjectOf(target);
        if (!object) {
            const auto* asset = dynamic_cast<const SettingsAsset*>(&target);
            if (asset && !asset->Path().empty()) return fmt::format("@{}{}", asset->Path(), AssetEnding);
            return Lost(asset ? asset->Name() : "something", "has no file of its own");
        }
        std::string name;
        const int id = ContentFile::IdOf(*object);
        if (!Holds(object)) {
            const std::string_view path = Assets::TemplatePath(*object);
            if (path.empty()) return Lost(object->Name(), "belongs to another scene, or to a template without a file");
            name = fmt::format("@{}{}", path, TemplateEnding);
            // A template's root is found by the path alone, but an object below it needs an id.
            // That can't be given here, because it would have to stand in the other file as well.
            if (object->Parent() && !id) return Lost(object->Name(), "has no id in its template's file");
        }
        if (name.empty() || object->Parent()) name += fmt::format("#{}", id);
        // The cast relies on the target being of a type that the reference accepts: the object
        // itself would then have come first in FirstFitting, so what is left is a component.
        if (FirstFitting(*object, access) != &target) name += NameAmongComponents(static_cast<const Component&>(target));
        return name;
    }
    std::string Lost(std::string_view target, std::string_view why) const {
        Log::Warning("{}: the reference to '{}' is not stored: it {}", file_, target, why);
        return "none";
    }

    std::string file_;
    TextWriter out_;
    std::unordered_set<const SceneObject*> inside_;
};

}  // namespace

// Empty when the path is refused. With the root "content", "props/door" and ".template" give
// "content/props/door.template", while "../door", "/door" and "props//door" give nothing.
std::string ContentFileName(std::string_view path, std::string_view ending) {
    if (path.empty() || path.front() == '/' || path.size() > 500) return {};
    // The <= lets the loop see the empty part after a last slash: for "props/" start becomes 6,
    // the size, and the path is refused.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string_view part = path.substr(start, end - start);
        if (part.empty() || part == "." || part == "..") return {};
        start = end + 1;
    }
    // Without the cast, bytes of letters beyond ASCII could be negative where char is signed, and
    // would count as control characters.
    const bool strange = std::any_of(path.begin(), path.end(), [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\\'; });
    return strange ? std::string() : fmt::format("{}/{}{}", Assets::Root(), path, ending);
}

// Reading

ContentFile::ContentFile(std::string text, std::string file) : text_(std::move(text)), in_(text_, std::move(file)) {
    // The callback keeps the address of this object. Open makes it on the heap and hands out a
    // pointer, so that it stays in place.
    in_.FindReference = [this](std::string_view word, const detail::ReferenceAccess& access) { return Find(word, access); };
}

std::unique_ptr<ContentFile> ContentFile::Open(std::string_view path, std::string_view ending) {
    std::string file = ContentFileName(path, ending);
    if (file.empty()) {
        Log::Error("'{}' is no path below the content folder", path.substr(0, 100));
        return nullptr;
    }
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) {
        Log::Error("There is no {}", file);
        return nullptr;
    }
    std::ifstream in(file, std::ios::binary);
    std::string text(std::filesystem::file_size(file, error), '\0');
    if (error || !in.read(text.data(), static_cast<std::streamsize>(text.size()))) {
        Log::Error("{} cannot be read", file);
        return nullptr;
    }
    return std::unique_ptr<ContentFile>(new ContentFile(std::move(text), std::move(file)));
}

// Roots become templates, and the objects below them ordinary children. Their components still
// have default fields until ReadFields is called.
std::vector<SceneObject*> ContentFile::MakeObjects() {
    std::vector<SceneObject*> roots;
    for (auto lines = in_.Everything(); in_.Next(lines);) {
        if (in_.Word() != "object") {
            in_.Report("an object is expected here");
            continue;
        }
        roots.push_back(&Stage::Current().CreateTemplate(std::string(in_.Word())));
        ReadObject(*roots.back());
    }
    return roots;
}

void ContentFile::ReadObject(SceneObject& object) {
    while (!in_.AtEnd()) {
        const std::string_view word = in_.Word();
        int id = 0;
        if (word == "inactive") {
            object.SetActive(false);
        } else if (word.starts_with('#') && std::from_chars(word.data() + 1, word.data() + word.size(), id).ec == std::errc() && id > 0 && id <= HighestId) {
            // emplace does not replace an earlier entry. The later object stays without an id, and
            // Save gives it a new one if something refers to it.
            if (ids_.emplace(id, &object).second) object.contentId_ = id;
            else in_.Report("#{} is the id of an earlier object, too; references mean that one", id);
        } else {
            in_.Misfit(word, "an id (#...) or 'inactive'");
        }
    }
    float numbers[4];
    // False as soon as one number is missing or not finite. The setter is then not called, so the
    // object keeps its old value instead of half a new one.
    const auto read = [&](int count) {
        for (int i = 0; i < count; ++i) {
            if (!in_.Number(numbers[i], "number")) return false;
            if (!std::isfinite(numbers[i])) return in_.Report("the number is not finite");
        }
        return true;
    };
    for (auto lines = in_.Below(); in_.Next(lines);) {
        const std::string_view word = in_.Word();
        if (word == "object") {
            SceneObject& child = Stage::Current().Create(std::string(in_.Word()), &object);
            ReadObject(child);
        } else if (word == "position") {
            if (read(3)) object.SetLocalPosition({numbers[0], numbers[1], numbers[2]});
        } else if (word == "angles") {
            if (read(3)) object.SetLocalRotation(FromEuler({numbers[0], numbers[1], numbers[2]}));
        } else if (word == "rotation") {
            // The file has the numbers in the order that Write finds them in memory, from x on,
            // but the constructor takes the fourth one first.
            if (read(4)) object.SetLocalRotation({numbers[3], numbers[0], numbers[1], numbers[2]});
        } else if (word == "scale") {
            if (read(3)) object.SetLocalScale({numbers[0], numbers[1], numbers[2]});
        } else if (word == "tag") {
            object.SetTag(std::string(in_.Word()));
        } else if (word == "layer") {
            int layer = 0;
            if (in_.Number(layer, "number")) object.SetLayer(layer);
        } else {
            ReadComponent(object, word);
        }
    }
}

// Adds the component at once but leaves its fields for later, as they may refer to objects that
// are not made yet. After an unknown type the object is kept without that component.
void ContentFile::ReadComponent(SceneObject& object, std::string_view typeName) {
    const TypeInfo* type = TypeInfo::Find(typeName);
    if (!type || type->What != TypeInfo::Category::Component || !type->Create) {
        in_.Report("there is no component type '{}'", typeName.substr(0, 60));
        return;
    }
    Component& component = object.AddComponent(*type);
    if (in_.Rest() == "disabled") {
        in_.Word();
        component.SetEnabled(false);
    }
    if (!in_.AtEnd()) return void(in_.Misfit(in_.Word(), "the end of the line, or 'disabled'"));
    unread_.push_back({type, &component, in_.Here()});
    in_.Skip();
}

SettingsAsset* ContentFile::MakeAsset() {
    auto lines = in_.Everything();
    if (!in_.Next(lines)) {
        in_.Report("the file is empty");
        return nullptr;
    }
    const std::string_view name = in_.Word();
    const TypeInfo* type = TypeInfo::Find(name);
    if (!type || type->What != TypeInfo::Category::Asset || !type->Create) {
        in_.Report("there is no type of settings '{}'", name.substr(0, 60));
        return nullptr;
    }
    auto* asset = static_cast<SettingsAsset*>(type->Create());
    asset->type_ = type;
    unread_.push_back({type, asset, in_.Here()});
    return asset;
}

// Call it once everything in the file is made, and while all of it still lives, since unread_
// holds bare pointers. It can load further files, because Find asks Assets for each reference that
// begins with "@".
void ContentFile::ReadFields() {
    for (const Unread& unread : unread_) {
        in_.Return(unread.At);
        LoadFields(*unread.Type, unread.Value, in_);
    }
    unread_.clear();
}

// Reads a reference from left to right and cuts off each part it has understood.
// "@props/door.template#3:Light:1" loads props/door, finds the object with id 3 in it and takes
// its second Light. What cannot be resolved is reported and gives null.
Object* ContentFile::Find(std::string_view word, const detail::ReferenceAccess& access) {
    const auto fail = [&](std::string_view why) {
        in_.Report("'{}' {}", word.substr(0, 100), why);
        return nullptr;
    };
    std::string_view rest = word;
    SceneObject* root = nullptr;
    if (rest.starts_with('@')) {
        rest.remove_prefix(1);
        if (rest.ends_with(AssetEnding)) {
            SettingsAsset* asset = Assets::LoadAsset(rest.substr(0, rest.size() - AssetEnding.size()));
            if (!asset) return fail("cannot be loaded");
            return access.Set(nullptr, asset) ? asset : fail("is of another type");
        }
        const size_t ending = rest.find(TemplateEnding);
        if (ending == std::string_view::npos) return fail("names neither a template nor settings");
        root = Assets::LoadTemplate(rest.substr(0, ending));
        if (!root) return fail("cannot be loaded");
        rest.remove_prefix(ending + TemplateEnding.size());
    }

    // Without a "#" the template's root is meant. A word with neither "@" nor "#" leaves this null
    // and fails below.
    SceneObject* object = root;
    if (rest.starts_with('#')) {
        int id = 0;
        const char* end = std::from_chars(rest.data() + 1, rest.data() + rest.size(), id).ptr;
        const auto found = ids_.find(id);
        // Ids count within one file. ids_ knows those of the file being read; another template has
        // to be searched from its root.
        object = root ? FindById(*root, id) : found == ids_.end() ? nullptr : found->second;
        rest.remove_prefix(static_cast<size_t>(end - rest.data()));
    }
    if (!object) return fail("means no object");
    if (rest.empty()) {
        Object* target = FirstFitting(*object, access);
        return target ? target : fail("has nothing of the type that is wanted here");
    }
    Component* component = rest.front() == ':' ? FindNamed(*object, rest.substr(1)) : nullptr;
    if (!component) return fail("means no component");
    return access.Set(nullptr, component) ? component : fail("is of another type");
}

SceneObject* ContentFile::FindById(SceneObject& root, int id) {
    if (root.contentId_ == id) return &root;
    for (SceneObject* child : root.Children()) {
        if (SceneObject* found = FindById(*child, id)) return found;
    }
    return nullptr;
}

// Writing

bool ContentFile::Save(std::span<SceneObject* const> roots, std::string_view path, std::string_view ending) {
    const std::string file = ContentFileName(path, ending);
    if (file.empty()) {
        Log::Error("'{}' is no path below the content folder", path.substr(0, 100));
        return false;
    }
    TreeWriter writer(file);
    std::vector<SceneObject*> wanted;
    for (SceneObject* root : roots) {
        if (!writer.Prepare(*root, 1, [&](SceneObject* target) { wanted.push_back(target); })) return false;
    }
    // An id that an object had stays, so that what others changed is all that differs between two versions of a file.
    std::unordered_set<int> used;
    int last = 0;
    const auto keep = [&](const auto& self, SceneObject& object) -> void {
        // Two objects can carry the same id, and the first one met keeps it. With ids 4, 7 and 4
        // the third object is set to 0, last is 7, and the object becomes 8 if something refers to
        // it.
        if (object.contentId_ && !used.insert(object.contentId_).second) object.contentId_ = 0;
        last = std::max(last, object.contentId_);
        for (SceneObject* child : object.Children()) self(self, *child);
    };
    // All roots go through this before a new id is given, or ++last could hand out a number that a
    // later object already has.
    for (SceneObject* root : roots) keep(keep, *root);
    for (SceneObject* target : wanted) {
        // Null stands for references to settings. An object outside these roots is left alone,
        // because its id belongs to another file. One that is wanted twice has its id by the
        // second time.
        if (target && !target->contentId_ && writer.Holds(target)) target->contentId_ = ++last;
    }
    for (const SceneObject* root : roots) writer.Write(*root);
    return writer.Finish();
}

bool ContentFile::Save(const SettingsAsset& asset, std::string_view path) {
    const std::string file = ContentFileName(path, AssetEnding);
    if (file.empty()) {
        Log::Error("'{}' is no path below the content folder", path.substr(0, 100));
        return false;
    }
    TreeWriter writer(file);
    // Without Prepare, Holds is false for all objects, so settings can refer to an object only by
    // way of its template's file.
    writer.Write(asset);
    return writer.Finish();
}

}  // namespace engine
