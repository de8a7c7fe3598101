/*
 * Takes the address of the services and the leave to use plain http from the options and hands
 * them to HostedServices. In a run that is not in real time it waits for HTTP calls after each
 * frame, and at the end it waits for open writes.
 */
#include "engine/base/Commands.h"
#include "engine/base/RunPart.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/Url.h"
#include "engine/services/Services.h"

#include <fmt/core.h>

namespace engine {

namespace {

class ServicesPart : public RunPart {
public:
    ~ServicesPart() override { ProfileDatabase::WaitForWrites(); }  // destruction hooks save too

    void ReadOptions(Options& options, RunPlan&) override {
        const ServicesSettings settings{options.Text("--services", ServicesSettings().Url), options.Flag("--plain-http")};
        // Checked at the start, so a mistyped address ends in a usage error and not in failing
        // jobs later.
        if (!Url::Parse(settings.Url))
            throw UsageError(fmt::format("--services takes an http or https address, not \"{}\"", settings.Url));
        HostedServices::Configure(settings);
    }
    void BeforeLoad(const RunPlan& plan) override { isRealTime_ = plan.IsRealTime; }
    // Simulated seconds pass faster than any server answers.
    void AfterFrame() override {
        if (!isRealTime_) WaitForHttpCalls();
    }

private:
    bool isRealTime_ = true;
};

}  // namespace

RUN_PART(
    ServicesPart, 60,
    "  --services URL      where accounts and profiles are kept (http://127.0.0.1:5226); on this machine the game starts the server\n"
    "  --plain-http        passwords and keys may go to another machine without https\n");

}  // namespace engine
