/*
 * Keeps the constant table of supported dive computers and answers lookups in it, by advertised
 * name or by family and number. Both lookups scan the table from the top and return a pointer into
 * it, so a result stays valid for the whole run.
 */
#include "DiveComputers/Download/ComputerModel.h"

#include <algorithm>

namespace {
constexpr ComputerModel shearwater(const char* product, uint32_t number, const char* namePrefix) {
    return {"Shearwater", product,    ComputerFamily::Shearwater,
            number,       namePrefix, "FE25C237-0ECE-443C-B0AA-E02033E7029D"};
}

// The order decides which model a shared prefix yields: the name "Perdix 1" gives number 5, never
// number 6, which stands below it. Only the number that the computer reports later tells the two
// apart.
constexpr ComputerModel models[] = {
    shearwater("Petrel 2", 3, "Petrel"),  shearwater("Perdix", 5, "Perdix"),
    shearwater("Perdix AI", 6, "Perdix"), shearwater("Nerd 2", 7, "NERD"),
    shearwater("Teric", 8, "Teric"),      shearwater("Peregrine", 9, "Peregrine"),
};

template <class Condition>
const ComputerModel* firstModel(Condition condition) {
    const auto model = std::ranges::find_if(models, condition);
    return model == std::end(models) ? nullptr : model;
}
} // namespace

std::span<const ComputerModel> ComputerModel::supportedModels() {
    return models;
}

const ComputerModel* ComputerModel::modelForName(const NN<BaseString>& name) {
    return firstModel([&](const ComputerModel& model) {
        return BaseString::hasPrefix(name, model.namePrefix, BaseString::Case::Insensitive);
    });
}

const ComputerModel* ComputerModel::modelForNumber(ComputerFamily family, uint32_t number) {
    return firstModel(
        [&](const ComputerModel& model) { return model.family == family && model.number == number; });
}

NN<BaseDictionary> ComputerModel::toDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"vendor", vendor},
        {"product", product},
        {"family", nameOf(family)},
        {"model", number},
        {"service", service},
    });
}
