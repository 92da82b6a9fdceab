#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetUtility.h"

namespace {
class UtilityInformationHandler final : public HeadlessInterfaceAPIHandlerAbstract {
public:
    UtilityInformationHandler() : HeadlessInterfaceAPIHandlerAbstract("information"_S) {}

protected:
    PN<BaseObject> handle(const PN<BaseDictionary>&, const NN<BaseDictionary>& result,
                          HeadlessInterfaceStatus&) override {
        result->setObjectForKey("1.0.1"_S, "Engine version");
        return result;
    }
};
} // namespace

void HeadlessInterfaceTargetUtility::registerAPIs() { addHandler(makeObject<UtilityInformationHandler>()); }
