// Linked lists of records, and lists of packets. The links are members of the records and packets, so adding an element
// allocates no memory.
#pragma once

#include "ql_wifi/os/linux/types.h"

// The head of a circular list, or the member that links a record into a list. The head of an empty list links to
// itself. A record whose links are null is on no list.
struct ListLink {
    ListLink *next, *prev;
};

inline void list_init(ListLink *list) { list->next = list->prev = list; }
inline bool list_empty(const ListLink *list) { return list->next == list; }
inline bool is_on_list(const ListLink *item) { return item->next != nullptr; }

inline void list_append(ListLink *list, ListLink *item)
{
    item->next = list;
    item->prev = list->prev;
    list->prev->next = item;
    list->prev = item;
}

inline void list_prepend(ListLink *list, ListLink *item) { list_append(list->next, item); }

inline void list_del(ListLink *item)
{
    item->prev->next = item->next;
    item->next->prev = item->prev;
    item->next = item->prev = nullptr;
}

template <class Record, class Link>
Record *container_of(Link *link, Link Record::*member)
{
    constexpr uptr somewhere = 0x10000;
    const uptr offset = reinterpret_cast<uptr>(&(reinterpret_cast<Record *>(somewhere)->*member)) - somewhere;
    return reinterpret_cast<Record *>(reinterpret_cast<u8 *>(link) - offset);
}
// list_entry<&CMD_MSG::list>(link) returns the record that contains the link.
template <auto Member>
auto *list_entry(ListLink *link)
{
    return container_of(link, Member);
}

// Iterates over the records of a list. The loop body may unlink the current record:
//     for (CMD_MSG &msg : ListEach<&CMD_MSG::list>(&ctl->txq))
template <auto Member>
struct ListEach {
    ListLink *head;
    explicit ListEach(ListLink *list) : head(list) {}

    struct Iterator {
        ListLink *at, *next;
        auto &operator*() const { return *list_entry<Member>(at); }
        Iterator &operator++()
        {
            at = next;
            next = at->next;
            return *this;
        }
        bool operator!=(const Iterator &other) const { return at != other.at; }
    };
    Iterator begin() const { return {head->next, head->next->next}; }
    Iterator end() const { return {head, nullptr}; }
};

// A list of packets, which are linked by NDIS_PACKET::next. The owner of the list also owns these packets.
struct PacketList {
    NDIS_PACKET *head, *tail;
    u32 Number;
};

inline void packet_list_init(PacketList *list) { *list = {nullptr, nullptr, 0}; }

inline void packet_list_append(PacketList *list, NDIS_PACKET *pkt)
{
    pkt->next = nullptr;
    (list->tail ? list->tail->next : list->head) = pkt;
    list->tail = pkt;
    list->Number++;
}

inline void packet_list_add_head(PacketList *list, NDIS_PACKET *pkt)
{
    pkt->next = list->head;
    list->head = pkt;
    if (!list->tail)
        list->tail = pkt;
    list->Number++;
}

// Removes the first packet and returns it. Null: the list is empty.
inline NDIS_PACKET *packet_list_remove_head(PacketList *list)
{
    NDIS_PACKET *pkt = list->head;
    if (!pkt)
        return nullptr;
    list->head = pkt->next;
    if (!list->head)
        list->tail = nullptr;
    pkt->next = nullptr;
    list->Number--;
    return pkt;
}
