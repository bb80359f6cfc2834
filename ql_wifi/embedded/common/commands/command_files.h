// Every file that brings commands: a line each, in alphabetical order. It defines "const COMMAND_FILE ..._cmds".
// clang-format off
COMMANDS_OF(ap_cfg)
COMMANDS_OF(apcli_pmf)
COMMANDS_OF(chip)
COMMANDS_OF(cmm_info)
COMMANDS_OF(cut_through)
COMMANDS_OF(eeprom)
COMMANDS_OF(efuse)
COMMANDS_OF(hw_ctrl)
COMMANDS_OF(rate)
COMMANDS_OF(regulatory)
COMMANDS_OF(sec)
COMMANDS_OF(sec_pmf)
