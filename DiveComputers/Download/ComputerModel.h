#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"

#include <span>

// The computers of a family speak the same protocol.
enum class ComputerFamily : uint8_t { Shearwater };
constexpr SmartEnumBase namesOf(ComputerFamily) {
    return "Shearwater,U8";
}

// A dive computer from which dives can be downloaded.
struct ComputerModel {
    const char* vendor;
    const char* product;
    ComputerFamily family;
    uint32_t number;        // by which it identifies itself
    const char* namePrefix; // what its Bluetooth name begins with; several models may share it
    const char* service;    // of Bluetooth Low Energy

    static std::span<const ComputerModel> supportedModels();
    // The first model whose prefix the advertised name has, in any case; null for none.
    static const ComputerModel* modelForName(const NN<BaseString>& name);
    // The model that a computer of the family says that it is; null for none.
    static const ComputerModel* modelForNumber(ComputerFamily family, uint32_t number);

    NN<BaseDictionary> toDictionary() const;
};
