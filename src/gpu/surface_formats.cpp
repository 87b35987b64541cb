#include "gpu/surface_formats.h"

#include <bit>
#include <cmath>

#include "base/bytes.h"

namespace BRIVO {

namespace {

using F = ddi::Format;
using G = GpuFormat;
using enum SurfaceFormat::Flag;
using enum SurfaceFormat::Use;

constexpr F DriverPrivate{133};

consteval u32 Text(const char (&text)[5]) {
    u32 code = 0;
    for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<u8>(text[i]);
    return code;
}

struct Row {
    ddi::Format format;
    SurfaceFormat properties;
};

// clang-format off
constexpr Row Rows[] = {
    // layout code, family, components, planes, bits, flags, legacy code, hardware code, uses, support
    {F::Unknown,                    {204, F::Unknown,               4, 0, 128, 0,                 0,            G::None,                     0,              0}},
    {F::R32G32B32A32_TYPELESS,      {204, F::R32G32B32A32_TYPELESS, 4, 0, 128, 0,                 0,            G::R32G32B32A32_UINT,        Samples,        0}},
    {F::R32G32B32A32_FLOAT,         {199, F::R32G32B32A32_TYPELESS, 4, 0, 128, 0,                 116,          G::R32G32B32A32_FLOAT,       All,            0x3021F}},
    {F::R32G32B32A32_UINT,          {204, F::R32G32B32A32_TYPELESS, 4, 0, 128, Integer,           0,            G::R32G32B32A32_UINT,        All,            0x3021A}},
    {F::R32G32B32A32_SINT,          {201, F::R32G32B32A32_TYPELESS, 4, 0, 128, Integer,           0,            G::R32G32B32A32_SINT,        All,            0x3021A}},
    {F::R32G32B32_TYPELESS,         {196, F::R32G32B32_TYPELESS,    3, 0,  96, 0,                 0,            G::R32G32B32_UINT,           0,              0}},
    {F::R32G32B32_FLOAT,            {331, F::R32G32B32_TYPELESS,    3, 0,  96, 0,                 0,            G::R32G32B32_FLOAT,          View | Vertex,  0x1}},
    {F::R32G32B32_UINT,             {331, F::R32G32B32_TYPELESS,    3, 0,  96, Integer,           0,            G::R32G32B32_UINT,           View | Vertex,  0}},
    {F::R32G32B32_SINT,             {331, F::R32G32B32_TYPELESS,    3, 0,  96, Integer,           0,            G::R32G32B32_SINT,           View | Vertex,  0}},
    {F::R16G16B16A16_TYPELESS,      {168, F::R16G16B16A16_TYPELESS, 4, 0,  64, 0,                 36,           G::R16G16B16A16_UNORM,       Samples,        0}},
    {F::R16G16B16A16_FLOAT,         {164, F::R16G16B16A16_TYPELESS, 4, 0,  64, 0,                 113,          G::R16G16B16A16_FLOAT,       All,            0x3021F}},
    {F::R16G16B16A16_UNORM,         {169, F::R16G16B16A16_TYPELESS, 4, 0,  64, 0,                 36,           G::R16G16B16A16_UNORM,       All,            0x1001F}},
    {F::R16G16B16A16_UINT,          {168, F::R16G16B16A16_TYPELESS, 4, 0,  64, Integer,           0,            G::R16G16B16A16_UINT,        All,            0x3021A}},
    {F::R16G16B16A16_SNORM,         {166, F::R16G16B16A16_TYPELESS, 4, 0,  64, 0,                 0,            G::R16G16B16A16_SNORM,       All,            0x1001B}},
    {F::R16G16B16A16_SINT,          {165, F::R16G16B16A16_TYPELESS, 4, 0,  64, Integer,           0,            G::R16G16B16A16_SINT,        All,            0x3021A}},
    {F::R32G32_TYPELESS,            {188, F::R32G32_TYPELESS,       2, 0,  64, 0,                 0,            G::R32G32_UINT,              Samples,        0}},
    {F::R32G32_FLOAT,               {183, F::R32G32_TYPELESS,       2, 0,  64, 0,                 115,          G::R32G32_FLOAT,             All,            0x1001F}},
    {F::R32G32_UINT,                {188, F::R32G32_TYPELESS,       2, 0,  64, Integer,           0,            G::R32G32_UINT,              All,            0x1001A}},
    {F::R32G32_SINT,                {185, F::R32G32_TYPELESS,       2, 0,  64, Integer,           0,            G::R32G32_SINT,              All,            0x1001A}},
    {F::R32G8X24_TYPELESS,          {175, F::R32G8X24_TYPELESS,     3, 0,  64, 0,                 0,            G::R32_FLOAT_X8X24_TYPELESS, Samples,        0}},
    {F::D32_FLOAT_S8X24_UINT,       {175, F::R32G8X24_TYPELESS,     3, 0,  64, 0,                 0,            G::R32_FLOAT_X8X24_TYPELESS, Samples,        0x8}},
    {F::R32_FLOAT_X8X24_TYPELESS,   {330, F::R32G8X24_TYPELESS,     3, 0,  64, 0,                 0,            G::R32_FLOAT_X8X24_TYPELESS, View,           0x10001}},
    {F::X32_TYPELESS_G8X24_UINT,    {330, F::R32G8X24_TYPELESS,     3, 0,  64, Integer,           0,            G::X32_TYPELESS_G8X24_UINT,  View,           0}},
    {F::R10G10B10A2_TYPELESS,       {137, F::R10G10B10A2_TYPELESS,  4, 0,  32, 0,                 31,           G::R10G10B10A2_UNORM,        Samples,        0}},
    {F::R10G10B10A2_UNORM,          {138, F::R10G10B10A2_TYPELESS,  4, 0,  32, 0,                 31,           G::R10G10B10A2_UNORM,        All,            0x1001F}},
    {F::R10G10B10A2_UINT,           {137, F::R10G10B10A2_TYPELESS,  4, 0,  32, Integer,           0,            G::R10G10B10A2_UINT,         All,            0x1001A}},
    {F::R11G11B10_FLOAT,            {142, F::R11G11B10_FLOAT,       3, 0,  32, 0,                 0,            G::R11G11B10_FLOAT,          All,            0x1001F}},
    {F::R8G8B8A8_TYPELESS,          {125, F::R8G8B8A8_TYPELESS,     4, 0,  32, 0,                 0,            G::R8G8B8A8_UNORM,           Samples,        0}},
    {F::R8G8B8A8_UNORM,             {126, F::R8G8B8A8_TYPELESS,     4, 0,  32, 0,                 32,           G::R8G8B8A8_UNORM,           All,            0x3021F}},
    {F::R8G8B8A8_UNORM_SRGB,        {127, F::R8G8B8A8_TYPELESS,     4, 0,  32, Srgb,              32,           G::R8G8B8A8_UNORM_SRGB,      View | Samples, 0x1001F}},
    {F::R8G8B8A8_UINT,              {125, F::R8G8B8A8_TYPELESS,     4, 0,  32, Integer,           0,            G::R8G8B8A8_UINT,            All,            0x3021A}},
    {F::R8G8B8A8_SNORM,             {123, F::R8G8B8A8_TYPELESS,     4, 0,  32, 0,                 0,            G::R8G8B8A8_SNORM,           All,            0x1001B}},
    {F::R8G8B8A8_SINT,              {122, F::R8G8B8A8_TYPELESS,     4, 0,  32, Integer,           0,            G::R8G8B8A8_SINT,            All,            0x3021A}},
    {F::R16G16_TYPELESS,            {154, F::R16G16_TYPELESS,       2, 0,  32, 0,                 34,           G::R16G16_UNORM,             Samples,        0}},
    {F::R16G16_FLOAT,               {150, F::R16G16_TYPELESS,       2, 0,  32, 0,                 112,          G::R16G16_FLOAT,             All,            0x1001F}},
    {F::R16G16_UNORM,               {155, F::R16G16_TYPELESS,       2, 0,  32, 0,                 34,           G::R16G16_UNORM,             All,            0x1001F}},
    {F::R16G16_UINT,                {154, F::R16G16_TYPELESS,       2, 0,  32, Integer,           0,            G::R16G16_UINT,              All,            0x1001A}},
    {F::R16G16_SNORM,               {152, F::R16G16_TYPELESS,       2, 0,  32, 0,                 0,            G::R16G16_SNORM,             All,            0x1001B}},
    {F::R16G16_SINT,                {151, F::R16G16_TYPELESS,       2, 0,  32, Integer,           0,            G::R16G16_SINT,              All,            0x1001A}},
    {F::R32_TYPELESS,               {174, F::R32_TYPELESS,          1, 0,  32, 0,                 0,            G::R32_UINT,                 Samples,        0}},
    {F::D32_FLOAT,                  {174, F::R32_TYPELESS,          1, 0,  32, 0,                 82,           G::R32_FLOAT,                Samples,        0x10008}},
    {F::R32_FLOAT,                  {174, F::R32_TYPELESS,          1, 0,  32, 0,                 114,          G::R32_FLOAT,                All,            0x3021F}},
    {F::R32_UINT,                   {180, F::R32_TYPELESS,          1, 0,  32, Integer,           0,            G::R32_UINT,                 All,            0x3021A}},
    {F::R32_SINT,                   {177, F::R32_TYPELESS,          1, 0,  32, Integer,           0,            G::R32_SINT,                 All,            0x3021A}},
    {F::R24G8_TYPELESS,             {173, F::R24G8_TYPELESS,        2, 0,  32, 0,                 0,            G::R24_UNORM_X8_TYPELESS,    Samples,        0}},
    {F::D24_UNORM_S8_UINT,          {173, F::R24G8_TYPELESS,        2, 0,  32, 0,                 74,           G::R24_UNORM_X8_TYPELESS,    Samples,        0x8}},
    {F::R24_UNORM_X8_TYPELESS,      {328, F::R24G8_TYPELESS,        2, 0,  32, 0,                 0,            G::R24_UNORM_X8_TYPELESS,    View,           0x1}},
    {F::X24_TYPELESS_G8_UINT,       {328, F::R24G8_TYPELESS,        2, 0,  32, Integer,           0,            G::X24_TYPELESS_G8_UINT,     View,           0}},
    {F::R8G8_TYPELESS,              {112, F::R8G8_TYPELESS,         2, 0,  16, 0,                 0,            G::R8G8_UNORM,               Samples,        0}},
    {F::R8G8_UNORM,                 {113, F::R8G8_TYPELESS,         2, 0,  16, 0,                 91,           G::R8G8_UNORM,               All,            0x1001F}},
    {F::R8G8_UINT,                  {112, F::R8G8_TYPELESS,         2, 0,  16, Integer,           0,            G::R8G8_UINT,                All,            0x1001A}},
    {F::R8G8_SNORM,                 {110, F::R8G8_TYPELESS,         2, 0,  16, 0,                 0,            G::R8G8_SNORM,               All,            0x1001B}},
    {F::R8G8_SINT,                  {109, F::R8G8_TYPELESS,         2, 0,  16, Integer,           0,            G::R8G8_SINT,                All,            0x1001A}},
    {F::R16_TYPELESS,               {148, F::R16_TYPELESS,          1, 0,  16, 0,                 0,            G::R16_UINT,                 Samples,        0}},
    {F::R16_FLOAT,                  {143, F::R16_TYPELESS,          1, 0,  16, 0,                 0,            G::R16_FLOAT,                All,            0x3021F}},
    {F::D16_UNORM,                  {148, F::R16_TYPELESS,          1, 0,  16, 0,                 80,           G::R16_UNORM,                Samples,        0x10008}},
    {F::R16_UNORM,                  {148, F::R16_TYPELESS,          1, 0,  16, 0,                 0,            G::R16_UNORM,                All,            0x1001F}},
    {F::R16_UINT,                   {147, F::R16_TYPELESS,          1, 0,  16, Integer,           0,            G::R16_UINT,                 All,            0x3021A}},
    {F::R16_SNORM,                  {145, F::R16_TYPELESS,          1, 0,  16, 0,                 0,            G::R16_SNORM,                All,            0x1001B}},
    {F::R16_SINT,                   {144, F::R16_TYPELESS,          1, 0,  16, Integer,           0,            G::R16_SINT,                 All,            0x3021A}},
    {F::R8_TYPELESS,                {106, F::R8_TYPELESS,           1, 0,   8, 0,                 0,            G::R8_UINT,                  Samples,        0}},
    {F::R8_UNORM,                   {107, F::R8_TYPELESS,           1, 0,   8, 0,                 92,           G::R8_UNORM,                 All,            0x3021F}},
    {F::R8_UINT,                    {106, F::R8_TYPELESS,           1, 0,   8, Integer,           0,            G::R8_UINT,                  All,            0x3021A}},
    {F::R8_SNORM,                   {104, F::R8_TYPELESS,           1, 0,   8, 0,                 0,            G::R8_SNORM,                 All,            0x1001B}},
    {F::R8_SINT,                    {103, F::R8_TYPELESS,           1, 0,   8, Integer,           0,            G::R8_SINT,                  All,            0x3021A}},
    {F::A8_UNORM,                     {5, F::R8_TYPELESS,           1, 0,   8, 0,                 28,           G::A8_UNORM,                 View | Samples, 0x1001F}},
    {F::R1_UNORM,                   {325, F::R1_UNORM,              1, 0,   1, 0,                 0,            G::None,                     0,              0}},
    {F::R9G9B9E5_SHAREDEXP,         {328, F::R9G9B9E5_SHAREDEXP,    4, 0,  32, 0,                 0,            G::R9G9B9E5_SHAREDEXP,       View,           0x10001}},
    {F::R8G8_B8G8_UNORM,            {378, F::R8G8_B8G8_UNORM,       4, 0,  32, Packed,            Text("GRGB"), G::R8G8_B8G8_UNORM,          View,           0x1}},
    {F::G8R8_G8B8_UNORM,            {380, F::G8R8_G8B8_UNORM,       4, 0,  32, Packed,            Text("RGBG"), G::G8R8_G8B8_UNORM,          View,           0x1}},
    {F::BC1_TYPELESS,               {320, F::BC1_TYPELESS,          1, 0,  64, Compressed,        Text("DXT1"), G::BC1_UNORM,                0,              0}},
    {F::BC1_UNORM,                  {320, F::BC1_TYPELESS,          1, 0,  64, Compressed,        Text("DXT1"), G::BC1_UNORM,                View,           0x10001}},
    {F::BC1_UNORM_SRGB,             {320, F::BC1_TYPELESS,          1, 0,  64, Compressed | Srgb, Text("DXT1"), G::BC1_UNORM_SRGB,           View,           0x10001}},
    {F::BC2_TYPELESS,               {321, F::BC2_TYPELESS,          1, 0, 128, Compressed,        Text("DXT2"), G::BC2_UNORM,                0,              0}},
    {F::BC2_UNORM,                  {321, F::BC2_TYPELESS,          1, 0, 128, Compressed,        Text("DXT2"), G::BC2_UNORM,                View,           0x10001}},
    {F::BC2_UNORM_SRGB,             {321, F::BC2_TYPELESS,          1, 0, 128, Compressed | Srgb, Text("DXT2"), G::BC2_UNORM_SRGB,           View,           0x10001}},
    {F::BC3_TYPELESS,               {321, F::BC3_TYPELESS,          1, 0, 128, Compressed,        Text("DXT4"), G::BC3_UNORM,                0,              0}},
    {F::BC3_UNORM,                  {321, F::BC3_TYPELESS,          1, 0, 128, Compressed,        Text("DXT4"), G::BC3_UNORM,                View,           0x10001}},
    {F::BC3_UNORM_SRGB,             {321, F::BC3_TYPELESS,          1, 0, 128, Compressed | Srgb, Text("DXT4"), G::BC3_UNORM_SRGB,           View,           0x10001}},
    {F::BC4_TYPELESS,               {311, F::BC4_TYPELESS,          1, 0,  64, Compressed,        0,            G::BC4_UNORM,                0,              0}},
    {F::BC4_UNORM,                  {311, F::BC4_TYPELESS,          1, 0,  64, Compressed,        0,            G::BC4_UNORM,                View,           0x10001}},
    {F::BC4_SNORM,                  {311, F::BC4_TYPELESS,          1, 0,  64, Compressed,        0,            G::BC4_SNORM,                View,           0x10001}},
    {F::BC5_TYPELESS,               {312, F::BC5_TYPELESS,          1, 0, 128, Compressed,        0,            G::BC5_UNORM,                0,              0}},
    {F::BC5_UNORM,                  {312, F::BC5_TYPELESS,          1, 0, 128, Compressed,        0,            G::BC5_UNORM,                View,           0x10001}},
    {F::BC5_SNORM,                  {312, F::BC5_TYPELESS,          1, 0, 128, Compressed,        0,            G::BC5_SNORM,                View,           0x10001}},
    {F::B5G6R5_UNORM,                {21, F::B5G6R5_UNORM,          3, 0,  16, 0,                 23,           G::B5G6R5_UNORM,             All,            0x1041F}},
    {F::B5G5R5A1_UNORM,              {17, F::B5G5R5A1_UNORM,        4, 0,  16, 0,                 25,           G::B5G5R5A1_UNORM,           All,            0x1041F}},
    {F::B8G8R8A8_UNORM,              {23, F::B8G8R8A8_TYPELESS,     4, 0,  32, 0,                 21,           G::B8G8R8A8_UNORM,           All,            0x3021F}},
    {F::B8G8R8X8_UNORM,              {25, F::B8G8R8X8_UNORM,        4, 0,  32, 0,                 22,           G::B8G8R8X8_UNORM,           All,            0x1001F}},
    {F::R10G10B10_XR_BIAS_A2_UNORM, {359, F::R10G10B10A2_TYPELESS,  4, 0,  32, 0,                 119,          G::R10G10B10A2_UNORM,        View,           0x10007}},
    {F::B8G8R8A8_TYPELESS,           {23, F::B8G8R8A8_TYPELESS,     4, 0,  32, 0,                 21,           G::B8G8R8A8_UNORM,           Samples,        0x10001}},
    {F::B8G8R8A8_UNORM_SRGB,         {24, F::B8G8R8A8_TYPELESS,     4, 0,  32, Srgb,              21,           G::B8G8R8A8_UNORM_SRGB,      View | Samples, 0x1001F}},
    {F::B8G8R8X8_TYPELESS,           {25, F::B8G8R8X8_TYPELESS,     4, 0,  32, 0,                 0,            G::B8G8R8X8_UNORM,           Samples,        0x10007}},
    {F::B8G8R8X8_UNORM_SRGB,         {26, F::B8G8R8X8_TYPELESS,     4, 0,  32, Srgb,              22,           G::B8G8R8X8_UNORM_SRGB,      View | Samples, 0x1001F}},
    {F::BC6H_TYPELESS,              {314, F::BC6H_TYPELESS,         0, 0, 128, Compressed,        0,            G::BC6H_UF16,                0,              0}},
    {F::BC6H_UF16,                  {314, F::BC6H_TYPELESS,         0, 0, 128, Compressed,        0,            G::BC6H_UF16,                View,           0}},
    {F::BC6H_SF16,                  {314, F::BC6H_TYPELESS,         0, 0, 128, Compressed,        0,            G::BC6H_SF16,                View,           0}},
    {F::BC7_TYPELESS,               {315, F::BC7_TYPELESS,          0, 0, 128, Compressed,        0,            G::BC7_UNORM,                0,              0}},
    {F::BC7_UNORM,                  {315, F::BC7_TYPELESS,          0, 0, 128, Compressed,        0,            G::BC7_UNORM,                View,           0x10001}},
    {F::BC7_UNORM_SRGB,             {315, F::BC7_TYPELESS,          0, 0, 128, Compressed | Srgb, 0,            G::BC7_UNORM_SRGB,           View,           0x10001}},
    {F::AYUV,                       {125, F::AYUV,                  0, 0,  32, 0,                 Text("AYUV"), G::R8G8B8A8_UINT,            View,           0x4207}},
    {F::Y410,                       {371, F::Y410,                  0, 0,  32, 0,                 Text("Y410"), G{0x182},                    View,           0}},
    {F::Y416,                       {374, F::Y416,                  0, 0,  64, 0,                 Text("Y416"), G{0x182},                    View,           0}},
    {F::NV12,                       {349, F::NV12,                  0, 2,   8, 0,                 Text("NV12"), G::R8_UINT,                  View,           0x4207}},
    {F::P010,                       {353, F::P010,                  0, 2,  16, 0,                 Text("P010"), G{0x182},                    View,           0x4007}},
    {F::P016,                       {356, F::P016,                  0, 2,  16, 0,                 Text("P016"), G{0x182},                    View,           0}},
    {F::Opaque420,                  {347, F::Opaque420,             0, 3,   8, 0,                 Text("420O"), G::R8_UINT,                  View,           0}},
    {F::YUY2,                       {379, F::YUY2,                  0, 0,  32, Packed,            Text("YUY2"), G::R8G8B8A8_UINT,            View,           0x4201}},
    {F::Y210,                       {369, F::Y210,                  0, 0,  64, Packed,            Text("Y210"), G{0x182},                    View,           0}},
    {F::Y216,                       {373, F::Y216,                  0, 0,  64, Packed,            Text("Y216"), G{0x182},                    View,           0}},
    {F::NV11,                         {0, F::Unknown,               0, 0,   0, 0,                 0,            G{0x182},                    View,           0}},
    {F::AI44,                       {325, F::AI44,                  0, 0,   8, 0,                 Text("AI44"), G::R8_UINT,                  View,           0}},
    {F::IA44,                       {325, F::IA44,                  0, 0,   8, 0,                 Text("IA44"), G::R8_UINT,                  View,           0}},
    {F::P8,                         {325, F::P8,                    0, 0,   8, 0,                 41,           G::R8_UINT,                  View,           0}},
    {F::A8P8,                       {326, F::A8P8,                  0, 0,  16, 0,                 40,           G::R16_UINT,                 View,           0}},
    {F::B4G4R4A4_UNORM,              {15, F::B4G4R4A4_UNORM,        4, 0,  16, 0,                 26,           G::B4G4R4A4_UNORM,           All,            0x1041F}},
    {F::P208,                         {0, F::P208,                  0, 0,   0, 0,                 0,            G::None,                     0,              0}},
    {F::V208,                         {0, F::V208,                  0, 0,   0, 0,                 0,            G::None,                     0,              0}},
    {F::V408,                         {0, F::V408,                  0, 0,   0, 0,                 0,            G::None,                     0,              0}},
    {DriverPrivate,                 {132, F::R10G10B10A2_TYPELESS,  4, 0,  32, 0,                 31,           G::None,                     0,              0}},
};
// clang-format on

constexpr auto ByFormat() {
    std::array<SurfaceFormat, SurfaceFormatCount + 1> table{};
    for (const Row& row : Rows) table[static_cast<u32>(row.format)] = row.properties;
    return table;
}

// The GPU's own codes

enum class Number : u8 { Other, Unsigned, Signed };

struct HardwareFormat {
    std::array<ChannelSelect, 4> selects{SelectRed, SelectGreen, SelectBlue, SelectAlpha};
    Number number = Number::Other;
    bool allowsLosslessCompression = false;
};

// One of these codes. Those for which the runtime has no name are written as numbers.
struct Code {
    constexpr Code(u32 code) : number(code) {}
    constexpr Code(GpuFormat format) : number(static_cast<u32>(format)) {}
    constexpr operator u32() const { return number; }
    u32 number;
};

// clang-format off
constexpr Code NoAlpha[] = {
    0x006, G::R32G32B32_FLOAT, G::R32G32B32_SINT, G::R32G32B32_UINT, 0x08E, 0x08F, 0x091,
    G::R11G11B10_FLOAT, 0x0DD, 0x0E1, 0x0E4, G::B8G8R8X8_UNORM, G::B8G8R8X8_UNORM_SRGB, 0x0EB, 0x0EC,
    G::R9G9B9E5_SHAREDEXP, 0x0EE, G::B5G6R5_UNORM, 0x101, 0x112, 0x116, 0x119, 0x11A, 0x11B, 0x146, 0x14C,
    0x150, 0x152, 0x153, 0x180, 0x182, G::R8G8_B8G8_UNORM, G::G8R8_G8B8_UNORM, 0x190, 0x191, 0x193, 0x194,
    0x19B, 0x19C, 0x19D, G::BC6H_SF16, G::BC6H_UF16, 0x1A5, 0x1A8, 0x1A9, 0x1AA, 0x1AF, 0x1B0, 0x1B1,
    0x1C8, 0x1C9};
constexpr Code RedGreen[] = {
    G::R32G32_FLOAT, G::R32G32_SINT, G::R32G32_UINT, G::R16G16_UNORM, G::R16G16_SNORM, G::R16G16_SINT,
    G::R16G16_UINT, G::R16G16_FLOAT, G::R8G8_UNORM, G::R8G8_SNORM, G::R8G8_SINT, G::R8G8_UINT,
    G::BC5_UNORM, G::BC5_SNORM, 0x1AC, 0x1AE};
constexpr Code Red[] = {
    G::R32_FLOAT_X8X24_TYPELESS, G::R32_SINT, G::R32_UINT, G::R32_FLOAT, G::R24_UNORM_X8_TYPELESS,
    G::R16_UNORM, G::R16_SNORM, G::R16_SINT, G::R16_UINT, G::R16_FLOAT, G::R8_UNORM, G::R8_SNORM,
    G::R8_SINT, G::R8_UINT, 0x181, G::BC4_UNORM, G::BC4_SNORM, 0x1AB, 0x1AD};
constexpr Code Stencil[] = {G::X32_TYPELESS_G8X24_UINT, G::X24_TYPELESS_G8_UINT};
constexpr Code Alpha[] = {0x090, 0x0DE, 0x0E2, 0x0E5, 0x113, 0x117, G::A8_UNORM};
constexpr Code Unsigned[] = {
    G::R32G32B32A32_UINT, G::R32G32B32_UINT, G::R16G16B16A16_UINT, G::R32G32_UINT, G::R10G10B10A2_UINT,
    G::R8G8B8A8_UINT, G::R16G16_UINT, G::R32_UINT, G::R8G8_UINT, G::R16_UINT, G::R8_UINT};
constexpr Code Signed[] = {
    G::R32G32B32A32_SINT, G::R32G32B32_SINT, G::R16G16B16A16_SINT, G::R32G32_SINT, G::R8G8B8A8_SINT,
    G::R16G16_SINT, G::R32_SINT, G::R8G8_SINT, G::R16_SINT, G::R8_SINT};
constexpr Code Lossless[] = {
    G::R32G32B32A32_FLOAT, G::R32G32B32A32_SINT, G::R32G32B32A32_UINT, 0x006, G::R16G16B16A16_UNORM,
    G::R16G16B16A16_SNORM, G::R16G16B16A16_SINT, G::R16G16B16A16_UINT, G::R32G32_FLOAT, G::R32G32_SINT,
    G::R32G32_UINT, 0x08F, G::R8G8B8A8_SNORM, G::R8G8B8A8_SINT, G::R8G8B8A8_UINT, G::R16G16_UNORM,
    G::R16G16_SNORM, G::R16G16_SINT, G::R16G16_UINT, G::R16G16_FLOAT, 0x0EB};
// clang-format on

constexpr std::array<HardwareFormat, 512> ByHardwareCode() {
    std::array<HardwareFormat, 512> table{};
    for (const Code code : NoAlpha) table[code].selects = {SelectRed, SelectGreen, SelectBlue, SelectOne};
    for (const Code code : RedGreen) table[code].selects = {SelectRed, SelectGreen, SelectZero, SelectOne};
    for (const Code code : Red) table[code].selects = {SelectRed, SelectZero, SelectZero, SelectOne};
    for (const Code code : Stencil) table[code].selects = {SelectZero, SelectGreen, SelectZero, SelectOne};
    for (const Code code : Alpha) table[code].selects = {SelectZero, SelectZero, SelectZero, SelectAlpha};
    for (const Code code : Unsigned) table[code].number = Number::Unsigned;
    for (const Code code : Signed) table[code].number = Number::Signed;
    for (const Code code : Lossless) table[code].allowsLosslessCompression = true;
    return table;
}

constexpr std::array<HardwareFormat, 512> HardwareFormats = ByHardwareCode();
constexpr HardwareFormat NoHardwareFormat{};

const HardwareFormat& HardwareFormatOf(GpuFormat format) {
    const auto code = static_cast<u32>(format);
    return code < HardwareFormats.size() ? HardwareFormats[code] : NoHardwareFormat;
}

u32 ToUnsigned(f32 value) {
    if (!(value > 0)) return 0;  // NaN too
    return value < 0x1p32f ? static_cast<u32>(value) : 0xFFFFFFFF;
}

i32 ToSigned(f32 value) {
    if (std::isnan(value)) return 0;
    if (value >= 0x1p31f) return 0x7FFFFFFF;
    return value >= -0x1p31f ? static_cast<i32>(value) : -0x7FFFFFFF - 1;
}

}  // namespace

constexpr std::array<SurfaceFormat, SurfaceFormatCount + 1> SurfaceFormatTable = ByFormat();

GpuFormat GetHardwareSurfaceFormat(ddi::Format format) {
    return SurfaceFormatOf(format).hardwareCode;
}

void EncodeVertexElementFormat(u32& dword, ddi::Format format) {
    const SurfaceFormat& row = SurfaceFormatOf(format);
    constexpr Field ElementFormat{0, 16, 9};
    if ((row.uses & Vertex) != 0) dword = ElementFormat.Replace(dword, static_cast<u32>(row.hardwareCode));
}

u32 GetFormatSupportFlags(ddi::Format format) {
    constexpr u32 NotSupported = 0x80000000;
    const u32 support = SurfaceFormatOf(format).support;
    return support != 0 ? support : NotSupported;
}

bool IsMultisampleCountSupported(ddi::Format format, u32 sampleCount) {
    if (sampleCount == 1) return true;
    return sampleCount <= 16 && std::has_single_bit(sampleCount) &&
           (SurfaceFormatOf(format).uses & Samples) != 0;
}

u32 GetDepthBufferFormat(ddi::Format format) {
    constexpr u32 Float32 = 1;
    constexpr u32 Unorm24 = 3;
    constexpr u32 Unorm16 = 5;
    if (format >= F::R24G8_TYPELESS && format <= F::X24_TYPELESS_G8_UINT) return Unorm24;
    return format == F::R16_TYPELESS || format == F::D16_UNORM ? Unorm16 : Float32;
}

u32 GetSurfaceFormatProperties(GpuFormat format) {
    return HardwareFormatOf(format).allowsLosslessCompression ? LosslessCompressionProperty : 0;
}

std::array<ChannelSelect, 4> GetDefaultChannelSelect(GpuFormat format) {
    return HardwareFormatOf(format).selects;
}

u32 ConvertClearChannelToFormat(GpuFormat format, f32 value) {
    switch (HardwareFormatOf(format).number) {
        case Number::Unsigned:
            return ToUnsigned(value);
        case Number::Signed:
            return static_cast<u32>(ToSigned(value));
        default:
            return std::bit_cast<u32>(value);
    }
}

bool HasIntegerChannels(GpuFormat format) {
    const Number number = HardwareFormatOf(format).number;
    return number == Number::Unsigned || number == Number::Signed;
}

std::array<u32, 4> EncodeVfComponentPacking(std::span<const u8, 32> masks) {
    const auto pack = [masks](std::size_t first) {
        // Packs neighboring masks step by step: two into a byte, then four, then all eight.
        u64 bits = base::Load<u64>(masks.data(), first);
        bits = (bits | bits >> 4) & 0x00FF00FF00FF00FF;
        bits = (bits | bits >> 8) & 0x0000FFFF0000FFFF;
        return static_cast<u32>(bits | bits >> 16);
    };
    return {pack(0), pack(8), pack(16), pack(24)};
}

}  // namespace BRIVO
