// Setters of the configuration.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8 channel);
int Set_RadioOn_Proc(VSMP_ADAPTER *, char *on); // of the band of the BSS that the command is for
