#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"

#include "ql_wifi/os/linux/memory.h"

static constexpr EDCA_SET kApEdca{
    .bValid = TRUE, .Aifsn = {3, 7, 1, 1}, .Cwmin = {4, 4, 3, 2}, .Cwmax = {6, 10, 4, 3}, .Txop = {0, 0, 94, 47}};
static constexpr EDCA_SET kStaEdca{
    .bValid = TRUE, .Aifsn = {3, 7, 2, 2}, .Cwmin = {4, 4, 3, 2}, .Cwmax = {10, 10, 4, 3}, .Txop = {0, 0, 94, 47}};

// Copies only the parameters. Leaves BandIdx, WmmSet and RfCnt unchanged: they describe the set itself and its users.
static void set_edca_params(EDCA_SET *edca, const EDCA_SET &params)
{
    edca->bValid = params.bValid;
    os_move_mem(edca->Aifsn, params.Aifsn, sizeof edca->Aifsn);
    os_move_mem(edca->Cwmin, params.Cwmin, sizeof edca->Cwmin);
    os_move_mem(edca->Cwmax, params.Cwmax, sizeof edca->Cwmax);
    os_move_mem(edca->Txop, params.Txop, sizeof edca->Txop);
    os_zero_mem(edca->Acm, sizeof edca->Acm);
}

void set_default_ap_edca_param(EDCA_SET *edca) { set_edca_params(edca, kApEdca); }
void set_default_sta_edca_param(EDCA_SET *edca) { set_edca_params(edca, kStaEdca); }
