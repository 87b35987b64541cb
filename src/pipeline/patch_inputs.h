#pragma once

#include <array>
#include <cstddef>

#include "gpu/commands/graphics.h"

// What the patch shaders read besides the application's buffers and root arguments. The template, patches and
// header are fixed when a command signature is created; the run-time parameters come with each call.

namespace BRIVO {

template <class T>
using ForEachStage = std::array<T, std::size(Stages)>;

// The stages that may read their constants through a binding table.
inline constexpr Stage StagesWithTables[] = {Stage::Hull, Stage::Geometry};
template <class T>
using ForEachStageWithTable = std::array<T, std::size(StagesWithTables)>;

// One dword to copy from an argument record into the commands or root arguments. Offsets are in bytes.
struct PatchEntry {
    u32 destination;
    u32 source;
};

// Here and in DrawPatchHeader, a member that is named after a part of a command holds the offset of that part
// in the template.
struct DispatchPatchHeader {
    u32 slotBytes;
    u32 templateBytes;
    u32 commandPatches;
    u32 argumentStride;
    u32 rootPatches;
    u32 mayBeCounted = 1;
    u32 walkerIndirectData;
    u32 walkerIndirectDataSize;
    u32 walkerSimd;
    u32 walkerRight;
    u32 walkerBottom;
    u32 reserved[9];
};
static_assert(sizeof(DispatchPatchHeader) == 20 * sizeof(u32));

struct DrawPatchHeader {
    u32 slotBytes;
    u32 templateBytes;
    u32 commandPatches;
    u32 rootArgumentBytes;
    u32 argumentStride;
    u32 hasRootArguments;
    ForEachStage<u32> buffer1Address, buffer2Address, buffer3Address;
    ForEachStage<u32> lengthsOf0And1, lengthsOf2And3;
    u32 pixelBindingTable;
    u32 hasIndexBuffer;
    u32 indexFormatSource;  // the offset of the index format in the argument record
    u32 indexSize;
    u32 rootPatches;
    u32 mayBeCounted = 1;
    u32 hasAllStages;  // else only the vertex and the pixel stage
    u32 reserved38;
    u32 hasPixelBindingTable;
    u32 hasRootDescriptor;
    ForEachStageWithTable<u32> constantTable;
};
static_assert(sizeof(DrawPatchHeader) == 43 * sizeof(u32) &&
              offsetof(DrawPatchHeader, pixelBindingTable) == 31 * sizeof(u32));

// The root parameters of both patch shaders.
struct PatchParameter {
    enum : u32 { CreationTable, Arguments, Count, InheritedRootTable, Commands, RootTables, RunTime };
};

// The binding tables through which one stage reads its constants, a table for each command.
struct ConstantTableRow {
    // The distance from one command's table to the next one's, and likewise for their surface states.
    static constexpr u32 TableStride = 32, StateStride = 128;

    u32 firstTable;  // in the form that `CmdBindingTable` takes; 0 if the stage has no table
    // If the second entry of the tables is a root view that the commands change:
    u32 viewPatch;       // the index of the view's patch; otherwise RunTimeParameters::NoPatch
    u32 viewOffset;      // what to add to the view's address
    u32 firstViewState;  // the offset of the view's first surface state from the commands' root arguments
};

struct RunTimeParameters {
    static constexpr u32 NoPatch = static_cast<u32>(-2);
    static constexpr u32 NoPlace = static_cast<u32>(-1);
    // The halves of a dword that holds the lengths of two constant buffers: 0 and 1, or 2 and 3.
    static constexpr Field FirstLength{0, 0, 16}, SecondLength{0, 16, 16};
    // The upper half of `g_IRTL_ReadLength`. Not 0 if a root view that the commands change replaces the
    // inline root table. It is then the view's patch index plus 1, and `g_IRTLBufferAddress` holds an offset
    // to add to the view's address.
    static constexpr Field InlineViewPatch{0, 16, 16};

    u32 g_UseCountBuffer;
    u32 g_MaxCommandCount;
    SplitQword g_RootTableBufferAddress;  // for dispatches, the walker's `IndirectData` dword
    u32 g_RootTableBufferStride;          // only for dispatches
    u32 g_OmitBBE;                        // no batch end after the last command

    // Draws. The inline root table (IRTL) is a stage's own constant block and uses buffer 2; a pushed root
    // view uses buffer 3.
    ForEachStage<u32> g_IRTL_ReadLength;
    ForEachStage<SplitQword> g_IRTLBufferAddress;
    ForEachStage<u32> g_PushRootView_PatchIndex;
    ForEachStage<u32> g_PushRootView_ReadLength;
    ForEachStage<u32> g_PushRootView_ViewOffset;
    ForEachStage<SplitQword> g_PushRootView_Inherited;
    ForEachStage<u32> g_ConstantBuffer_1_ReadLength;
    ForEachStage<u32> g_ConstantBuffer_2_3_ReadLength;
    u32 g_SendPushConstantsFtomBTP_Offset;  // the pixel stage's binding table
    u32 g_PositionOnlyEnableMask;

    // Dispatches: whole dwords of the walker.
    u32 g_WalkerIndirectDataLength;
    u32 g_WalkerSIMD;
    u32 g_WalkerRight;
    u32 g_WalkerBottom;

    // Set if the kernel has its own argument layout. The inherited constants are then followed by a table:
    // for each dword of the root arguments, its offset in that layout, or `NoPlace`.
    u32 g_HasArgumentPlaces;

    // Draws whose stages read constants through binding tables. Long calls are split into parts.
    u32 g_FirstCommand;  // the number of commands in earlier parts
    ForEachStageWithTable<ConstantTableRow> g_ConstantTables;

    u32 reserved[12];  // for mesh and ray dispatches, which are not generated
};
static_assert(sizeof(RunTimeParameters) == 336 &&
              offsetof(RunTimeParameters, g_PushRootView_Inherited) == 144 &&
              offsetof(RunTimeParameters, g_WalkerIndirectDataLength) == 232);

}  // namespace BRIVO
