// A doubly linked list through links inside its items: nothing is allocated, and removal from the
// middle takes constant time. Lists and links start as zero bytes, and a list may be moved by
// copying. It owns nothing and locks nothing.
#pragma once

namespace zrt {

template <class T>
struct Link {
  T* previous = nullptr;
  T* next = nullptr;
};

// `LinkedList<Waiter, &Waiter::link> waiters;`
template <class T, Link<T> T::*kLink>
class LinkedList {
 public:
  bool empty() const { return !first_; }
  T* front() const { return first_; }
  T* back() const { return last_; }
  static T* next(const T* item) { return (item->*kLink).next; }
  static T* previous(const T* item) { return (item->*kLink).previous; }

  // For an item that is in this list or in none.
  bool contains(const T* item) const { return previous(item) || first_ == item; }

  void pushFront(T* item) { insertBefore(first_, item); }
  void pushBack(T* item) { insertBefore(nullptr, item); }

  // A null `position` is the end.
  void insertBefore(T* position, T* item) {
    T*& before = linkBackFrom(position);
    item->*kLink = {before, position};
    linkOnFrom(before) = item;
    before = item;
  }

  void remove(T* item) {
    Link<T> link = item->*kLink;
    linkOnFrom(link.previous) = link.next;
    linkBackFrom(link.next) = link.previous;
    item->*kLink = {};
  }

  // Null when the list is empty.
  T* popFront() {
    T* item = first_;
    if (item) remove(item);
    return item;
  }

  // Moves all of `other` to the end of this list.
  void splice(LinkedList& other) {
    if (other.empty()) return;
    (other.first_->*kLink).previous = last_;
    linkOnFrom(last_) = other.first_;
    last_ = other.last_;
    other = {};
  }

  // Reads one item ahead, so the body of a loop may remove the item that it was given.
  class Iterator {
   public:
    explicit Iterator(T* item) : item_(item), next_(item ? next(item) : nullptr) {}
    T* operator*() const { return item_; }
    void operator++() { *this = Iterator(next_); }
    bool operator==(const Iterator& other) const { return item_ == other.item_; }

   private:
    T* item_;
    T* next_;
  };
  Iterator begin() const { return Iterator(first_); }
  Iterator end() const { return Iterator(nullptr); }

 private:
  T*& linkOnFrom(T* item) { return item ? (item->*kLink).next : first_; }
  T*& linkBackFrom(T* item) { return item ? (item->*kLink).previous : last_; }

  T* first_ = nullptr;
  T* last_ = nullptr;
};

}  // namespace zrt
