// Applies the profile's keys for WMM and its EDCA parameters. Call the functions in this order, because later keys
// override earlier ones.
#pragma once

struct PROFILE;

void load_wmm_flags_and_edca_defaults(const PROFILE &);
void load_edca_sets_and_ack_policies(const PROFILE &); // reads APEdca0 to APEdca3, then APAckPolicy<n>
void load_shared_edca_lists(const PROFILE &);
void load_bss_edca(const PROFILE &);
void load_shared_ack_policy(const PROFILE &);
