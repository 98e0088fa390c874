#pragma once

struct MapSizePopup {
    bool mapSizePopupRequest = false;
};
