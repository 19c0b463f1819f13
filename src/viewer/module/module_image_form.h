#pragma once

#include "viewer/module/data_module.h"
#include "viewer/panels/image_form.h"

// A window whose panels write the texts over the pictures as the module's settings say.
class TModuleImageForm : public IAnalisImageForm {
public:
    QString GetKlinikaName() override { return FDataModule.GetKlinikaName(); }
    bool ImageSizeZoomWindowLevelPrintered() override
    {
        return FDataModule.ImageSizeZoomWindowLevelPrintered();
    }
    bool ArhNumberPrintered() override { return FDataModule.ArhNumberPrintered(); }
    bool ImageOrientationPrintered() override { return FDataModule.ImageOrientationPrintered(); }
    bool PatientIDPrintered() override { return FDataModule.PatientIDPrintered(); }

protected:
    explicit TModuleImageForm(const TdtmAnalisIMG &dataModule) : FDataModule(dataModule) {}

    const TdtmAnalisIMG &FDataModule;
};
