#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/common/CSGStereoPairButton.h"

// Offers to make a stereo pair with the other speaker of the room.
class R417SetupStereoPairEnableViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupStereoPairEnableViewController(ui::Page page);

    void viewWillAppear() override;
};

// Asks which side the new speaker stands on.
class R417SetupStereoPairPickerViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupStereoPairPickerViewController(ui::Page page);

    void viewWillAppear() override;

private:
    void choose(int role);

    const CSGStereoPairButton leftButton_{page, "leftButton"}, rightButton_{page, "rightButton"};
};
