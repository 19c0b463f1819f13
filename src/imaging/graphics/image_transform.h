#pragma once

#include "imaging/graphics/dib_graphic.h"

// Changes a whole picture. A descendant overrides one of the two.
class TImageTransform {
public:
    virtual ~TImageTransform() = default;
    virtual void Apply(TDibGraphic &graphic) const;
    virtual void ApplyOnDest(const TDibGraphic &source, TDibGraphic &dest) const;

    TPeloraProgressEvent OnProgress;
};

class TNegativeTransform : public TImageTransform {
public:
    void Apply(TDibGraphic &graphic) const override;
    void ApplyOnDest(const TDibGraphic &source, TDibGraphic &dest) const override;
};
