# Prints a step for the fuzz targets that use fuzz_testbed.h: the fields of FuzzStep, then the content.
# Usage: step WHO WHERE WAIT KIND FLAGS SEQUENCE CONTENT, all in hexadecimal digits
step() {
  local content=${*:7} length i bytes=
  content=${content//[[:space:]]/}
  printf -v length %04x $((${#content} / 2))
  content=$1$2$3$4$5$6${length:2}${length:0:2}$content
  for ((i = 0; i < ${#content}; i += 2)); do bytes+=\\x${content:i:2}; done
  # shellcheck disable=SC2059
  printf "$bytes"
}
text() {
  local i
  for ((i = 0; i < ${#1}; i++)); do printf %02x "'${1:i:1}"; done
}

rates='01 08 82 84 8B 96 0C 12 18 24'
rates_5g='01 08 8C 12 98 24 B0 48 60 6C'
ht='2D 1A EF 09 17 FF FF 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00'
vht='BF 0C 32 00 80 0F FA FF 00 00 FA FF 00 00'
wmm='DD 07 00 50 F2 02 00 01 00'
rsn='30 14 01 00 00 0F AC 02 01 00 00 0F AC 04 01 00 00 0F AC 02 80 00'
wpa='DD 16 00 50 F2 01 01 00 00 50 F2 02 01 00 00 50 F2 02 01 00 00 50 F2 02'
vendors="DD 07 02564E 0F000000 DD 0A 02514C 08000000 000000 DD 13 00904C 0408 $vht"
