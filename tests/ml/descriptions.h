#pragma once

#include "ml/convolution/description.h"
#include "ml/lstm/description.h"
#include "ml/mvn/description.h"
#include "ml/pooling/description.h"
#include "tests/ml/tensors.h"

// A valid description of each operator, for tests to change.

namespace ml_test {

// A matrix product without scale or activation. An operand is transposed if its letter in `transposes` is a
// 'T', as in "NT".
struct Product {
    u64 m = 5, n = 7, k = 3;
    std::string_view transposes = "NN";
    TensorDataType type = Float;
    bool hasC = false;
    u64 batch = 1, channels = 1;
    u64 gap = 0;  // see Packed
};
GemmCreateDesc DescribeGemm(const Product& product = {});

// A convolution with square filters and a bias, padded so that the output has the size of the input.
ConvolutionCreateDesc DescribeConvolution(const Index& input = {1, 3, 8, 8}, u64 filters = 4, u64 side = 3,
                                          TensorDataType type = Float, TensorLayout layout = Nchw);
// A pooling that takes the maximum of 2 x 2 windows.
PoolingCreateDesc DescribePooling(TensorLayout layout = Nchw);
// A normalization with a scale and a bias for each channel.
MvnCreateDesc DescribeMvn();
// A forward LSTM whose only output is the sequence.
LstmCreateDesc DescribeLstm();

// The same description in the forms of the first GUID and of a query.
LegacyGemmCreateDesc Legacy(const GemmCreateDesc& gemm);
LegacyConvolutionCreateDesc Legacy(const ConvolutionCreateDesc& convolution);
LegacyPoolingCreateDesc Legacy(const PoolingCreateDesc& pooling);
GemmQueryDesc ForQuery(const GemmCreateDesc& gemm);
ConvolutionQueryDesc ForQuery(const ConvolutionCreateDesc& convolution);
PoolingQueryDesc ForQuery(const PoolingCreateDesc& pooling);
MvnQueryDesc ForQuery(const MvnCreateDesc& mvn);
LstmQueryDesc ForQuery(const LstmCreateDesc& lstm);

// Computes a GEMM by its definition. `c` is not read if the description has none.
std::function<Expected(const Index&)> GemmReference(const GemmCreateDesc& gemm, const TensorData& a,
                                                    const TensorData& b, const TensorData& c);

}  // namespace ml_test
