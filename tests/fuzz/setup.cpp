// Fuzzes a WPS exchange with a device that may be an enrollee or a registrar. The device sends any frames, and WPS
// messages with a correct authenticator but any settings. Ioctls of a WPS daemon are fuzzed, too. Seeds: setup.seeds
#include "tests/fuzz/fuzz_testbed.h"

#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"

#include "platform/air/wps_peer.h"

#include <linux/wireless.h>

class WpsFuzzTestbed : public FuzzTestbed {
  public:
    WpsFuzzTestbed()
        : FuzzTestbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=safe\n"
                      "AuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\nWPAPSK1=a key of its own\nWPAPSK2=open sesame\n"
                      "WscConfMode=7;7\nWscConfStatus=2;2\nWscSetupLockTime=1\n",
                      {"vn0", "vn1"})
    {
        sta.supplicant = std::make_unique<air::Passphrase>("open sesame");
        restoreConnections();
    }
    void restoreConnections()
    {
        new_sta.managementFrames.clear();
        new_sta.takeReceivedFrames();
        sta.managementFrames.clear();
        sta.takeReceivedFrames();
        sta.sendMessage(air::BROADCAST_ADDRESS, "here");
        connectStation(sta, "safe");
    }

    // Lets the newcomer take part in WPS, up to the message that the step chooses. Before this, starts WPS at the
    // access point, unless bit 0x10 of step.kind is set.
    void startWpsExchange(const FuzzStep &step)
    {
        constexpr const char *pin = "12345670";
        const bool by_button = step.kind & 1, is_registrar = step.kind & 2;
        check(board.set("vn0", step.kind & 4 ? "WscConfStatus=1" : "WscConfStatus=2") == 0 || !wsc.bWpsEnable);
        board.set("vn0", step.kind & 8 ? "WscFragment=1" : "WscFragment=0");
        board.set("vn0", by_button ? "WscMode=2" : "WscMode=1");
        if (!by_button)
            // The driver refuses a PIN that was disclosed in a failed exchange. This is no fault.
            board.set("vn0", std::string("WscPinCode=") + pin);
        if (!(step.kind & 0x10))
            board.set("vn0", "WscGetConf=1");
        std::string own = std::to_string(wsc.WscEnrolleePinCode);
        own.insert(0, 8 - std::min<std::size_t>(own.size(), 8), '0');
        auto setup = is_registrar
                         ? std::make_unique<air::WpsSupplicant>(own, air::Credential{"home", "a key of its own"})
                         : std::make_unique<air::WpsSupplicant>(by_button ? "" : pin);
        auto &quirks = setup->partner.quirks;
        quirks.silent_from = step.where % 12;
        quirks.wrong_in = step.sequence[0] % 12;
        quirks.wrong_at = 1 + step.sequence[1];
        quirks.fragment_above = step.kind & 8 ? 100 : 0;
        new_sta.supplicant = std::move(setup);
        const MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
        new_sta.startJoin({bss.Ssid, bss.SsidLen});
        board.kernel.runUntil([&] { return new_sta.state() == air::Station::State::Associated; }, 200'000);
    }

    void sendMessage(air::Station &station, std::span<const u8> packet)
    {
        station.send(air::buildEthernetFrame(station.accessPoint(), station.address(), air::EAPOL, packet));
    }
    void sendWpsMessage(u8 op_code, u8 flags, std::span<const u8> data)
    {
        const u32 len = u32(14 + data.size());
        air::Bytes packet = {1,       0,   u8(len >> 8), u8(len), 2,    wsc.EapId, u8(len >> 8),
                             u8(len), 254, 0x00,         0x37,    0x2A, 0,         0,
                             0,       1,   op_code,      flags};
        air::add(packet, data);
        sendMessage(new_sta, packet);
    }
    // Sends a WPS message with the correct keys and authenticator of the running exchange. If bit 0 of step.flags is
    // set, `content` becomes the encrypted settings of the message. Otherwise, `content` is sent as unencrypted
    // attributes.
    void sendEncryptedSettings(const FuzzStep &step, std::span<const u8> content)
    {
        const WSC_REG_DATA &data = wsc.RegData;
        u8 message[1400], sealed[1200], code[32];
        WSC_WRITER out{message};
        append_number_attribute(&out, WSC_ID_VERSION, 0x10);
        append_number_attribute(&out, WSC_ID_MSG_TYPE, 4 + step.kind % 12);
        AppendWSCTLV(&out, WSC_ID_ENROLLEE_NONCE, data.EnrolleeNonce, sizeof data.EnrolleeNonce);
        AppendWSCTLV(&out, WSC_ID_REGISTRAR_NONCE, data.RegistrarNonce, sizeof data.RegistrarNonce);
        if (step.flags & 1) {
            u32 len = sizeof sealed - 16;
            std::memset(sealed, 0, 16);
            AES_CBC_Encrypt(content.data(), u32(std::min<std::size_t>(content.size(), 1100)), data.KeyWrapKey, 16,
                            sealed, 16, sealed + 16, &len);
            AppendWSCTLV(&out, WSC_ID_ENCR_SETTINGS, sealed, 16 + len);
        } else {
            append_bytes(&out, content.first(std::min<std::size_t>(content.size(), 1200)));
        }
        air::Bytes proved(data.LastTx.Data, data.LastTx.Data + data.LastTx.Length);
        air::add(proved, out.written());
        VS_HMAC_SHA256(data.AuthKey, sizeof data.AuthKey, proved.data(), u32(proved.size()), code, sizeof code);
        AppendWSCTLV(&out, WSC_ID_AUTHENTICATOR, code, 8);
        sendWpsMessage(4, 0, out.written());
    }
    void sendIoctl(u16 code, std::span<const u8> payload) // sends an ioctl as the WPS daemon does
    {
        u8 *user = board.kernel.mapUserMemory(4096, 4096, 4096);
        std::copy(payload.begin(), payload.end(), user);
        iwreq request = {};
        request.u.data = {.pointer = user, .length = u16(payload.size()), .flags = code};
        board.kernel.ioctl("vn0", SIOCIWFIRSTPRIV + 1, request);
        board.kernel.unmapUserMemory(user);
    }
    void sendAsWpsDaemon(const FuzzStep &step, std::span<const u8> content)
    {
        air::Bytes payload = {step.flags, 0, 0, 0};
        air::add(payload, bssidOf(0));
        payload.resize(41);
        air::add(payload, content);
        sendIoctl(0x8755, payload);
    }

    // True: timers limit the time that the driver spends on its current WPS peer, and on an exchange with the WPS
    // daemon.
    bool hasConsistentState() const
    {
        const bool ends = wsc.EapolTimerRunning || wsc.M2DTimerRunning || wsc.Wsc2MinsTimerRunning;
        return (!wsc.EapMsgRunning || ends) && (!wsc.bUPnPExchangeActive || wsc.bUPnPMsgTimerRunning);
    }

    air::Station new_sta{air, "newcomer", {2, 0, 0, 0, 0, 1}}, sta{air, "guest", {2, 0, 0, 0, 0, 2}};
    const WSC_CTRL &wsc = pAd->ApCfg.MBSSID[0].WscControl;
};

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<WpsFuzzTestbed>({data, size}, 200,
                             [](WpsFuzzTestbed &porch, const FuzzStep &step, std::span<const u8> content) {
                                 switch (step.who & 7) {
                                 case 0:
                                 case 1:
                                     porch.startWpsExchange(step);
                                     break;
                                 case 2:
                                     porch.sendWpsMessage(step.kind % 8, step.flags & 3, content);
                                     break;
                                 case 3:
                                 case 4:
                                     porch.sendEncryptedSettings(step, content);
                                     break;
                                 case 5:
                                     porch.sendMessage(porch.new_sta, content);
                                     break;
                                 case 6:
                                     porch.sendAsWpsDaemon(step, content);
                                     break;
                                 case 7: // SELECTED_REGISTRAR: an external registrar is ready
                                     porch.sendIoctl(0x8754, content);
                                     break;
                                 }
                                 porch.wait(step.wait);
                                 check(porch.hasConsistentState());
                                 check(porch.isAuthorized(porch.sta));
                                 porch.restoreConnections();
                             });
    return 0;
}
