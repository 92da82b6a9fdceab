#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Core/IO/HeadlessInterface/TokenFieldModel.h"

// "TokenField": the host shows token fields, names them in its calls and draws the state that each call
// answers.
class TokenFieldTarget final : public HeadlessInterfaceTarget {
public:
    static NN<TokenFieldTarget> sharedInstance();

    TokenFieldTarget() : HeadlessInterfaceTarget("TokenField"_S) {}

    void addModel(const NN<TokenFieldModel>& model, const NN<BaseString>& fieldIdentifier) {
        models_->setObjectForKey(model, fieldIdentifier);
    }

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    using Operation = void (*)(TokenFieldModel& model, ApiHandlerContext& context);
    void addModelAPI(const NN<BaseString>& name, Operation operation);

    const Owned<BaseDictionary> models_ = makeObject<BaseDictionary>();
};
