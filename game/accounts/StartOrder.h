#pragma once

// For `field.Order` in the scene "MainMenuScene". All other components have 0.
namespace game::StartOrder {

constexpr int MainMenuManager = -20;
constexpr int PlayerCurrencyController = -10;  // it also hears of a loaded record before all that read its counters
constexpr int LoginManager = 100;              // it may raise its success inside its start hook, and all must listen by then

}  // namespace game::StartOrder
