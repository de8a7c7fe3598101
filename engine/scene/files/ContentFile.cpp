/*
 * Reads content files in stages. MakeObjects or MakeAsset goes through the text, makes what it
 * describes and notes in unread_ where the fields of each component or asset begin. ReadFields
 * returns to those marks and loads the values, when every id of the file is in ids_, so a
 * reference may point further down. MakeParts comes last and uses up the notes. Find resolves
 * references for the reader and goes to Assets when they name another file, which may start a load
 * of its own with a separate ContentFile.
 */
#include "engine/scene/files/ContentFile.h"

#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/SceneText.h"
#include "engine/scene/StageInside.h"

#include <filesystem>
#include <fstream>

namespace engine {

namespace {

// Leaves more than a billion numbers below the limit of int, as the writer counts on from the
// highest id that it finds.
constexpr int HighestId = 1'000'000'000;

// ":TypeName" or ":TypeName:1", counted among the object's components of exactly that type.
Component* FindNamed(SceneObject& object, std::string_view name) {
    int index = 0;
    // "Lamp:1" is split at its last colon into Lamp and 1. In "engine::Lamp" another colon stands
    // before the last one, so it belongs to the name and the index stays 0.
    if (const auto colon = name.rfind(':'); colon != std::string_view::npos && !name.substr(0, colon).ends_with(':')) {
        const auto number = name.substr(colon + 1);
        if (std::from_chars(number.data(), number.data() + number.size(), index).ec != std::errc()) return nullptr;
        name = name.substr(0, colon);
    }
    for (Component* component : object.Components()) {
        // The index goes down only at components that fit, so 1 passes over the first and takes
        // the second.
        if (component->Type().IsCalled(name) && index-- == 0) return component;
    }
    return nullptr;
}

// Null, and reported, unless the name means exactly one type that can be created.
const TypeInfo* FindType(TextReader& in, std::string_view name, TypeInfo::Category category) {
    const TypeInfo* type = TypeInfo::Find(name);
    if (type && type->What == category && type->Create) return type;
    // Find is null both for no match and for several; this tells the two apart for the message.
    if (const auto several = TypeInfo::FindAll(name); several.size() > 1) {
        in.Report("'{}' is ambiguous: write {} or {}", name, several[0]->FullName, several[1]->FullName);
    } else {
        in.Report("there is no {} '{}'", category == TypeInfo::Category::Asset ? "type of settings" : "component type",
                  name.substr(0, 60));
    }
    return nullptr;
}

}  // namespace

// Set with a null place serves only as a question here: does this object fit? The writer asks the
// same way to decide whether a bare id is enough, so another order would change what stored
// references mean.
Object* ContentFile::FirstFitting(SceneObject& object, const detail::ReferenceAccess& access) {
    if (access.Set(nullptr, &object)) return &object;
    for (Component* component : object.Components()) {
        if (access.Set(nullptr, component)) return component;
    }
    return nullptr;
}

std::string ContentFile::FileName(std::string_view path, std::string_view ending) {
    // The writer adds ".new" as well: 230 + 9 for ".template" + 4 make 243.
    constexpr size_t LongestPart = 230;  // bytes; a file system takes 255 with the ending
    if (path.empty() || path.front() == '/' || path.size() > 500) return {};
    // Runs up to and including the size, so "Props/" yields an empty last part and is turned down,
    // like "a//b". "Props/Lamp" passes both parts.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string_view part = path.substr(start, end - start);
        if (part.empty() || part == "." || part == ".." || part.size() > LongestPart) return {};
        start = end + 1;
    }
    const bool strange =
        std::any_of(path.begin(), path.end(), [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\\'; });
    return strange ? std::string() : fmt::format("{}/{}{}", Assets::Root(), path, ending);
}

// The reader works on a view of text_, which must therefore be declared before in_. The lambda
// holds this, so a ContentFile must stay where it is; both ways to make one put it behind a
// unique_ptr.
ContentFile::ContentFile(std::unique_ptr<char[]> text, size_t size, std::string file)
    : text_(std::move(text)), in_({text_.get(), size}, std::move(file)) {
    in_.FindReference = [this](std::string_view word, const detail::ReferenceAccess& access) { return Find(word, access); };
}

std::unique_ptr<ContentFile> ContentFile::Open(std::string_view path, std::string_view ending) {
    // A path that FileName turns down gives an empty name, which is no regular file, and ends in
    // the same message.
    std::string file = FileName(path, ending);
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) {
        Log::Error("There is no {}{} in {}", path.substr(0, 200), ending, Assets::Root());
        return nullptr;
    }
    // Binary, so that the bytes read agree with file_size.
    std::ifstream in(file, std::ios::binary);
    const size_t size = std::filesystem::file_size(file, error);
    std::unique_ptr<char[]> text(error ? nullptr : new char[size]);  // not cleared first: cities are large
    if (error || !in.read(text.get(), static_cast<std::streamsize>(size))) {
        Log::Error("{} cannot be read", file);
        return nullptr;
    }
    return std::unique_ptr<ContentFile>(new ContentFile(std::move(text), size, std::move(file)));
}

std::unique_ptr<ContentFile> ContentFile::Read(const SceneText& text, std::string name) {
    const size_t size = text.Size();
    std::unique_ptr<char[]> whole(new char[size]);
    text.CopyTo(whole.get());
    return std::unique_ptr<ContentFile>(new ContentFile(std::move(whole), size, std::move(name)));
}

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
        } else if (word.starts_with('#') && std::from_chars(word.data() + 1, word.data() + word.size(), id).ec == std::errc() &&
                   id > 0 && id <= HighestId) {
            // The first object keeps the id. The later one is still made, but without an id.
            if (ids_.emplace(id, &object).second) object.contentId_ = id;
            else in_.Report("#{} is the id of an earlier object, too; references mean that one", id);
        } else {
            in_.Misfit(word, "an id (#...) or 'inactive'");
        }
    }
    float numbers[4];
    // Setters are called only when all numbers of the line are good, so a broken line changes
    // nothing.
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
            // The file has x, y, z, w, while the constructor takes w first.
            if (read(4)) object.SetLocalRotation({numbers[3], numbers[0], numbers[1], numbers[2]});
        } else if (word == "scale") {
            if (read(3)) object.SetLocalScale({numbers[0], numbers[1], numbers[2]});
        } else if (word == "tag") {
            object.SetTag(std::string(in_.Word()));
        } else if (word == "layer") {
            if (const std::optional<int> layer = ReadNumber(in_, Layers::Names)) object.SetLayer(*layer);
        } else {
            // Any other word is taken for a component type.
            ReadComponent(object, word);
        }
    }
}

void ContentFile::ReadComponent(SceneObject& object, std::string_view typeName) {
    const TypeInfo* type = FindType(in_, typeName, TypeInfo::Category::Component);
    if (!type) return;
    Component& component = object.Attach(*type);  // not built before its fields are read
    component.OnPlaceChanged();
    if (in_.Rest() == "disabled") {
        in_.Word();
        component.SetEnabled(false);
    }
    if (!in_.AtEnd()) return void(in_.Misfit(in_.Word(), "the end of the line, or 'disabled'"));
    // Only the place is noted. The fields may refer to objects further down that are not made yet.
    unread_.push_back({type, &component, in_.Here()});
    in_.Skip();
}

SettingsAsset* ContentFile::MakeAsset() {
    auto lines = in_.Everything();
    if (!in_.Next(lines)) {
        in_.Report("the file is empty");
        return nullptr;
    }
    const TypeInfo* type = FindType(in_, in_.Word(), TypeInfo::Category::Asset);
    if (!type) return nullptr;
    auto* asset = static_cast<SettingsAsset*>(type->Create());
    asset->type_ = type;
    // The asset belongs to the caller from here on; nothing in this class deletes it.
    unread_.push_back({type, asset, in_.Here()});
    return asset;
}

void ContentFile::ReadFields() {
    // A field may load other files, but those note their fields in their own ContentFile, so this
    // list does not grow during the walk. It is kept, as MakeParts goes through it again.
    for (const Unread& unread : unread_) {
        in_.Return(unread.At);
        LoadFields(*unread.Type, unread.Value, in_);
    }
}

void ContentFile::MakeParts() {
    for (const Unread& read : unread_) {
        // Value was stored from a Component pointer, so the cast back is right only for
        // components. Only types with MakeParts get here.
        if (read.Type->MakeParts) Stage::Current().inside_->MakeParts(*static_cast<Component*>(read.Value));
    }
    unread_.clear();
}

// Takes a reference apart from the left. "@Props/Lamp.template#3:Light:1" loads the template,
// finds object 3 in it and then its second Light. Without the file part the id is looked up in
// this file. Each failure is reported and gives null.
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
        // Searched for, not compared at the end, because an id and a component may follow.
        const size_t ending = rest.find(TemplateEnding);
        if (ending == std::string_view::npos) return fail("names neither a template nor settings");
        root = Assets::LoadTemplate(rest.substr(0, ending));
        if (!root) return fail("cannot be loaded");
        rest.remove_prefix(ending + TemplateEnding.size());
    }

    // A template without an id means its root; without a template there is no object until an id
    // names one.
    SceneObject* object = root;
    if (rest.starts_with('#')) {
        int id = 0;
        const char* end = std::from_chars(rest.data() + 1, rest.data() + rest.size(), id).ptr;
        const auto found = ids_.find(id);
        // Ids of a template are set while its objects are made, so this works even while its
        // fields are still waiting to be read.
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

// In a loaded template.
SceneObject* ContentFile::FindById(SceneObject& root, int id) {
    if (root.contentId_ == id) return &root;
    for (SceneObject* child : root.Children()) {
        if (SceneObject* found = FindById(*child, id)) return found;
    }
    return nullptr;
}

}  // namespace engine
