#include "platform/kernel/pci.h"

#include "platform/kernel/memory.h"
#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

#include <gtest/gtest.h>

#include <cstring>

namespace kern {

namespace {

// A card with four registers. Tests access memory through its bus, as the chip does by DMA.
struct TestCard final : Card {
    explicit TestCard(u16 device = 0x5290) : device(device) {}
    void plugged(Bus &slot) override { bus = &slot; }
    u32 config(u32 offset) const override { return offset == 0 ? u32(device) << 16 | 0x514C : 0; }
    u32 barSize() const override { return 0x100000; }
    u32 read(u32 offset) override { return registers[offset / 4]; }
    void write(u32 offset, u32 value) override { registers[offset / 4] = value; }

    std::string readMemory(u32 address, std::size_t size)
    {
        std::vector<u8> bytes(size);
        return bus->read(address, bytes) ? std::string(bytes.begin(), bytes.end()) : "refused";
    }
    bool writeMemory(u32 address, const std::string &text)
    {
        return bus->write(address, {reinterpret_cast<const u8 *>(text.data()), text.size()});
    }

    u16 device;
    Bus *bus = nullptr;
    u32 registers[4] = {};
};

// The test driver. It claims and releases the resources of a card as every driver does, and records its calls in
// "event_log".
std::string event_log;
u8 *window;
int answer;       // result of probe()
bool forget;      // true: a failed probe() does not release the card's resources
PciDev *last_dev; // the card of the last probe()

void release_pci_resources(PciDev *dev)
{
    iounmap(static_cast<u8 *>(dev->driver_data));
    pci_release_regions(dev);
    pci_disable_device(dev);
}

int probe(PciDev *dev, const PciDeviceId *)
{
    event_log += std::string("+") + dev->dev.name + " ";
    last_dev = dev;
    EXPECT_EQ(0, pci_enable_device(dev));
    EXPECT_EQ(0, pci_request_regions(dev, dev->dev.name));
    EXPECT_EQ(-T_EBUSY, pci_request_regions(dev, "another"));
    dev->driver_data = window = ioremap(dev->bar_start, dev->bar_end - dev->bar_start + 1);
    pci_set_master(dev);
    if (answer && !forget)
        release_pci_resources(dev);
    return answer;
}

void remove(PciDev *dev)
{
    event_log += std::string("-") + dev->dev.name + " ";
    release_pci_resources(dev);
}

const PciDeviceId ids[] = {{0x514C, 0x5290, PCI_ANY_ID, PCI_ANY_ID, 0, 0, 0}, {}};
const PciDriver driver = {"test", ids, probe, remove};

struct Pci : testing::Test {
    Kernel kernel;
    TestCard card;
    int slot = kernel.plug(card);
    PciDev *dev = (pci_register_driver(&driver, "test"), last_dev);
};
using PciDeathTest = Pci;

} // namespace

// The driver is bound to cards that are plugged in before it is registered, and to later cards. When the driver is
// unregistered, the last bound card is removed first.
TEST(PciDriver, BindsOnlyCardsWithAMatchingId)
{
    Kernel kernel;
    TestCard first, other{0x1234}, late, refused;
    const Ledger before = kernel.ledger();
    event_log.clear();
    kernel.plug(first);
    kernel.plug(other);
    EXPECT_EQ(0, pci_register_driver(&driver, "test"));
    const int slot = kernel.plug(late);
    EXPECT_EQ("+0000:01:00.0 +0000:03:00.0 ", event_log);
    EXPECT_EQ(0x5290, pci_read_config16(last_dev, 2));

    EXPECT_EQ(0, pci_set_dma_mask(last_dev, 0xFFFFFFFF));
    kernel.faults.dma_mask = true;
    EXPECT_EQ(-T_EIO, pci_set_dma_mask(last_dev, 0xFFFFFFFF));

    answer = -T_ENODEV;
    kernel.unplug(kernel.plug(refused));
    answer = 0;
    event_log.clear();
    pci_unregister_driver(&driver);
    EXPECT_EQ("-0000:03:00.0 -0000:01:00.0 ", event_log);
    EXPECT_EQ(before, kernel.ledger());

    pci_register_driver(&driver, "test");
    event_log.clear();
    kernel.unplug(slot);
    EXPECT_EQ("-0000:03:00.0 ", event_log);
    pci_unregister_driver(&driver);
}

TEST_F(Pci, EachCardHasItsOwnRegisterWindow)
{
    TestCard second;
    u8 *one = window;
    kernel.plug(second);
    io_write32(one + 4, 11);
    io_write32(window + 4, 22);
    EXPECT_EQ(11u, card.registers[1]);
    EXPECT_EQ(22u, io_read32(window + 4));
    EXPECT_NE(one, window);
    pci_unregister_driver(&driver);
}

TEST_F(Pci, EachSlotHasItsOwnInterruptLine)
{
    TestCard second;
    const int line = dev->irq;
    kernel.plug(second);
    ASSERT_NE(line, last_dev->irq);

    static int served;
    served = 0;
    auto handler = [](int, void *cookie) {
        static_cast<TestCard *>(cookie)->bus->interrupt(false);
        return ++served;
    };
    ASSERT_EQ(0, request_irq(line, handler, true, "card", &card));
    second.bus->interrupt(true);
    kernel.run(10);
    EXPECT_EQ(0, served);
    card.bus->interrupt(true);
    kernel.run(10);
    EXPECT_EQ(1, served);
    free_irq(line, &card);
    pci_unregister_driver(&driver);
}

// The card can access memory only while the driver has mapped it, and only in the direction of the mapping. While
// memory is mapped, card and driver don't see what the other one writes.
TEST_F(Pci, CardAccessesOnlyDmaMappedMemory)
{
    Packet *p = packet_alloc(100);
    std::memcpy(packet_put(p, 8), "12345678", 8);
    const u32 to = dma_map(dev, p->data, 8, Dma::ToDevice);
    const u32 again = dma_map(dev, p->data + 2, 4, Dma::ToDevice);
    EXPECT_EQ(to + 2, again);
    EXPECT_EQ("34567", card.readMemory(to + 2, 5));
    EXPECT_EQ("refused", card.readMemory(to + 2, 7));
    EXPECT_FALSE(card.writeMemory(to, "x"));
    dma_unmap(dev, to, 8, Dma::ToDevice);
    EXPECT_EQ("3456", card.readMemory(again, 4));
    EXPECT_EQ("refused", card.readMemory(to, 4));

    const u32 from = dma_map(dev, p->data, 100, Dma::FromDevice);
    EXPECT_TRUE(card.writeMemory(from, "abc"));
    EXPECT_EQ(0, std::memcmp(p->data, "12345678", 8));
    p->data[4] = 'x';
    EXPECT_EQ(1u, kernel.ledger().mapped_to);
    EXPECT_EQ(1u, kernel.ledger().mapped_from);

    TestCard other;
    kernel.plug(other);
    EXPECT_EQ("refused", other.readMemory(again, 4));

    dma_unmap(dev, again, 4, Dma::ToDevice);
    dma_unmap(dev, from, 100, Dma::FromDevice);
    EXPECT_EQ(0, std::memcmp(p->data, "abc45678", 8));
    EXPECT_FALSE(card.writeMemory(from, "abc"));
    packet_free(p);

    kernel.faults.mapping = 1;
    u8 *fragment = frag_alloc(10);
    EXPECT_TRUE(dma_mapping_error(dma_map(dev, fragment, 10, Dma::Both)));
    EXPECT_FALSE(dma_mapping_error(to));
    frag_put(fragment);
    pci_unregister_driver(&driver);
}

TEST_F(Pci, CoherentDmaNeedsBusMastering)
{
    u32 bus = 0;
    auto *ring = static_cast<u8 *>(dma_alloc_coherent(dev, 16384, &bus));
    EXPECT_EQ(0u, bus % 4096);
    EXPECT_EQ(0, ring[0] | ring[16383]);
    EXPECT_TRUE(card.writeMemory(bus + 16381, "end"));
    EXPECT_FALSE(card.writeMemory(bus + 16382, "end"));
    EXPECT_EQ('d', ring[16383]);

    pci_disable_device(dev);
    EXPECT_EQ("refused", card.readMemory(bus, 4));
    pci_enable_device(dev);
    EXPECT_EQ("refused", card.readMemory(bus, 4));
    pci_set_master(dev);
    EXPECT_EQ(4u, card.readMemory(bus, 4).size());
    dma_free_coherent(dev, 16384, ring, bus);
    EXPECT_EQ("refused", card.readMemory(bus, 4));
    EXPECT_EQ(0u, kernel.ledger().coherent);
    pci_unregister_driver(&driver);
}

TEST_F(PciDeathTest, InvalidDmaOrWindowAccessEndsTheProcess)
{
    u8 *fragment = frag_alloc(1984);
    const u32 bus = dma_map(dev, fragment + 96, 1600, Dma::FromDevice);
    EXPECT_DEATH(frag_put(fragment), "may still reach it: 1600 bytes at bus address 0x.*, mapped by kern::Pci");
    EXPECT_DEATH(packet_wrap(fragment, 1984), "a card may still reach");
    EXPECT_DEATH(dma_unmap(dev, bus, 1500, Dma::FromDevice), "unmaps 1500 bytes.*\n1600 bytes at .*from the card");
    EXPECT_DEATH(dma_unmap(dev, bus, 1600, Dma::ToDevice), "not mapped so");
    EXPECT_DEATH(dma_map(dev, fragment + 96, 1889, Dma::FromDevice), "from byte 96 of a fragment of 1984");
    EXPECT_DEATH(dma_map(dev, &event_log, 8, Dma::ToDevice), "other memory");
    dma_unmap(dev, bus, 1600, Dma::FromDevice);
    frag_put(fragment);

    EXPECT_DEATH(std::printf("%d", *static_cast<volatile u8 *>(window)), "SEGV");
    EXPECT_DEATH((iounmap(window), io_read32(window)), "where no window is open");
    EXPECT_DEATH(
        {
            TestCard second;
            answer = -T_ENODEV;
            forget = true;
            kernel.plug(second);
        },
        "failed probe of test left something behind:\n0000:02:00.0 is enabled by kern::probe.*\n.*is "
        "claimed.*\n.*window");
    pci_unregister_driver(&driver);
}

} // namespace kern
