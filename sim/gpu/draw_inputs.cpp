#include "sim/gpu/draw_inputs.h"

#include "sim/gpu/bits.h"
#include "sim/gpu/gpu.h"
#include "sim/modules/compiler_control.h"

namespace sim {

namespace {

constexpr u32 RegisterBytes = 32;

// Indexed by DrawInputs::Stage.
constexpr struct StageKind {
    const char* suffix;  // of the names of the stage's commands: "CmdConstantsVS"
    const char* shader;
    const char* onCommand;
    u32 onDword, onBit;
    u32 kernelDword;
    u32 scratchDword;
    u32 threadsDword, threadsBit;  // the number of threads less 1, in 9 bits
    u32 tableDword = 0;            // has the size of the table of constants; 0: the stage never has one
} StageKinds[] = {
    {"VS", "CmdVertexShader", "CmdVertexShader", 7, 0, 1, 4, 7, 23},
    {"HS", "CmdHullShader", "CmdHullShader", 2, 31, 3, 5, 2, 8, 1},
    {"DS", "CmdDomainShader", "CmdDomainShader", 7, 0, 1, 4, 7, 21},
    {"GS", "CmdGeometryShader", "CmdGeometryShader", 7, 0, 1, 4, 8, 0, 3},
    {"PS", "CmdPixelShader", "CmdPixelShaderExtra", 1, 31, 1, 4, 6, 23},
};

constexpr const char* PlainCommands[] = {
    "CmdVertexFetch",
    "CmdVertexFetchSystemValues",
    "CmdVertexFetchPacking",
    "CmdVertexShader",
    "CmdHullShader",
    "CmdTessellator",
    "CmdDomainShader",
    "CmdGeometryShader",
    "CmdStreamOut",
    "CmdStageDataVS",
    "CmdStageDataHS",
    "CmdStageDataDS",
    "CmdStageDataGS",
    "CmdClip",
    "CmdRaster",
    "CmdTriangleSetup",
    "CmdMultisample",
    "CmdSamplePattern",
    "CmdSampleMask",
    "CmdAttributeSetup",
    "CmdAttributeSwizzle",
    "CmdPixelShader",
    "CmdPixelShaderExtra",
    "CmdPixelWindow",
    "CmdPixelBlend",
    "CmdDepthStencil",
    "CmdDepthBuffer",
    "CmdStencilBuffer",
    "CmdHierDepthBuffer",
    "CmdDrawingRectangle",
};

class InputReader {
  public:
    InputReader(GpuMemory& memory, const Draw& draw)
        : memory_(memory), states_(memory.Through(Cache::State)), draw_(draw) {}

    DrawInputs Read() {
        for (const char* name : PlainCommands) Keep(name);
        for (u32 stage = 0; stage < std::size(StageKinds); ++stage) ReadStage(stage);
        CheckStages();
        inputs_.viewHeap = draw_.bases.bindlessSurfaceState.address;
        inputs_.topology = FieldAt(Need("CmdTopology")[1], 0, 6);
        if (draw_.isIndexed) ReadIndices();
        ReadElements();
        ReadStreamOutput();
        ReadDynamicState();
        ReadTargets();
        return std::move(inputs_);
    }

  private:
    [[noreturn]] void Refuse(const std::string& what) const {
        throw GpuFault("A draw at " + Hex(draw_.command->address) + " " + what + ".");
    }
    const Command& Need(const std::string& name) const {
        const Command* command = draw_.state->Find(name);
        if (command == nullptr) Refuse("has no " + name);
        return *command;
    }
    void Keep(const char* name) {
        const std::span<const u32> words = Need(name).dwords;
        inputs_.commands[name].assign(words.begin(), words.end());
    }
    std::vector<u8> Constants(u64 address, u64 size) const {
        std::vector<u8> bytes(size);
        if (size != 0) memory_.Through(Cache::Constants).Read(address & AddressMask, bytes.data(), size);
        return bytes;
    }
    BoundBuffer Live(u64 address, u64 size, u64 stride) const {
        if (size == 0) return {};
        for (const u64 end : {address, address + size - 1}) memory_.Reach(end & AddressMask);
        return {address & AddressMask, size, stride};
    }
    bool IsOn(u32 stage) const { return !inputs_.stages[stage].kernels.empty(); }

    // --- Stages ---

    std::vector<u32> KernelDwords(u32 stage, const Command& shader) const {
        if (stage == DrawInputs::Domain && FieldAt(shader[7], 3, 2) == 2) return {1, 9};
        if (stage != DrawInputs::Pixel) return {StageKinds[stage].kernelDword};
        const u32 widths = FieldAt(shader[6], 0, 3);  // a bit for each of 8, 16 and 32 lanes
        if (widths == 0) Refuse("has a pixel shader without a SIMD width");
        if (std::has_single_bit(widths)) return {1};
        std::vector<u32> dwords;
        for (const auto& [bit, dword] : {std::pair(1u, 1u), {4u, 8u}, {2u, 10u}}) {
            if ((widths & bit) != 0) dwords.push_back(dword);
        }
        return dwords;
    }

    void ReadStage(u32 stage) {
        const StageKind& kind = StageKinds[stage];
        StageInputs& inputs = inputs_.stages[stage];
        const u32 registers = ReadPushedConstants(Need(std::string("CmdConstants") + kind.suffix), inputs);
        if (FieldAt(Need(kind.onCommand)[kind.onDword], kind.onBit, 1) == 0) {
            if (registers != 0)
                Refuse(std::string("pushes constants to the ") + kind.suffix + ", which is disabled");
            return;
        }
        const Command& shader = Need(kind.shader);
        for (const u32 dword : KernelDwords(stage, shader)) {
            const u64 address = draw_.bases.instructions + (shader.Address(dword) & AddressMask & ~u64{63});
            GpuMemory& instructions = memory_.Through(Cache::Instructions);
            inputs.kernels.push_back(instructions.Load<StageInputs::KernelStart>(address));
            inputs_.kernelAddresses.push_back(address);
            ReadScratch(kind, shader, instructions.Load<KernelMark>(address));
        }
        if (registers * RegisterBytes > PushSpaceOf(stage).size() * 1024)
            Refuse(std::string("has more constants for the ") + kind.suffix +
                   " than its push-constant space holds");
        const bool readsTable = kind.tableDword != 0 && FieldAt(shader[kind.tableDword], 18, 8) != 0;
        if (readsTable && registers != 0)
            Refuse(std::string("pushes constants to the ") + kind.suffix +
                   ", which reads them through a table");
        if (readsTable && Need(std::string("CmdBindingTable") + kind.suffix)[1] == 0)
            Refuse(std::string("has no table of constants for the ") + kind.suffix);
        if (registers == 0 && stage != DrawInputs::Pixel) ReadConstantTable(kind, inputs);
    }

    void ReadScratch(const StageKind& kind, const Command& shader, const KernelMark& kernel) {
        if (kernel.magic != KernelMark::Magic)
            Refuse(std::string("has no kernel at the address of its ") + kind.suffix);
        if (kernel.scratchKilobytes == 0) return;
        const u32 word = shader[kind.scratchDword], bytesOfThread = 1024u << FieldAt(word, 0, 4);
        const u32 start = word & ~1023u;
        if (start == 0 || bytesOfThread < kernel.scratchKilobytes * 1024u)
            Refuse(std::string("has too little scratch memory for the ") + kind.suffix);
        const u64 threads = FieldAt(shader[kind.threadsDword], kind.threadsBit, 9) + 1;
        inputs_.scratch.emplace_back(draw_.bases.instructions + start, threads * bytesOfThread);
    }

    u32 ReadPushedConstants(const Command& command, StageInputs& inputs) const {
        u32 all = 0;
        for (u32 buffer = 0; buffer < 4; ++buffer) {
            const u32 registers = FieldAt(command[1 + buffer / 2], buffer % 2 * 16, 16);
            const u64 address = command.Address(3 + 2 * buffer);
            if (registers != 0 && address % RegisterBytes != 0)
                Refuse("pushes constants that are not aligned");
            inputs.constants[buffer] = Constants(address, registers * RegisterBytes);
            all += registers;
        }
        return all;
    }

    // The two entries of the stage's binding table are the constant buffers 1 and 2.
    void ReadConstantTable(const StageKind& kind, StageInputs& inputs) const {
        constexpr u32 Buffer = 4;
        const std::string name = std::string("CmdBindingTable") + kind.suffix;
        if (Need(name)[1] == 0) return;
        for (u32 entry = 0; entry < 2; ++entry) {
            const DrawInputs::SurfaceState state = SurfaceAt(name, entry);
            if (state[0] >> 29 != Buffer) continue;
            const u32 last =
                FieldAt(state[2], 0, 7) | FieldAt(state[2], 16, 14) << 7 | FieldAt(state[3], 21, 11) << 21;
            if (last >= 0x10000) Refuse("has a constant buffer that is too large");
            inputs.constants[1 + entry] = Constants(u64{state[9]} << 32 | state[8], last + 1);
        }
    }

    struct Share {
        u32 start, end;
        u32 size() const { return end - start; }
    };
    Share PushSpaceOf(u32 stage) const {
        const u32 word = Need(std::string("CmdPushConstantSpace") + StageKinds[stage].suffix)[1];
        return {FieldAt(word, 16, 5), FieldAt(word, 16, 5) + FieldAt(word, 0, 6)};
    }

    void CheckStages() const {
        if (!IsOn(DrawInputs::Vertex)) Refuse("has no vertex shader");
        const bool tessellates = FieldAt(Need("CmdTessellator")[1], 0, 1) != 0;
        if (IsOn(DrawInputs::Hull) != tessellates || IsOn(DrawInputs::Domain) != tessellates)
            Refuse("has only some of the stages of tessellation");

        u64 takenKilobytes = 0;
        std::optional<u32> lastStart;
        for (u32 stage = 0; stage < std::size(StageKinds); ++stage) {
            const Share share = PushSpaceOf(stage);
            const u64 kilobytes = ((u64{1} << share.size()) - 1) << share.start;
            if (share.end > 32 || (takenKilobytes & kilobytes) != 0)
                Refuse("has push-constant spaces that overlap");
            takenKilobytes |= kilobytes;

            if (stage == DrawInputs::Pixel || !IsOn(stage)) continue;
            const std::string suffix = StageKinds[stage].suffix;
            const u32 word = Need("CmdStageData" + suffix)[1];
            if (FieldAt(word, 0, 16) == 0 || lastStart >= word >> 25)
                Refuse("runs the " + suffix + " without its URB share");
            lastStart = word >> 25;
        }
    }

    // --- Buffers ---

    void ReadIndices() {
        const Command& command = Need("CmdIndexBuffer");
        inputs_.indices =
            Live(u64{command[3]} << 32 | command[2], command[4], 1u << FieldAt(command[1], 8, 2));
    }

    FetchedElement ElementOf(u32 index, u32 first, u32 second) const {
        constexpr u32 FromBuffer = 1;
        FetchedElement element{{first, second}};
        bool readsBuffer = false;
        for (u32 component = 0; component < 4; ++component)
            readsBuffer |= FieldAt(second, 16 + 4 * component, 3) == FromBuffer;
        if (!readsBuffer) return element;

        element.slot = first >> 26;
        const auto buffer = draw_.state->vertexBuffers.find(*element.slot);
        if (buffer == draw_.state->vertexBuffers.end()) Refuse("has a vertex element without a buffer");
        const std::array<u32, 4>& words = buffer->second;
        if (FieldAt(words[0], 13, 1) == 0)
            element.buffer = Live(u64{words[2]} << 32 | words[1], words[3], FieldAt(words[0], 0, 12));

        const std::optional<std::array<u32, 2>>& instancing = draw_.state->instancing[index];
        if (!instancing) Refuse("has a vertex element without an instancing command");
        if (FieldAt((*instancing)[0], 8, 1) != 0) element.instanceStep = (*instancing)[1];
        return element;
    }

    void ReadElements() {
        const Command& command = Need("CmdVertexElements");
        for (u32 i = 0; 2 * i + 2 < command.dwords.size(); ++i)
            inputs_.elements.push_back(ElementOf(i, command[2 * i + 1], command[2 * i + 2]));
    }

    void ReadStreamOutput() {
        if (Need("CmdStreamOut")[1] >> 31 != 0) Keep("CmdStreamOutDecls");
        for (const auto& [slot, kept] : draw_.state->streamOutputBuffers) {
            const Command& command = *kept;
            if (command[1] >> 31 == 0) continue;
            memory_.Reach(command.Address(5));
            inputs_.streamOutput[slot] =
                Live(command.Address(2), (u64{FieldAt(command[4], 0, 30)} + 1) * 4, command.Address(5));
        }
    }

    // --- After the rasterizer ---

    template <class State>
    void ReadPointedTo(const char* pointer, u32 alignment, State& state, u32 offset = 0) const {
        state =
            states_.Load<State>(draw_.bases.dynamicState + (Need(pointer)[1] & ~(alignment - 1)) + offset);
    }

    void ReadDynamicState() {
        ReadPointedTo("CmdClipViewportPointer", 64, inputs_.viewports);
        ReadPointedTo("CmdDepthRangePointer", 32, inputs_.depthRanges);
        ReadPointedTo("CmdScissorStatePointer", 32, inputs_.scissors);
        ReadPointedTo("CmdBlendStatePointer", 64, inputs_.blendTable);
        ReadPointedTo("CmdColorCalculatorPointer", 64, inputs_.blendFactor, 8);
        if ((Need("CmdBlendStatePointer")[1] & Need("CmdColorCalculatorPointer")[1] & 1) == 0)
            Refuse("has a blend state that is not marked as valid");
        const u32 references = Need("CmdDepthStencil")[3];
        inputs_.stencilReference = FieldAt(references, 8, 8);
        if (FieldAt(references, 0, 8) != inputs_.stencilReference)
            Refuse("has different stencil references for front and back faces");
    }

    DrawInputs::SurfaceState SurfaceAt(const std::string& table, u32 entry) const {
        const GpuBase base = draw_.bases.surfaceState;
        const u32 offset = states_.Load<u32>(base + (Need(table)[1] & 0xFFE0) + 4 * entry);
        if (offset % 64 != 0) Refuse("has no valid binding table in " + table);
        return states_.Load<DrawInputs::SurfaceState>(base + offset);
    }

    void ReadTargets() {
        constexpr u32 Null = 7, NullTarget = 8;
        for (u32 i = 0; i < inputs_.targets.size(); ++i)
            inputs_.targets[i] = SurfaceAt("CmdBindingTablePS", i);
        const DrawInputs::SurfaceState none = SurfaceAt("CmdBindingTablePS", NullTarget);
        if (none[0] >> 29 != Null || FieldAt(none[4], 3, 3) != FieldAt(Need("CmdMultisample")[1], 1, 3))
            Refuse("has no null target with its number of samples");

        const Command& depth = Need("CmdDepthBuffer");
        if (depth[1] >> 29 == Null) return;
        inputs_.depthAddress = depth.Address(2) & AddressMask;
        Keep("CmdClearParameters");
    }

    GpuMemory &memory_, &states_;
    const Draw& draw_;
    DrawInputs inputs_;
};

}  // namespace

DrawInputs ReadDrawInputs(GpuMemory& memory, const Draw& draw) {
    return InputReader(memory, draw).Read();
}

std::vector<std::string> Differences(const Draw& first, const Draw& second) {
    std::vector<std::string> names;
    const auto compare = [&](const std::string& name, const auto& one, const auto& other) {
        if (one != other) names.push_back(name);
    };
    const auto numbersOf = [](const Draw& draw) {
        return std::tie(draw.isIndexed, draw.vertexCount, draw.startVertex, draw.instanceCount,
                        draw.startInstance, draw.baseVertex);
    };
    compare("numbers", numbersOf(first), numbersOf(second));

    const DrawInputs &a = *first.inputs, &b = *second.inputs;
    for (u32 stage = 0; stage < std::size(StageKinds); ++stage) {
        const std::string suffix = StageKinds[stage].suffix;
        compare("kernels of the " + suffix, a.stages[stage].kernels, b.stages[stage].kernels);
        compare("constants of the " + suffix, a.stages[stage].constants, b.stages[stage].constants);
    }
    compare("viewHeap", a.viewHeap, b.viewHeap);
    compare("topology", a.topology, b.topology);
    compare("indices", a.indices, b.indices);
    compare("elements", a.elements, b.elements);
    compare("streamOutput", a.streamOutput, b.streamOutput);
    compare("viewports", std::tie(a.viewports, a.depthRanges), std::tie(b.viewports, b.depthRanges));
    compare("scissors", a.scissors, b.scissors);
    compare("targets", a.targets, b.targets);
    compare("blendTable", a.blendTable, b.blendTable);
    compare("blendFactor", a.blendFactor, b.blendFactor);
    auto ofFirst = a.commands, ofSecond = b.commands;
    for (const auto& [name, words] : b.commands) ofFirst[name];
    for (const auto& [name, words] : ofFirst) compare(name, words, ofSecond[name]);
    return names;
}

}  // namespace sim
