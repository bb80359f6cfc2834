// WPS by USB stick: writes the settings of a BSS to an XML file, and reads such a file. The two functions with a path
// may sleep.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Writes the settings of a BSS to a file. Returns true, or false after an error.
bool WscWriteProfileToUfdFile(VSMP_ADAPTER *, u32 apidx, const char *path);
// Reads the settings of a BSS from a file. The BSS uses them after its next start. Returns true, or false after an
// error: the BSS then keeps its settings.
bool WscReadProfileFromUfdFile(VSMP_ADAPTER *, u32 apidx, const char *path);

// These functions read one element of the XML text, and return true if the element exists and is valid.
// WscPassXmlDeclare() also moves "text" behind the XML declaration.
bool WscPassXmlDeclare(const char **text);
bool WscGetXmlSSID(const char *text, WSC_CREDENTIAL *);
bool WscGetXmlAuth(const char *text, u16 *auth_type);
bool WscGetXmlEncr(const char *text, u16 *encry_type);
bool WscGetXmlKey(const char *text, u8 (&key)[64], u16 *len);
bool WscGetXmlKeyIndex(const char *text, u8 *index);
