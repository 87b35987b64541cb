#pragma once

#include "tokens/values.h"

// What a shader reads and writes, each made from the number of its register:
//
//     constexpr RWTexture2D<Float4> Target{0};  // u0
//
// A read outside a view returns 0, and a store there is dropped. Atomic operations return the previous value.

namespace tokens {

class Resource {
  protected:
    constexpr explicit Resource(const Binding& binding) : binding_(binding) {}

    template <class V>
    V Read(Opcode opcode, std::initializer_list<Operand> address) const {
        return V(Read(opcode, V::Components, address));
    }
    Operand Read(Opcode opcode, u32 count, std::initializer_list<Operand> address, u32 controls = 0) const;
    void Write(Opcode opcode, std::initializer_list<Operand> address, const Operand& value) const;
    Uint Atomic(Opcode opcode, const Operand& address, const Uint& value) const;
    Operand Use() const { return Writer::Current().Use(binding_); }

  private:
    Binding binding_;
};

// 32-bit values: root constants, or a buffer of constants.
class ConstantBuffer : Resource {
  public:
    constexpr ConstantBuffer(u32 number, u32 values)
        : Resource(
              {Opcode::DeclareConstantBuffer, RegisterFile::ConstantBuffer, number, 0, (values + 3) / 4}) {}

    template <class V = Uint>
    V Get(u32 value) const requires(V::Components == 1) {
        Operand operand = Use().Slice(value % 4, 1);
        operand.indices.push_back(value / 4);
        return V(operand);
    }
};

template <class V>
constexpr Binding TextureBinding(Opcode declaration, RegisterFile file, u32 number) {
    constexpr ReturnType Integer = V::ScalarType == Scalar::Int ? ReturnType::Int : ReturnType::Uint;
    return {declaration, file, number, 0, 0, V::ScalarType == Scalar::Float ? ReturnType::Float : Integer};
}

template <class V>
class Texture2D : Resource {
  public:
    constexpr explicit Texture2D(u32 number)
        : Resource(TextureBinding<V>(Opcode::DeclareTexture, RegisterFile::ShaderResource, number)) {}

    // Reads the first mip of the view.
    V Load(const Int2& texel) const { return Read<V>(Opcode::LoadTexture, {Int4(texel, Int2(0)).Source()}); }
    Int2 Size() const {
        return Int2(Read(Opcode::TextureSize, 2, {Operand::Literal(0)}, Control::ReturnsUint));
    }
};

template <class V>
class RWTexture2D : Resource {
  public:
    constexpr explicit RWTexture2D(u32 number)
        : Resource(TextureBinding<V>(Opcode::DeclareTypedUav, RegisterFile::UnorderedAccess, number)) {}

    V Load(const Int2& texel) const { return Read<V>(Opcode::LoadTyped, {texel.Source()}); }
    void Store(const Int2& texel, const V& value) const {
        Write(Opcode::StoreTyped, {texel.Source()}, value.Source().Slice(0, 4));
    }
    Uint InterlockedExchange(const Int2& texel, const V& value) const {
        return Atomic(Opcode::AtomicExchange, texel.Source(), value);
    }
};

// Offsets are in bytes, and multiples of 4.
class ByteAddressBuffer : protected Resource {
  public:
    constexpr explicit ByteAddressBuffer(u32 number)
        : Resource({Opcode::DeclareRawBuffer, RegisterFile::ShaderResource, number}) {}

    template <class V = Uint>
    V Load(const Uint& offset) const {
        return Read<V>(Opcode::LoadRaw, {offset.Source()});
    }

  protected:
    using Resource::Resource;
};

class RWByteAddressBuffer : public ByteAddressBuffer {
  public:
    constexpr explicit RWByteAddressBuffer(u32 number)
        : ByteAddressBuffer(Binding{Opcode::DeclareRawUav, RegisterFile::UnorderedAccess, number}) {}

    void Store(const Uint& offset, const Uint& value) const { Store<Scalar::Uint, 1>(offset, value); }
    template <Scalar Type, u32 Count>
    void Store(const Uint& offset, const Value<Type, Count>& value) const {
        Write(Opcode::StoreRaw, {offset.Source()}, value.Source());
    }
    Uint InterlockedAdd(const Uint& offset, const Uint& value) const {
        return Atomic(Opcode::AtomicAdd, offset.Source(), value);
    }
};

// An array of `V` in memory.
template <class V>
class Structures : protected Resource {
  public:
    V Load(const Uint& index) const {
        return Read<V>(Opcode::LoadStructured, {index.Source(), Operand::Literal(0)});
    }

  protected:
    constexpr Structures(Opcode declaration, RegisterFile file, u32 number, u32 count = 0)
        : Resource({declaration, file, number, V::Components * u32{sizeof(u32)}, count}) {}
};

template <class V>
class WritableStructures : public Structures<V> {
  public:
    void Store(const Uint& index, const V& value) const {
        this->Write(Opcode::StoreStructured, {index.Source(), Operand::Literal(0)}, value.Source());
    }
    Uint InterlockedAdd(const Uint& index, const V& value) const {
        return this->Atomic(Opcode::AtomicAdd, Uint2(index, 0).Source(), value);
    }

  protected:
    using Structures<V>::Structures;
};

template <class V>
struct StructuredBuffer : Structures<V> {
    constexpr explicit StructuredBuffer(u32 number)
        : Structures<V>(Opcode::DeclareStructuredBuffer, RegisterFile::ShaderResource, number) {}
};

template <class V>
struct RWStructuredBuffer : WritableStructures<V> {
    constexpr explicit RWStructuredBuffer(u32 number)
        : WritableStructures<V>(Opcode::DeclareStructuredUav, RegisterFile::UnorderedAccess, number) {}

    // How many elements the view has.
    Uint Count() const { return this->template Read<Uint>(Opcode::BufferSize, {}); }
};

// Memory that the threads of a group share. Its content is undefined when the group starts, and accesses
// outside it are not allowed.
template <class V>
struct GroupShared : WritableStructures<V> {
    constexpr GroupShared(u32 number, u32 count)
        : WritableStructures<V>(Opcode::DeclareGroupShared, RegisterFile::GroupShared, number, count) {}
};

}  // namespace tokens
