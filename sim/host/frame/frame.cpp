#include "sim/host/frame/frame.h"

#include "sim/host/frame/presenter.h"
#include "sim/host/frame/renderer.h"

namespace frame {

namespace {

Outcome PlayOn(const sim::Adapter& adapter, const Settings& settings) {
    const sim::Device rendering(adapter, settings.version);
    Require(rendering.Result());
    const Renderer renderer(rendering, settings.width, settings.height);
    renderer.Render();

    const sim::Device presenting(adapter, settings.version);
    Require(presenting.Result());
    const Presenter presenter(presenting, renderer.Scene(),
                              HardEdgedPicture(settings.width, settings.height));
    Outcome outcome = presenter.Present();
    outcome.passedSamples = renderer.PassedSamples();
    return outcome;
}

}  // namespace

Outcome Play(sim::Runtime& runtime, const Settings& settings) {
    try {
        return PlayOn(sim::Adapter(runtime, settings.frontEnd), settings);
    } catch (const Failure& failure) {
        return {.result = failure.result};
    }
}

}  // namespace frame
