#include "tests/ml/descriptions.h"

namespace ml_test {

GemmCreateDesc DescribeGemm(const Product& product) {
    const auto matrices = [&](u64 rows, u64 columns, char form = 'N') {
        if (form == 'T') std::swap(rows, columns);
        return Packed({product.batch, product.channels, rows, columns}, product.type, Nchw, product.gap);
    };
    const auto transform = [](char form) {
        return form == 'T' ? MatrixTransform::Transpose : MatrixTransform::None;
    };
    return {.ADesc = matrices(product.m, product.k, product.transposes[0]),
            .BDesc = matrices(product.k, product.n, product.transposes[1]),
            .CDesc = product.hasC ? Present(matrices(product.m, product.n)) : Absent(),
            .OutputDesc = matrices(product.m, product.n),
            .Attributes = {product.type, transform(product.transposes[0]), transform(product.transposes[1]),
                           1, 1, NoActivation}};
}

ConvolutionCreateDesc DescribeConvolution(const Index& input, u64 filters, u64 side, TensorDataType type,
                                          TensorLayout layout) {
    return {.InputDesc = Packed(input, type, layout),
            .FilterDesc = Packed({filters, input[1], side, side}, type),
            .BiasDesc = Present(Packed({1, filters, 1, 1}, type)),
            .OutputDesc = Packed({input[0], filters, input[2], input[3]}, type, layout),
            .Attributes = {.Mode = ConvolutionMode::CrossCorrelation,
                           .Precision = type,
                           .Stride = {1, 1},
                           .Dilation = {1, 1},
                           .StartPadding = {side / 2, side / 2},
                           .EndPadding = {(side - 1) / 2, (side - 1) / 2},
                           .DimensionCount = 2,
                           .GroupCount = 1,
                           .Activation = NoActivation}};
}

PoolingCreateDesc DescribePooling(TensorLayout layout) {
    return {
        Packed({2, 3, 6, 8}, Float, layout),
        Packed({2, 3, 3, 4}, Float, layout),
        {.Function = PoolingFunction::Maximum, .Stride = {2, 2}, .WindowSize = {2, 2}, .DimensionCount = 2}};
}

MvnCreateDesc DescribeMvn() {
    const Tensor image = Packed({2, 3, 4, 5}), perChannel = Packed({1, 3, 1, 1});
    return {image,
            Present(perChannel),
            Present(perChannel),
            image,
            {.NormalizeVariance = 1, .Epsilon = 1e-5f, .Activation = NoActivation}};
}

LstmCreateDesc DescribeLstm() {
    constexpr u64 Steps = 3, Batch = 2, Inputs = 5, Cells = 4, Gates = 4;
    constexpr MetaCommandActivation Gate = Activated(ActivationFunction::Sigmoid),
                                    Cell = Activated(ActivationFunction::Tanh);
    return {.InputDesc = Packed({1, Steps, Batch, Inputs}),
            .WeightDesc = Packed({1, 1, Gates * Cells, Inputs}),
            .RecurrenceDesc = Packed({1, 1, Gates * Cells, Cells}),
            .BiasDesc = Absent(),
            .HiddenInitDesc = Absent(),
            .CellMemInitDesc = Absent(),
            .SequenceLengthsDesc = Absent(),
            .PeepholeDesc = Absent(),
            .SingleOutputDesc = Absent(),
            .SequenceOutputDesc = Present(Packed({Steps, 1, Batch, Cells})),
            .CellSingleOutputDesc = Absent(),
            .Attributes = {.Activation = {Gate, Cell, Cell, Gate, Cell, Cell}}};
}

LegacyGemmCreateDesc Legacy(const GemmCreateDesc& gemm) {
    const auto& [a, b, c, output, attributes] = gemm;
    return {Legacy(a), Legacy(b), Legacy(c), Legacy(output), attributes};
}

LegacyConvolutionCreateDesc Legacy(const ConvolutionCreateDesc& convolution) {
    const auto& [input, filter, bias, output, attributes] = convolution;
    return {Legacy(input), Legacy(filter), Legacy(bias), Legacy(output), attributes};
}

LegacyPoolingCreateDesc Legacy(const PoolingCreateDesc& pooling) {
    const PoolingAttributes& attributes = pooling.Attributes;
    return {attributes.Function,     Legacy(pooling.InputDesc), Legacy(pooling.OutputDesc),
            attributes.Precision,    attributes.Stride,         attributes.WindowSize,
            attributes.StartPadding, attributes.EndPadding,     attributes.DimensionCount,
            attributes.BindFlags};
}

GemmQueryDesc ForQuery(const GemmCreateDesc& gemm) {
    const auto& [a, b, c, output, attributes] = gemm;
    return {ForQuery(a), ForQuery(b), ForQuery(c), ForQuery(output), attributes};
}

ConvolutionQueryDesc ForQuery(const ConvolutionCreateDesc& convolution) {
    const auto& [input, filter, bias, output, attributes] = convolution;
    return {ForQuery(input), ForQuery(filter), ForQuery(bias), ForQuery(output), attributes};
}

PoolingQueryDesc ForQuery(const PoolingCreateDesc& pooling) {
    return {ForQuery(pooling.InputDesc), ForQuery(pooling.OutputDesc), pooling.Attributes};
}

MvnQueryDesc ForQuery(const MvnCreateDesc& mvn) {
    const auto& [input, scale, bias, output, attributes] = mvn;
    return {ForQuery(input), ForQuery(scale), ForQuery(bias), ForQuery(output), attributes};
}

LstmQueryDesc ForQuery(const LstmCreateDesc& lstm) {
    return {ForQuery(lstm.InputDesc),
            ForQuery(lstm.WeightDesc),
            ForQuery(lstm.RecurrenceDesc),
            ForQuery(lstm.BiasDesc),
            ForQuery(lstm.HiddenInitDesc),
            ForQuery(lstm.CellMemInitDesc),
            ForQuery(lstm.SequenceLengthsDesc),
            ForQuery(lstm.PeepholeDesc),
            ForQuery(lstm.SingleOutputDesc),
            ForQuery(lstm.SequenceOutputDesc),
            ForQuery(lstm.CellSingleOutputDesc),
            lstm.Attributes};
}

std::function<Expected(const Index&)> GemmReference(const GemmCreateDesc& gemm, const TensorData& a,
                                                    const TensorData& b, const TensorData& c) {
    return [=](const Index& index) {
        const auto [batch, channel, row, column] = index;
        const GemmAttributes& attributes = gemm.Attributes;
        const bool transposesA = attributes.ATransform != MatrixTransform::None;
        const bool transposesB = attributes.BTransform != MatrixTransform::None;
        Sum sum;
        for (u64 i = 0; i < gemm.ADesc.Size[transposesA ? Axis::Height : Axis::Width]; ++i) {
            const double left = transposesA ? a(batch, channel, i, row) : a(batch, channel, row, i);
            const double right = transposesB ? b(batch, channel, column, i) : b(batch, channel, i, column);
            sum.Add(attributes.Alpha * left * right);
        }
        if (gemm.CDesc.IsNull == 0 && attributes.Beta != 0) sum.Add(attributes.Beta * c(index));
        return sum.Through(attributes.Activation);
    };
}

}  // namespace ml_test
