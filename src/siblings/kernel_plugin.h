#pragma once

#include <array>
#include <cstddef>

#include "base/types.h"

// The deep-learning plug-in, which is installed apart from the driver. It gets the description of an
// operation and returns a list of kernels for it. It gets no strides of tensors, and assumes that all of them
// are packed.

namespace siblings {

inline constexpr char QnetPluginModule[] = "QnetPlugin.dll";

struct QnetEngineDesc {
    const char* DeviceName;
    u64 Reserved8;
    u32 EngineWord;
    u32 Reserved20;
    const char* Version;
    const char* Extensions;  // of OpenCL
};
static_assert(sizeof(QnetEngineDesc) == 40);

enum class QnetDataType : u32 { Float16 = 1, Float32 = 3 };
enum class QnetFormat : u32 { Nchw = 5, GroupedNchw = 7, Nhwc = 20, GroupedNhwc = 21 };

struct QnetSizes {
    u64 Batch, Channels, Height, Width;
};
struct QnetPair {
    u64 Y, X;
};

enum class QnetActivation : u32 { None = 0, Relu = 31, Tanh = 47, Elu = 63, Linear = 127, Logistic = 175 };

struct QnetConvolutionDesc {
    u64 Batch;
    u64 Groups;
    QnetSizes Input;
    QnetSizes Output;
    QnetSizes Filter;  // of one group; `Batch` is the number of output channels
    u64 BiasLength;
    QnetPair StartPadding;
    QnetPair EndPadding;
    QnetPair Stride;
    QnetPair Dilation;  // the cells that are left out between two taps
    u8 IsBiasAbsent;
    u8 Reserved185[3];
    QnetDataType InputType, FilterType, BiasType, OutputType;
    QnetFormat InputFormat, FilterFormat;
    u32 BiasFormat = 2;
    QnetFormat OutputFormat;
    f32 ActivationAlpha, ActivationBeta;
    QnetActivation Activation;
};
static_assert(sizeof(QnetConvolutionDesc) == 232 && offsetof(QnetConvolutionDesc, BiasLength) == 112 &&
              offsetof(QnetConvolutionDesc, InputType) == 188 &&
              offsetof(QnetConvolutionDesc, BiasFormat) == 212);

// The maximum or the average of those cells of a window that lie inside the image.
enum class QnetPoolingFunction : u32 { Maximum = 511, Average = 1023 };

struct QnetPoolingDesc {
    u32 Batch;
    u32 Groups = 1;
    QnetSizes Input;
    QnetSizes Output;
    QnetPair Window;
    QnetPair Stride;
    QnetPair StartPadding;
    QnetPair EndPadding;
    u64 Word136 = 1;
    u64 Reserved144;
    QnetDataType InputType, OutputType;
    QnetFormat InputFormat, OutputFormat;
    QnetPoolingFunction Function;
};
static_assert(sizeof(QnetPoolingDesc) == 176 && offsetof(QnetPoolingDesc, Window) == 72 &&
              offsetof(QnetPoolingDesc, InputType) == 152 && offsetof(QnetPoolingDesc, Function) == 168);

enum class QnetKernelKind : u32 { WeightReorder = 1, Convolution = 2 };

// One kernel of the returned list. What it points to is valid until the list is released.
struct QnetKernelAlt {
    static constexpr u32 Precompiled = 1;  // any other form is OpenCL C source

    const u8* Code;
    const char* Options;  // or null
    const char* Name;
    u8 Reserved24[16];
    u64 CodeSize;
    u8 Reserved48[24];
    std::array<u64, 3> GlobalSize;  // only the low halves count
    std::array<u64, 3> LocalSize;
    QnetKernelKind Kind;  // means nothing for pooling
    u64 ReorderedWeightBytes;
    u32 CodeForm;

    bool IsPrecompiled() const { return CodeForm == Precompiled; }
};
static_assert(sizeof(QnetKernelAlt) == 144 && offsetof(QnetKernelAlt, GlobalSize) == 72 &&
              offsetof(QnetKernelAlt, Kind) == 120 && offsetof(QnetKernelAlt, CodeForm) == 136);

// The exports; any may be missing. The low half of `count` is a signed number.
using QnetSetEngine = void(const QnetEngineDesc* engine);
template <class Description>  // "GetConvolutionAlt" and "GetPoolingAlt"
using QnetGetKernels = void(const Description* operation, const QnetKernelAlt** list, u64* count);
using QnetReleaseMemory = void(const QnetKernelAlt** list, u64* count);

}  // namespace siblings
