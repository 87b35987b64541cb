#pragma once

#include <cstring>
#include <tuple>

#include "cmdlist/bundle.h"
#include "cmdlist/entry.h"

namespace BRIVO {

// An argument that points to an array, which the bundle copies. Arguments are counted from 0, without the
// list's handle. `Length` is the number of the argument that holds the array's length, or a function that
// computes the length from all arguments.
template <std::size_t Place, auto Length>
struct ArrayArgument {
    template <class... Arguments>
    static void Copy(Bundle& bundle, std::tuple<Arguments...>& arguments) {
        auto& array = std::get<Place>(arguments);
        if (array == nullptr) return;
        using Element = std::remove_const_t<std::remove_pointer_t<std::decay_t<decltype(array)>>>;
        constexpr std::size_t ElementSize = sizeof(std::conditional_t<std::is_void_v<Element>, u8, Element>);
        const std::size_t size = ElementSize * LengthIn(arguments);
        void* copy = bundle.Allocate(size, alignof(std::max_align_t));
        std::memcpy(copy, array, size);
        array = static_cast<Element*>(copy);
    }

  private:
    template <class... Arguments>
    static std::size_t LengthIn(const std::tuple<Arguments...>& arguments) {
        if constexpr (std::is_invocable_v<decltype(Length), Arguments...>) {
            return std::apply(Length, arguments);
        } else {
            return std::get<Length>(arguments);
        }
    }
};

// The `Length` of an argument that points to a single thing.
inline constexpr auto OneElement = [](const auto&...) { return std::size_t{1}; };

inline Bundle& BundleFromHandle(const HandleRecord* handle) {
    ListObject& object = ObjectFromHandle<ListObject>(handle);
    if (object.type != ddi::CommandListType::Bundle) throw Exception(E_INVALIDARG);
    return static_cast<Bundle&>(object);
}

template <class Function>
struct BundleCallBinder;

// A recorded call of a command list's entry, with its arguments.
template <class... Arguments>
struct BundleCallBinder<void (*const)(HandleRecord*, Arguments...) noexcept> : BundleCall {
    std::tuple<Arguments...> arguments;

    template <auto Entry, class... Arrays>
    static void Record(ListObject& object, Arguments... passed) {
        if (object.type != ddi::CommandListType::Bundle) return;
        auto& bundle = static_cast<Bundle&>(object);
        void* memory = bundle.Allocate(sizeof(BundleCallBinder), alignof(BundleCallBinder));
        auto* call = ::new (memory) BundleCallBinder{{Replay<Entry>}, {passed...}};
        (Arrays::Copy(bundle, call->arguments), ...);
        bundle.Append(*call);
    }

  private:
    template <auto Entry>
    static void Replay(const BundleCall& call, HandleRecord* list) {
        std::apply([list](const Arguments&... kept) { Entry(list, kept...); },
                   static_cast<const BundleCallBinder&>(call).arguments);
    }
};

// An entry that works on the bundle itself.
template <auto Work>
inline constexpr auto BundleEntry = ObjectEntry<Work, BundleFromHandle, ReportCommandListError>;

// The bundle's form of an entry that records into a list: keeps the call for later. Does nothing for a
// command list.
template <auto Work, class... Arrays>
inline constexpr auto ReplayedEntry = ListObjectEntry<
    BundleCallBinder<decltype(RecordingEntry<Work>)>::template Record<RecordingEntry<Work>, Arrays...>>;

}  // namespace BRIVO
