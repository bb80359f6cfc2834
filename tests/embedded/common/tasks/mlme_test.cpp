#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/os/linux/lock.h"

#include <gtest/gtest.h>

// Type and handler of each handled message: "1a" is message 1, handled by recordMessage<'a'>.
static std::vector<std::string> handled_messages;

template <char STATE>
static void recordMessage(VSMP_ADAPTER *, MLME_QUEUE_ELEM *elem)
{
    handled_messages.push_back(std::to_string(elem->MsgType) + STATE);
}

// A state machine with two states and the messages 34 to 36.
TEST(StateMachine, StatesAndMessagesOutsideTheTableAreIgnored)
{
    STATE_MACHINE machine{};
    MLME_QUEUE_ELEM elem{};
    const auto run = [&](u32 msg, u32 state) {
        handled_messages.clear();
        elem.MsgType = msg;
        StateMachinePerformAction(nullptr, &machine, &elem, state);
        return handled_messages.size();
    };
    EXPECT_EQ(0u, run(0, 0)) << "not initialised yet";

    STATE_MACHINE_FUNC table[2 * 3 + 1] = {};
    StateMachineInit(&machine, table, 2, 3, Drop, 1, 34);
    EXPECT_EQ(1u, machine.CurrState);
    EXPECT_EQ(0u, run(36, 1));
    for (u32 state = 0; state < 4; state++)
        for (u32 msg = 30; msg < 40; msg++)
            StateMachineSetAction(&machine, state, msg, recordMessage<'x'>);
    EXPECT_EQ(nullptr, table[6]);
    for (u32 state = 0; state < 4; state++)
        for (u32 msg = 30; msg < 40; msg++)
            EXPECT_EQ(state < 2 && msg >= 34 && msg <= 36, run(msg, state)) << msg << " in state " << state;
}

struct Mlme : testing::Test {
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    MLME_STRUCT &mlme = pAd->Mlme;

    Mlme()
    {
        handled_messages.clear();
        pAd->Flags = fVSMP_ADAPTER_START_UP;
        pAd->chipCap.max_rept_num = 32;
        MlmeQueueInit(pAd, &mlme.Queue);
        StateMachineInit(&mlme.ActMachine, mlme.ActFunc, 1, ACT_MSG_NUM, recordMessage<'a'>, 0, 0);
    }
    int enqueueMessage(u32 machine, u32 msg, u32 priv = 0, u32 len = 0)
    {
        return MlmeEnqueue(pAd, machine, msg, len, "", priv);
    }
};

TEST_F(Mlme, ReceivedFramesFillAtMostHalfOfTheQueue)
{
    const u8 action[30] = {0xD0};
    const s8 signal[6] = {-50, -51, -52, -53, 20, 36};
    const auto receiveFrame = [&](u32 len) { return MlmeEnqueueForRecv(pAd, 1, signal, len, action, 1, nullptr, 2); };
    EXPECT_FALSE(receiveFrame(23));
    EXPECT_FALSE(MlmeEnqueueForRecv(pAd, 1, signal, 1601, action, 1, nullptr, 2));
    const u8 to_nobody[30] = {0xC0};
    EXPECT_FALSE(MlmeEnqueueForRecv(pAd, 1, signal, 30, to_nobody, 1, nullptr, 2));

    u32 received_count = 0, asked = 0;
    while (received_count < 300 && receiveFrame(30))
        received_count++;
    EXPECT_EQ(128u, received_count);
    const MLME_QUEUE_ELEM &elem = mlme.Queue.Entry[127];
    EXPECT_TRUE(elem.Wcid == 1 && elem.Channel == 36 && elem.Signal == 20 && elem.RxSignal[3] == -53 &&
                elem.RxPhyMode == 2 && elem.MsgLen == 30);
    EXPECT_FALSE(enqueueMessage(ACTION_STATE_MACHINE, 1, 0, 1601));
    while (asked < 300 && enqueueMessage(ACTION_STATE_MACHINE, 1))
        asked++;
    EXPECT_EQ(128u, asked);

    MlmeHandler(pAd);
    EXPECT_EQ(256u, handled_messages.size());
    EXPECT_TRUE(MlmeQueueEmpty(&mlme.Queue));
    EXPECT_TRUE(receiveFrame(30)) << "there is room again";
    flags_set(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    EXPECT_FALSE(receiveFrame(30) || enqueueMessage(ACTION_STATE_MACHINE, 1));
    MlmeHandler(pAd);
    EXPECT_EQ(256u, handled_messages.size());
}

// A message that a handler queues is handled in the same call of MlmeHandler(), but after the current message.
// MlmeHandler() does nothing if a handler calls it.
TEST_F(Mlme, QueuedMessageRunsAfterCurrentHandler)
{
    StateMachineSetAction(&mlme.ActMachine, 0, 1, [](VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem) {
        MlmeEnqueue(pAd, ACTION_STATE_MACHINE, 2, 0, nullptr, 0);
        MlmeHandler(pAd);
        recordMessage<'f'>(pAd, elem);
    });
    enqueueMessage(ACTION_STATE_MACHINE, 1);
    MlmeHandler(pAd);
    EXPECT_EQ((std::vector<std::string>{"1f", "2a"}), handled_messages);
}

// All client links and repeater clients share one state machine for authentication. Each message is handled in the
// state of its own link or repeater client.
TEST_F(Mlme, EachLinkAndRepeaterClientHasItsOwnState)
{
    StateMachineInit(&mlme.ApCliAuthMachine, mlme.ApCliAuthFunc, 3, 5, recordMessage<'0'>, 0, 0);
    for (u32 msg = 0; msg < 5; msg++) {
        StateMachineSetAction(&mlme.ApCliAuthMachine, 1, msg, recordMessage<'1'>);
        StateMachineSetAction(&mlme.ApCliAuthMachine, 2, msg, recordMessage<'2'>);
    }
    enqueueMessage(APCLI_AUTH_STATE_MACHINE, 0, 64); // there are no repeater clients yet, so this message is dropped
    MlmeHandler(pAd);

    REPT_CLI_ENTRY clients[32] = {};
    clients[31].CliInUse = 1; // the client is still connecting
    clients[31].wdev = &pAd->ApCfg.ApCliTab[1].wdev;
    clients[31].AuthState = 2;
    pAd->pRepeaterCliPool = clients;
    pAd->ApCfg.ApCliTab[1].AuthState = 1;
    for (const u32 priv : {0u, 1u, 2u, 0xFFFFu, 64u, 95u, 96u})
        enqueueMessage(APCLI_AUTH_STATE_MACHINE, priv % 5, priv);
    enqueueMessage(99, 0);
    MlmeHandler(pAd);
    EXPECT_EQ((std::vector<std::string>{"00", "11", "02"}), handled_messages);
    EXPECT_EQ(2u, board.kernel.countLogged("trying to access a non-inserted reptEntry"));
    EXPECT_TRUE(board.kernel.logged("Illegal SM 99"));
    pAd->pRepeaterCliPool = nullptr;
}

TEST_F(Mlme, WpsMessagesGoToTheWpsTask)
{
    const auto tell = [&] { return MlmeEnqueueForWsc(pAd, 7, 9, WSC_STATE_MACHINE, 35, 4, "WPS"); };
    EXPECT_TRUE(tell());
    MlmeHandler(pAd); // there is no WPS task: the message is dropped

    MLME_QUEUE_ELEM slot{};
    pAd->pWscElem = &slot;
    EXPECT_TRUE(tell());
    MlmeHandler(pAd);
    EXPECT_TRUE(slot.MsgType == 35 && slot.MsgLen == 4 && slot.TimeStamp == 0x900000007);
    EXPECT_STREQ("WPS", reinterpret_cast<const char *>(slot.Msg));
}
