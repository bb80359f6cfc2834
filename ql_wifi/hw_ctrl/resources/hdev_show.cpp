// Prints the state of the bands for a show command.
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static void show_hdev_obj(HDEV_OBJ *obj)
{
    LOG(LOG_ANY, LOG_OFF, "\tObjIdx:%d, OMACIdx:%d", obj->ObjIdx, obj->OmacIdx);
    LOG(LOG_ANY, LOG_OFF, "\tType: %d", obj->Type);
    LOG(LOG_ANY, LOG_OFF, "\tbWmmAcquired:%d, WmmIdx:%d", obj->bWmmAcquired, obj->WmmIdx);
    for (const HD_REPT_ENRTY &client : ListEach<&HD_REPT_ENRTY::list>(&obj->ReptList))
        LOG(LOG_ANY, LOG_OFF, "\tRepeaterIdx:%d, OmacIdx:%x", client.CliIdx, client.ReptOmacIdx);
}

static void show_band(HDEV *band)
{
    const HDEV_RADIO_CTRL &radio = *band->pRadioCtrl;
    LOG(LOG_ANY, LOG_OFF, "\tHdevIdx:%d", band->HdevIdx);
    LOG(LOG_ANY, LOG_OFF, "\tBandIdx:%d,CurStat:%d", radio.BandIdx, radio.CurStat);
    LOG(LOG_ANY, LOG_OFF, "\tPhyMode:%d,BW:%d", radio.PhyMode, radio.Bw);
    LOG(LOG_ANY, LOG_OFF, "\tChannel:%d,Central Channel:%d", radio.Channel, radio.CentralCh);
    LOG(LOG_ANY, LOG_OFF, "\tChannel2:%d", radio.Channel2);
    LOG(LOG_ANY, LOG_OFF, "\tExtCha:%d", radio.ExtCha);
    LOG(LOG_ANY, LOG_OFF, "\tObjNum:%d", band->ObjNum);
    for (HDEV_OBJ &obj : ListEach<&HDEV_OBJ::list>(&band->DevObjList))
        show_hdev_obj(&obj);
}

void HdevCfgShow(HDEV_CFG *cfg)
{
    LOG(LOG_ANY, LOG_OFF, "XXXXXXXXXXXXXXXXXXXXXXXXXXXXX");
    LOG(LOG_ANY, LOG_OFF, "\tConconcurrent Bands:%d", cfg->BandNum);
    for (u32 band = 0; band < cfg->BandNum; band++)
        LOG(LOG_ANY, LOG_OFF, "\tBand: %d,RfIC: %d, IsBfCap: %d", band, cfg->PhyCtrl[band].RfCap,
            cfg->PhyCtrl[band].RadioCtrl.IsBfCap);
    for (u32 band = 0; band < cfg->BandNum; band++)
        show_band(&cfg->Hdev[band]);
    for (u32 slot = 0; slot < HDEV_OBJ_NUM; slot++) {
        if (!cfg->pObj[slot])
            continue;
        LOG(LOG_ANY, LOG_OFF, "\tArrayIdx:%d", slot);
        show_hdev_obj(cfg->pObj[slot]);
    }
}

static void show_band_ctrl(const DBDC_BAND_CTRL &list)
{
    // names of the units that are assigned to bands; index: BAND_CTRL_TYPE_*
    constexpr const char *names[] = {"WMM", "MGMT", "BSS", "MBSS", "REPEATER", "MU", "BF", "PTA"};
    for (u32 i = 0; i < list.TotalNum && i < BAND_CTRL_ENTRY_NUM; i++) {
        const BAND_CTRL_ENTRY &entry = list.Entry[i];
        if (entry.Type >= std::size(names))
            continue;
        if (entry.Type == BAND_CTRL_TYPE_MBSS)
            LOG(LOG_ANY, LOG_OFF, "\t(%s,0-%d): Band %d ", names[entry.Type], entry.Index + 1, entry.BandIdx);
        else
            LOG(LOG_ANY, LOG_OFF, "\t(%s,%d): Band %d ", names[entry.Type], entry.Index, entry.BandIdx);
    }
}

Status HcShowBandInfo(VSMP_ADAPTER *pAd)
{
    DBDC_BAND_CTRL list;
    os_zero_mem(&list, sizeof list);
    const Status status = AsicGetDbdcCtrl(pAd, &list);
    if (status == STATUS_OK)
        LOG(LOG_ANY, LOG_OFF, "\tDbdcEnable: %d", list.DbdcEnable);
    HdevCfgShow(pAd->pHdevCfg);
    if (status == STATUS_OK)
        show_band_ctrl(list);
    WcShowEdca(pAd->pHdevCfg);
    return status;
}
