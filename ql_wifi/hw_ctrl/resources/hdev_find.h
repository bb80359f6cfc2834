// Functions that find a band or its interfaces, for the files hdev*.cpp.
#pragma once

#include "ql_wifi/records/adapter.h"

// These functions return null if there is no such band.
HDEV *RcGetHdevByRf(HDEV_CFG *, u8 rf_cap);       // the first band with one of these frequencies (RF_CAP_*)
HDEV *RcGetHdevByChannel(HDEV_CFG *, u8 channel); // for a 2.4 GHz channel, returns the 5 GHz band if there is no other
HDEV *RcGetHdevByPhyMode(HDEV_CFG *, u8 phy_mode);

constexpr u8 FIRST_CHANNEL_2G = 1, FIRST_CHANNEL_5G = 36; // channels of the bands until a channel is configured

inline bool mode_fits_channel(u8 phy_mode, u8 channel)
{
    return phy_mode & (is_5g_channel(channel) ? WMODE_5G : WMODE_2G);
}

inline u8 default_channel(u8 phy_mode)
{
    if (phy_mode & WMODE_2G)
        return FIRST_CHANNEL_2G;
    return phy_mode & WMODE_5G ? FIRST_CHANNEL_5G : 0;
}

inline HDEV *band_of(const WDEV *wdev) { return wdev->pHObj ? wdev->pHObj->pHdev : nullptr; }
inline WDEV *wdev_of(const HDEV_OBJ *obj) { return obj->pHdev->pHdevCfg->pAd->wdev_list[obj->ObjIdx]; }

template <class Do>
void each_wdev_of_band(HDEV *band, Do act)
{
    for (const HDEV_OBJ &obj : ListEach<&HDEV_OBJ::list>(&band->DevObjList))
        if (WDEV *wdev = wdev_of(&obj))
            act(wdev);
}
