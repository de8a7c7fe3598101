#pragma once

#include "city/City.h"
#include "engine/ui/Panel.h"

namespace city {

// Names the keys of the Sightseer in a corner of the view. H hides them and brings them back.
class SightseerKeys : public Component {
public:
    Ref<engine::ui::Panel> panel;

    void OnFrame() override;
};

}  // namespace city
