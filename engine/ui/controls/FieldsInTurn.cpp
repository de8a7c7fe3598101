/*
 * Links the fields of a form, so that submitting one leads to the next empty field after it, or
 * submits the form if there is none.
 */
#include "engine/ui/FieldsInTurn.h"

#include <algorithm>

namespace engine::ui {

void FillInTurn(const std::vector<Ref<TextField>>& fields, Component& page, const std::function<void()>& submit) {
    for (auto field = fields.begin(); field != fields.end(); ++field) {
        (*field)->Submitted.Add(&page, [later = std::vector(field + 1, fields.end()), submit](const std::string&) {
            // The last field has none after it and so submits at once.
            const auto next = std::ranges::find_if(later, [](const Ref<TextField>& each) { return each->Text().empty(); });
            next == later.end() ? submit() : (*next)->Focus();
        });
    }
}

}  // namespace engine::ui
