// A network's settings as a file that is carried from one device to the next. All may sleep.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// 1: done. 0: failed, and the BSS keeps its settings.
int WscWriteProfileToUfdFile(VSMP_ADAPTER *, u32 apidx, const char *path);
int WscReadProfileFromUfdFile(VSMP_ADAPTER *, u32 apidx, const char *path); // the BSS takes it up when it starts anew

// Read its elements. 1: the element is there, and valid.
int WscPassXmlDeclare(const char **text);
int WscGetXmlSSID(const char *text, WSC_CREDENTIAL *);
int WscGetXmlAuth(const char *text, u16 *auth_type);
int WscGetXmlEncr(const char *text, u16 *encry_type);
int WscGetXmlKey(const char *text, u8 (&key)[64], u16 *len);
int WscGetXmlKeyIndex(const char *text, u8 *index);
