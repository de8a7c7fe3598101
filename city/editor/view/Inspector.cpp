/*
 * Fills the editor's corner panel with rows for whatever is picked, and writes what is typed or
 * chosen there back into the scene. Update tears the rows down and builds them anew when isStale_
 * is set, so handlers hold Refs and Find functions that look the target up again instead of raw
 * addresses. Build picks what to show; AddFields, AddValue, AddList and AddReference then call
 * each other down through nested data, passing a Value that tells how to find the data and whom to
 * tell of a change. Writes to fields go through Change, which runs them inside view_.EditFields.
 * Folds outlive a rebuild because flipped_ and unfolded_ refer to them by key, not by control.
 */
#include "city/editor/view/Inspector.h"

#include "city/editor/EditingView.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/FieldEditing.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city {

using Kind = FieldType::Kind;

namespace {

// A longer list is cut here, so that one rebuild never makes more than this many rows for it.
constexpr size_t MostRows = 200;  // of one list

// Gives the scrolling box, not the plate around it. LeaveRoomToDraw reaches the plate as the
// parent of this box, so nothing may come between the two.
ui::Box AddPanel(ui::ScreenBuilder& screen) {
    const ui::Box plate = screen.Corner(ui::Corner::TopRight).Plate();
    plate.Get<ui::Rect>().size.x = ui::Theme::Current().cornerWidth;
    return plate.Scrolling();
}

// None for an enumeration whose numbers have gaps: it may be a set, which is typed as a number.
std::vector<std::string> OptionsOf(const FieldType& type) {
    // Empty names at the end are dropped first, and an empty one that is left then counts as a
    // gap. "A", "B", "" gives A and B; "A", "", "C" gives nothing, and AddValue falls back to a
    // text field.
    std::vector<std::string> names(type.Choices().begin(), type.Choices().end());
    while (!names.empty() && names.back().empty()) names.pop_back();
    return std::ranges::count(names, "") ? std::vector<std::string>() : names;
}

// The type's own fields before those of its base, and references last: they are seldom changed by hand. While a street is
// drawn, the panel is short, and begins with what has to be set before the street crosses others.
std::vector<const Field*> InOrderOfUse(const TypeInfo& type, bool isForDrawing) {
    // These point into the type's own list of fields, and the handlers made in AddFields keep
    // references to the same fields, so that list has to outlive the panel's rows.
    std::vector<const Field*> fields;
    for (const Field& field : type.Fields()) fields.push_back(&field);
    // The fields of the base stand first in the list. With A and B from the base and C and D of
    // its own, A B C D becomes C D A B.
    if (type.Base) std::ranges::rotate(fields, fields.begin() + std::ssize(type.Base->Fields()));
    // Both partitions are stable, so the order made so far survives within each group. The one for
    // drawing runs last and therefore wins over the others.
    std::ranges::stable_partition(fields, [](const Field* field) { return !field->Type->HasReferences(); });
    const auto isFirst = [](const Field* field) { return field->Name == "laneCount" || field->Name == "oneWay"; };
    if (isForDrawing) std::ranges::stable_partition(fields, isFirst);
    return fields;
}

std::string NameOfTarget(Object* target) {
    // The cast gives null for a null target as well, so the target itself is tested only
    // afterwards.
    const auto* asset = dynamic_cast<const SettingsAsset*>(target);
    return asset ? asset->Name() : target ? ObjectOf(*target).Name() : "None";
}

// Gives nothing if the text cannot be parsed or the value is too large; the caller then leaves the
// object as it was.
template <typename T>
std::optional<T> ParseFinite(const std::string& text, const char* name) {
    T value{};
    if (!FieldEditing::Parse(detail::FieldTypeOf<T>(), &value, text, name)) return std::nullopt;
    // Written as "less than" so that NaN fails as well: every comparison with NaN is false, and
    // infinity is not below the limit, so both end at the warning.
    if (Length(Vec3(value)) < 1e6f) return value;
    Log::Warning("{}: that is too large", name);
    return std::nullopt;
}

}  // namespace

// Only the empty panel is made here. The rows come with Update.
Inspector::Inspector(EditingView& view, ui::ScreenBuilder& screen) : view_(view), body_(AddPanel(screen)) {}

// Compares the text of each field with what was last shown or taken, once the field has lost the
// focus. This walks typed_ itself, so a Take must not rebuild the panel or add text fields; that
// is left to Update.
void Inspector::TakeTypedValues() {
    for (Typed& typed : typed_) {
        if (!typed.Control || typed.Control->HasFocus() || typed.Control->Text() == typed.Shown) continue;
        // After Escape the old text is put back and nothing is written. Otherwise Shown gets the
        // new text before Take runs, so the same text is not taken again the next time, even if it
        // was refused.
        if (ui::Control::TookEscape()) typed.Control->SetText(typed.Shown);
        else typed.Take(typed.Shown = typed.Control->Text());
    }
}

// Else the panel would open over the place where the next click falls, as soon as there is a street to show.
void Inspector::LeaveRoomToDraw() {
    constexpr float Rows = 6;
    const float height = Rows * ui::Theme::Current().controlHeight;
    const bool isShort = view_.IsDrawing() && !isFolded_;
    ui::Rect& plate = *Ref(Ref(body_.Object().Parent())->Get<ui::Rect>());
    // Height 0 with an infinite maximum lifts the limit again once the drawing ends or the panel
    // is folded. Both have to be set each time, or the short height would stay.
    plate.size.y = isShort ? height : 0;
    plate.maxSize.y = isShort ? height : INFINITY;
}

// A control must not go while somebody works it.
void Inspector::Update() {
    LeaveRoomToDraw();
    // isStale_ stays set on this way out, so the rebuild is put off and not lost.
    if (!isStale_ || ui::Control::Focused() || Input::Current().IsHeld(MouseButton::Left)) return;
    isStale_ = false;
    // The entries go together with their controls: Build fills the list again through AddText.
    typed_.clear();
    DestroyChildrenNow(body_.Object());
    // The exchange remembers the new pick and gives the old one. When they differ, an open
    // question, the flipped folds and the scroll position belong to the former object and are
    // dropped. When only values changed, they are kept.
    if (std::exchange(shown_, view_.Picked()) != view_.Picked()) {
        offered_.reset();
        flipped_.clear();
        body_.Get<ui::ScrollView>().SetPosition(1);
    }
    Build();
    // The row comes last: of what is longer than the panel, one sees the beginning.
    for (const Ref<SceneObject>& element : std::exchange(toShow_, {})) ui::ScrollIntoView(*element);
    // Has to follow Build, since AddFold compares its keys with this one to learn which fold was
    // just opened.
    unfolded_.clear();
}

void Inspector::OnClick(ui::Button& button, std::function<void()> work) {
    // The work is handed to view_.Later and not called from within the button's own signal, as it
    // may lead to a rebuild that destroys the button.
    button.Clicked.Add([this, work] { view_.Later(work); });
}

// Objects and components.

void Inspector::Offer(Offering offering) {
    // Replaces a question that is still open. The answers appear with the next rebuild, and
    // picking something else before that drops them.
    offered_ = std::move(offering);
    Refresh();
}

void Inspector::AddOffering() {
    body_.Heading(offered_->Question);
    for (const std::string& option : offered_->Options) {
        OnClick(body_.ListRow(option).Get<ui::Button>(), [this, option] {
            // Moved out before Take runs, so that Take may put another question through Offer
            // without having it wiped here.
            const Offering taken = *std::exchange(offered_, std::nullopt);
            Refresh();
            taken.Take(option);
        });
    }
    OnClick(body_.Button("Cancel"), [this] {
        offered_.reset();
        Refresh();
    });
}

// A street of two clicks may have its junctions as soon as there is something to pick.
void Inspector::AddFirstLanes() {
    body_.Heading("Street");
    const auto add = [this](std::string_view name, auto StreetPen::FirstLanes::*member) {
        // The field lends its title, type and range, while the value itself lies in the pen's
        // FirstLanes. The member must therefore have exactly the type of the field with that name.
        const Field& field = *TypeInfo::Of<RoadSegmentCreator>().FindField(name);
        const auto find = [this, member]() -> void* { return &(view_.Pen().Lanes().*member); };
        // Tells the pen that the lanes were chosen by hand. The field it is given does not matter,
        // since both rows set the same mark.
        const auto changed = [this](const Field&) { view_.Pen().Lanes().AreSet = true; };
        AddValue(body_, field.Title(), {field.Type, &field, std::string(name), find, changed}, /*isUnfolded=*/false);
    };
    add("laneCount", &StreetPen::FirstLanes::Count);
    add("oneWay", &StreetPen::FirstLanes::IsOneWay);
}

void Inspector::Build() {
    // The order is one of precedence: an open question hides the picked object, and a picked
    // object hides the lanes of a street being drawn. The list of objects is what is left when
    // none of these applies.
    if (offered_) return AddOffering();
    if (view_.Picked()) return AddObject(ObjectOf(*view_.Picked()));
    if (view_.Pen().IsDrawing()) return AddFirstLanes();
    const ui::Box header = body_.Row();
    header.Heading("Objects");
    header.Spacer();
    if (!AddFoldOfAll(header)) return;
    AddNewObject(nullptr);
    AddLinks(view_.Edited().Roots());
    AddLinks(view_.Tools().Unused());
}

// The whole panel hides much of the scene in a small window. Gives whether it is unfolded.
bool Inspector::AddFoldOfAll(const ui::Box& header) {
    // isFolded_ is not reset when the pick changes, so the panel stays folded from one object to
    // the next.
    OnClick(header.IconButton(isFolded_ ? "expand_more" : "expand_less", isFolded_ ? "Unfold" : "Fold"), [this] {
        isFolded_ = !isFolded_;
        Refresh();
    });
    return !isFolded_;
}

void Inspector::AddObject(SceneObject& object) {
    // Parents without components are passed over, as is one from another scene. If none is left,
    // "Up" picks null, which brings back the list of objects.
    SceneObject* above = object.Parent();
    while (above && above->Components().empty()) above = above->Parent();
    if (above && above->GetScene() != &view_.Edited()) above = nullptr;
    const ui::Box header = body_.Row();
    OnClick(header.IconButton("arrow_upward", "Up"), [this, parent = Ref(above)] { view_.Pick(parent.Get()); });
    AddText(header, object.Name(),
            [this, target = Ref(object)](const std::string& name) { view_.EditFields([&] { target->SetName(name); }); });
    if (!AddFoldOfAll(header)) return;
    const bool isDrawn = view_.Pen().IsDrawing() || view_.Lines().IsDrawing();  // the panel is short then
    if (RoadTools::CanMove(*view_.Picked()) && !isDrawn) AddPlace(*view_.Picked());

    // A copy, because the order is changed for display only. The picked component comes first and
    // starts unfolded; if the object itself is picked, none matches and all start folded.
    std::vector<Component*> components(object.Components().begin(), object.Components().end());
    std::ranges::stable_partition(components, [this](const Component* one) { return one == view_.Picked(); });
    for (Component* component : components) AddComponent(*component, component == view_.Picked());
    // The field starts empty, so the first name typed into it differs from Shown and is taken.
    AddText(body_.FormRow("New component"), {}, [this, target = Ref(object)](const std::string& name) {
        if (target) GiveComponent(*target, name);
    });
    AddNewObject(&object);
    if (object.ChildCount() == 0) return;
    // Starts open only for an object without components, whose panel would otherwise have little
    // to show.
    if (AddFold(body_, fmt::format("Objects below it: {}", object.ChildCount()), "Below", components.empty()))
        AddLinks(object.Children());
}

void Inspector::AddPlace(Object& picked) {
    const Vec3 place = PlaceOf(picked);
    // Rounds to two decimals: 1.23456 becomes 123.456, then 123, then 1.23. For -0.004 the
    // rounding gives -0, and adding 0 makes it 0.
    const auto shown = [](float number) { return std::round(number * 100) / 100 + 0.0f; };  // the sum has no "-0"
    const Ref<Object> target = picked;
    AddText(body_.FormRow("Position"), fmt::format("{} {} {}", shown(place.x), shown(place.y), shown(place.z)),
            [=, this](const std::string& text) {
                view_.Edit([&] {
                    const auto position = ParseFinite<Vec3>(text, "Position");
                    if (!position) return;
                    // Move is followed at once by EndMove, as typing has no drag whose end would
                    // come later.
                    view_.Tools().Move(*target, *position);
                    view_.Tools().EndMove(*target);
                });
            });
    // Turn takes a difference and not an angle. This is the unrounded yaw from the time of the
    // build: at 30.004, shown as 30, typing 45 turns by 14.996 and so ends at 45.
    const float yaw = ObjectOf(picked).EulerAngles().y;
    AddText(body_.FormRow("Yaw"), fmt::format("{}", shown(yaw)), [=, this](const std::string& text) {
        view_.Edit([&] {
            if (const auto wanted = ParseFinite<float>(text, "Yaw")) view_.Tools().Turn(*target, *wanted - yaw);
        });
    });
}

void Inspector::AddComponent(Component& component, bool isPicked) {
    // The id keeps two components of the same type apart, so that each folds by itself. It is also
    // the beginning of the keys of all fields within.
    const std::string key = fmt::format("{}", component.InstanceId());
    const std::optional<ui::Box> box = AddFold(body_, Field{.Name = component.Type().Name}.Title(), key, isPicked);
    if (!box) return;
    // While a street is drawn the buttons come after the fields instead, so that the short panel
    // begins with the lanes.
    if (!view_.Pen().IsDrawing()) AddActions(*box, component);
    // The target is not tested here, because Change calls this only after Find has just given an
    // address. OnValidate runs first, so AfterChange meets values the component has already
    // checked.
    const auto changed = [this, target = Ref(component)](const Field& field) {
        target->OnValidate();
        view_.Tools().AfterChange(*target, field.Name);
    };
    AddFields(*box, component.Type(),
              {.Key = key, .Find = [target = Ref(component)]() -> void* { return target.Get(); }, .Changed = changed},
              /*unfoldsFirst=*/true);
    if (view_.Pen().IsDrawing()) AddActions(*box, component);
}

void Inspector::AddActions(const ui::Box& box, Component& component) {
    const Ref<Component> target = component;
    // Some lanes lead to a street or a line, and others to none. The other buttons stay in their places.
    std::vector<EditAction> offered;
    std::ranges::copy_if(EditAction::All(), std::back_inserter(offered),
                         [&](const EditAction& action) { return action.IsOffered(component); });
    std::ranges::stable_partition(offered, [](const EditAction& action) { return !action.Label.starts_with("Go to "); });
    std::optional<ui::Box> buttons;
    for (const EditAction& action : offered) {
        // Made with the first action, so a component without any gets no empty grid.
        if (!buttons) buttons = box.Grid(2);
        OnClick(buttons->Button(std::string(action.Label)), [=, this] {
            view_.Press(action.Label, [&] {
                // Asked again at the click: since the build the component may have gone, or the
                // action may no longer apply to it.
                if (target && action.IsOffered(*target)) action.Run(*target);
            });
        });
    }
}

// With an empty object, for components that need one of their own.
void Inspector::AddNewObject(SceneObject* parent) {
    OnClick(body_.Button(parent ? "New object below it" : "New object"),
            [this, above = Ref(parent), isBelow = parent != nullptr] {
                // A null Ref alone could mean either no parent or one that has gone since. In the
                // second case nothing is made, instead of an object at the top of the scene.
                if (isBelow && !above) return;
                view_.Edit([&] {
                    SceneObject& made = view_.Tools().GetStage().Create("Object", above.Get());
                    // Below a parent it starts at the parent's position. Otherwise it goes to the
                    // middle of the view at height 0, or to Zero if there is no such point.
                    made.SetPosition(above ? above->Position() : view_.Eyes().Middle().AtHeight(0).value_or(Zero));
                    view_.Pick(&made);
                });
            });
}

// Makes "Road Segment" and "roadsegment" equal. The cast to unsigned char is needed because
// std::tolower is undefined for negative values, which a plain char can have.
static std::string Folded(std::string_view name) {
    std::string folded;
    for (const char c : name) {
        if (c != ' ') folded += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    }
    return folded;
}

// By its name, or a part of it. Where several fit, they are offered.
void Inspector::GiveComponent(SceneObject& object, const std::string& name) {
    std::vector<std::string> fitting;
    for (const TypeInfo* type : TypeInfo::All()) {
        if (type->What != TypeInfo::Category::Component || !type->Create ||
            Folded(type->Name).find(Folded(name)) == std::string::npos)
            continue;
        fitting.emplace_back(type->NameInContent());
        // An exact match drops the partial ones found before and ends the search. So "light" gives
        // Light at once even if a StreetLight fits too, while "ligh" would offer both.
        if (Folded(type->Name) != Folded(name)) continue;
        fitting = {fitting.back()};
        break;
    }
    // The answer to a question can come much later, so the object is held by a Ref and tested, and
    // the type is looked up again by name.
    const auto give = [this, target = Ref(object)](const std::string& wanted) {
        const TypeInfo* type = TypeInfo::Find(wanted);
        view_.Edit([&] {
            if (target && type) view_.Pick(&target->AddComponent(*type));
        });
    };
    if (fitting.empty()) view_.Say(fmt::format("No component is called {}.", name));
    else if (fitting.size() == 1) give(fitting.front());
    else view_.AskForOne("Which component?", std::move(fitting), give);
}

void Inspector::AddLinks(std::span<SceneObject* const> objects) {
    // With 250 objects there are 200 rows, followed by the note "50 more".
    for (SceneObject* object : objects.first(std::min(objects.size(), MostRows)))
        OnClick(body_.ListRow(object->Name()).Get<ui::Button>(), [this, target = Ref(object)] { view_.Pick(target.Get()); });
    if (objects.size() > MostRows) body_.Note(fmt::format("{} more", objects.size() - MostRows));
}

// Gives the box for what it holds, while it is unfolded.
std::optional<ui::Box> Inspector::AddFold(const ui::Box& box, const std::string& title, const std::string& key,
                                          bool isUnfolded) {
    // flipped_ holds the folds that differ from their default, not the open ones. A fold that
    // starts open and is in the set is closed. Keys must therefore be unique within the panel and
    // the same in every rebuild.
    isUnfolded ^= flipped_.contains(key);
    const ui::Box row = box.ListRow(title);
    row.Icon(isUnfolded ? "expand_less" : "expand_more", ui::Tone::Note);
    row.Get<ui::Button>().isChosen = isUnfolded;
    OnClick(row.Get<ui::Button>(), [this, key, isUnfolded] {
        // Erases the key if it is there and adds it if not, which turns the fold over. Only
        // opening leaves a key in unfolded_, so closing does not scroll.
        if (!flipped_.erase(key)) flipped_.insert(key);
        unfolded_ = isUnfolded ? "" : key;
        Refresh();
    });
    if (!isUnfolded) return std::nullopt;
    const ui::Box inside = box.Column();
    // Only for the fold opened by the last click. Update scrolls to these two in this order.
    if (key == unfolded_) toShow_ = {inside.Object(), row.Object()};
    return inside;
}

// Fields.

void Inspector::AddFields(const ui::Box& box, const TypeInfo& type, const Value& owner, bool unfoldsFirst) {
    for (const Field* listed : InOrderOfUse(type, view_.Pen().IsDrawing())) {
        const Field& field = *listed;
        if (!field.IsShown(type, owner.Find())) continue;
        // The address is worked out anew at each use, from the outermost owner inwards. If an
        // owner has gone, null is passed on and Change writes nothing.
        const auto find = [&field, owner]() -> void* {
            void* found = owner.Find();
            return found ? field.In(found) : nullptr;
        };
        // News of a change travels outwards, and each level passes on its own field. If b lies in
        // the record a of a component, b.Changed runs first, then a.Changed, and the component
        // hears of a, not of b.
        const auto changed = [&field, owner](const Field&) {
            if (field.Changed) field.Changed(owner.Find());
            owner.Changed(field);
        };
        const std::string title = field.Unit.empty() ? field.Title() : fmt::format("{} ({})", field.Title(), field.Unit);
        // The key grows with the depth, as in "42.lanes.0.width", so equal names at different
        // places fold separately. The exchange clears the flag at the first field that is shown,
        // whether or not it is a record, so no later one is unfolded by it.
        AddValue(box, title, {field.Type, &field, fmt::format("{}.{}", owner.Key, field.Name), find, changed},
                 std::exchange(unfoldsFirst, false) && field.Type->What == Kind::Record);
        if (!field.Help.empty()) box.Note(std::string(field.Help)).overflow = Overflow::Wrap;
    }
}

void Inspector::AddValue(const ui::Box& box, const std::string& title, const Value& value, bool isUnfolded) {
    const FieldType& type = *value.Type;
    // References, records and lists are dealt with first, since they bring rows of their own. What
    // follows is a single value in one row.
    if (type.What == Kind::Reference) return AddReference(box, title, value);
    if (const TypeInfo* record = FieldEditing::RecordOf(type)) {
        if (const auto inside = AddFold(box, title, value.Key, isUnfolded))
            AddFields(*inside, *record, value, /*unfoldsFirst=*/false);
        return;
    }
    if (FieldEditing::ElementOf(type)) {
        const std::string counted = fmt::format("{}: {}", title, FieldEditing::CountOf(type, value.Find()));
        if (const auto inside = AddFold(box, counted, value.Key, isUnfolded)) AddList(*inside, value);
        return;
    }

    const ui::Box row = box.FormRow(title);
    const std::string text = FieldEditing::TextOf(type, value.Find());
    const std::vector<std::string> options = OptionsOf(type);
    // Toggles and dropdowns write through view_.Later, outside their own signal. Text needs no
    // such delay, because TakeTypedValues already calls it from outside the control.
    const auto write = [this, value](std::string written) { view_.Later([=, this] { Write(value, written); }); };
    if (type.What == Kind::Bool) {
        ui::Toggle& toggle = row.Toggle();
        // Set before the handler is added, so that showing the value cannot count as a change. The
        // dropdown below keeps the same order.
        toggle.SetOn(text == "true");
        toggle.Changed.Add([write](bool isOn) { write(isOn ? "true" : "false"); });
    } else if (const auto chosen = std::ranges::find(options, text); chosen != options.end()) {
        ui::Dropdown& dropdown = row.Dropdown(options);
        dropdown.SetValue(static_cast<int>(chosen - options.begin()));
        dropdown.Changed.Add([write, options](int index) { write(options[index]); });
    } else if (type.HasReferences() || type.What == Kind::Dictionary || type.What == Kind::Curve ||
               text.find('\n') != std::string::npos) {
        row.Note("Only in the file");
    } else {
        AddText(row, text, [this, value](const std::string& typed) { Write(value, typed); });
    }
}

void Inspector::AddList(const ui::Box& box, const Value& list) {
    const size_t count = FieldEditing::CountOf(*list.Type, list.Find());
    for (size_t i = 0; i < std::min(count, MostRows); ++i) {
        const auto find = [list, i]() -> void* {
            void* found = list.Find();
            return found ? FieldEditing::ElementAt(*list.Type, found, i) : nullptr;
        };
        // An element borrows the field of its list, and with it the range, and reports changes as
        // the list does.
        const Value element{FieldEditing::ElementOf(*list.Type), list.Described, fmt::format("{}.{}", list.Key, i), find,
                            list.Changed};
        AddValue(box, fmt::format("{} {}", list.Described->Title(), i), element, /*isUnfolded=*/false);
    }
    const ui::Box buttons = box.Grid(2);
    // The size is fixed at the build, not at the click. With three elements "One more" asks for
    // four, and a second click before the rebuild asks for four again.
    const auto resizeTo = [this, list](size_t wanted) {
        return [=, this] { Change(list, [&](void* found) { return FieldEditing::Resize(*list.Type, found, wanted), true; }); };
    };
    OnClick(buttons.Button("One more"), resizeTo(count + 1));
    // Without the test, 0 - 1 would wrap around to the largest size_t.
    if (count > 0) OnClick(buttons.Button("One less"), resizeTo(count - 1));
}

// Settings unfold in place. Anything else can be gone to, or chosen with a click in the view.
void Inspector::AddReference(const ui::Box& box, const std::string& title, const Value& value) {
    const Ref<Object> target = FieldEditing::TargetOf(*value.Type, value.Find());
    if (const Ref<SettingsAsset> asset = dynamic_cast<SettingsAsset*>(target.Get())) {
        // From here on the asset is the owner: changes within it mark the asset, and the component
        // that refers to it is not told.
        const Value owner{.Key = value.Key,
                          .Find = [asset]() -> void* { return asset.Get(); },
                          .Changed = [this, asset](const Field&) { view_.MarkChanged(*asset); }};
        // Starts folded, and its fields are added only once it is open. Settings that refer back
        // to themselves are thus followed one click at a time and not without end.
        if (const auto inside = AddFold(box, title, value.Key, /*isUnfolded=*/false))
            AddFields(*inside, asset->Type(), owner, /*unfoldsFirst=*/false);
        return;
    }
    // Null clears the reference. An object that does not fit leaves the value unreported, as
    // Change then skips Changed.
    const auto refer = [this, value](SceneObject* object) {
        Change(value, [&](void* found) {
            const bool fits = FieldEditing::Refer(*value.Type, found, object);
            if (!fits) Log::Information("'{}' cannot be a {}.", object->Name(), value.Type->Name);
            return fits;
        });
    };
    const ui::Box row = box.FormRow(title);
    ui::Button& link = row.ListRow(NameOfTarget(target.Get())).Wide().Get<ui::Button>();
    link.interactable = target && !ObjectOf(*target).IsTemplate();
    OnClick(link, [this, target] { view_.Pick(target.Get()); });
    if (target) OnClick(row.IconButton("close", "Clear"), [refer] { refer(nullptr); });
    else {
        OnClick(row.IconButton("ads_click", "Choose"),
                [this, refer] { view_.AskForObject([refer](SceneObject& object) { refer(&object); }); });
    }
}

void Inspector::AddText(const ui::Box& row, std::string text, std::function<void(const std::string&)> take) {
    ui::TextField& field = row.Field();
    // The control and Shown start with the same text, so a field nobody touches is never taken.
    field.SetText(text);
    typed_.push_back({field, std::move(text), std::move(take)});
}

// Write gives whether the value was changed, and only then are the owners told. Both happen inside
// the same EditFields call, so what the owners adjust belongs to the same edit.
void Inspector::Change(const Value& value, const std::function<bool(void*)>& write) {
    view_.EditFields([&] {
        void* found = value.Find();
        if (found && write(found)) value.Changed(*value.Described);
    });
}

void Inspector::Write(const Value& value, const std::string& text) {
    Change(value, [&](void* found) {
        const Field& field = *value.Described;
        if (!FieldEditing::Parse(*value.Type, found, text, field.Title())) return false;
        // Clamped before Changed is called, so the owners see only values within the range. With a
        // range of 1 to 6, typing 9 stores 6 and logs the limits.
        if (field.HasRange() && value.Type->Clamp(found, field.Min, field.Max))
            Log::Information("{} goes from {} to {}.", field.Title(), field.Min, field.Max);
        return true;
    });
}

}  // namespace city
