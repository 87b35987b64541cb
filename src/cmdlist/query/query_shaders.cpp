#include "cmdlist/query/query_shaders.h"

#include "tokens/shader.h"

namespace BRIVO::query_shaders {

namespace {

using namespace tokens;

// Values of 64 bits come as two dwords, the low one first.
constexpr StructuredBuffer<Uint4> OcclusionData{0};  // the depth count at the begin and at the end
constexpr StructuredBuffer<Uint2> TimestampData{0};
constexpr RWStructuredBuffer<Uint2> Results{0};
constexpr ConstantBuffer ResolveQueryParameters{0, 1};

void ResolveEachQuery(Uint2 (*resultOf)(const Uint& query)) {
    NumThreads(QueriesOfGroup, 1, 1);
    const Uint query = DispatchThreadId().X();
    const Uint g_NumQueries = ResolveQueryParameters.Get(0);
    If(query < g_NumQueries, [&] { Results.Store(query, resultOf(query)); });
}

void OcclusionQuery() {
    ResolveEachQuery([](const Uint& query) {
        const Uint4 counts = OcclusionData.Load(query);
        const Uint borrow = Uint(counts.Z() < counts.X());
        return Uint2(counts.Z() - counts.X(), counts.W() - counts.Y() - borrow);
    });
}

void TimestampQuery() {
    ResolveEachQuery([](const Uint& query) -> Uint2 { return TimestampData.Load(query); });
}

}  // namespace

}  // namespace BRIVO::query_shaders

namespace BRIVO {

const ddi::RootSignatureDescription& QueryResolveBindings() {
    using Root = ddi::RootParameter;
    static constexpr Root Parameters[] = {
        {.type = Root::ShaderResourceView, .use = {0, 0, 0}, .visibility = 0},
        {.type = Root::UnorderedAccessView, .use = {0, 0, 0}, .visibility = 0},
        {.type = Root::Constants, .use = {0, 0, 1}, .visibility = 0},
    };
    static constexpr ddi::RootSignatureDescription Description{std::size(Parameters), Parameters, 0, nullptr,
                                                               0};
    return Description;
}

std::span<const u32> OcclusionResolveShader() {
    return tokens::CodeOf<query_shaders::OcclusionQuery>();
}

std::span<const u32> TimestampResolveShader() {
    return tokens::CodeOf<query_shaders::TimestampQuery>();
}

}  // namespace BRIVO
