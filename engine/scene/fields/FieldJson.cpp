/*
 * Turns single fields and whole described types into JSON and back, through the JsonForm that a
 * field type may have. In a whole type, fields without one are passed over both ways, and members
 * that the JSON lacks keep their value.
 */
#include "engine/scene/fields/JsonForm.h"

#include <algorithm>
#include <memory>

namespace engine {

using detail::JsonForm;

const JsonForm* JsonForm::Of(const FieldType& type) {
    const auto* form = dynamic_cast<const JsonForm*>(&type);
    return form && form->AreItsPartsJson() ? form : nullptr;
}

Json ToJson(const Field& field, const void* owner) {
    const JsonForm* form = JsonForm::Of(*field.Type);
    return form ? form->Write(field.In(owner)) : Json();
}

bool FromJson(const Field& field, void* owner, const Json& json) {
    const JsonForm* form = JsonForm::Of(*field.Type);
    if (!form || !form->Read(field.In(owner), json)) return false;
    // A number out of range is no misfit: it is moved to the end that it passed.
    if (field.HasRange()) field.Type->Clamp(field.In(owner), field.Min, field.Max);
    return true;
}

Json ToJson(const TypeInfo& type, const void* owner) {
    Json json = Json::Object();
    for (const Field& field : type.Fields()) {
        if (JsonForm::Of(*field.Type)) json.Set(field.Name, ToJson(field, owner));
    }
    return json;
}

bool detail::ReadMembers(const TypeInfo& type, void* owner, const Json& json) {
    return json.IsObject() && std::ranges::all_of(type.Fields(), [&](const Field& field) {
               const Json* member = json.Find(field.Name);
               return !member || !JsonForm::Of(*field.Type) || FromJson(field, owner, *member);
           });
}

bool FromJson(const TypeInfo& type, void* owner, const Json& json) {
    // A trial run on a fresh instance comes first, so that a misfit leaves `owner` untouched. The
    // type must not be abstract, as Create is null then.
    const std::unique_ptr<void, void (*)(void*)> trial(type.Create(), type.Delete);
    return detail::ReadMembers(type, trial.get(), json) && detail::ReadMembers(type, owner, json);
}

}  // namespace engine
