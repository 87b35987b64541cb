#include "sim/host/frame/frame.h"

#include "sim/host/frame/presenter.h"
#include "sim/host/frame/renderer.h"

namespace frame {

namespace {

Outcome RenderAndPresent(const sim::Device& rendering, const sim::Device& presenting,
                         const Settings& settings) {
    const Renderer renderer(rendering, settings.width, settings.height);
    renderer.Render();
    const Presenter presenter(presenting, renderer.Scene(),
                              HardEdgedPicture(settings.width, settings.height));
    Outcome outcome = presenter.Present();
    outcome.passedSamples = renderer.PassedSamples();
    return outcome;
}

Outcome PlayOn(const sim::Adapter& adapter, const Settings& settings) {
    const sim::Device rendering(adapter, settings.version);
    Require(rendering.Result());
    const sim::Device presenting(adapter, settings.version);
    Require(presenting.Result());
    const Outcome outcome = RenderAndPresent(rendering, presenting, settings);
    // Destroying the objects can fail too.
    RequireNoErrors(rendering);
    RequireNoErrors(presenting);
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
