#include "libkiv_io/internal/timer_queue.h"

#include <tuple>

#include "libkiv_io/internal/this_thread.h"
#include "libkiv_io/list.h"

namespace kiv {
namespace {

kiv_timer* timer_of(mh_node* node) { return kiv_container_of(node, &kiv_timer::node); }

bool fires_earlier(mh_node* a, mh_node* b) {
  return std::tie(timer_of(a)->due_us, timer_of(a)->sequence) <
         std::tie(timer_of(b)->due_us, timer_of(b)->sequence);
}

}  // namespace

TimerQueue::TimerQueue() { mh_init(heap_, fires_earlier); }

void TimerQueue::arm(kiv_timer& timer, std::uint64_t due_us) {
  disarm(timer);
  timer.due_us = due_us;
  timer.sequence = next_sequence_++;
  mh_insert(heap_, timer.node);
}

void TimerQueue::disarm(kiv_timer& timer) {
  if (!timer_pending(timer)) return;
  const std::size_t index = timer.node.index;
  const bool ours = index < heap_.nodes.size() && heap_.nodes[index] == &timer.node;
  if (ours) {
    mh_remove(heap_, timer.node);
  } else {
    timer.node = {};  // After `fork`: it was armed in the parent's loop.
  }
}

void TimerQueue::disarm_all_of(const kiv_process& process) {
  for (mh_node* node : std::vector(heap_.nodes)) {
    if (timer_of(node)->process == &process) mh_remove(heap_, *node);
  }
}

std::optional<std::uint64_t> TimerQueue::next_due_us() const {
  if (mh_empty(heap_)) return std::nullopt;
  return timer_of(mh_top(heap_))->due_us;
}

void TimerQueue::fire(std::uint64_t now_us) {
  const std::uint64_t first_new = next_sequence_;
  while (kiv_timer* timer = timer_of(mh_top(heap_))) {
    if (timer->due_us > now_us || timer->sequence >= first_new) return;
    disarm(*timer);
    CallbackScope scope(timer->process);
    timer->callback();  // May destroy the timer.
  }
}

}  // namespace kiv
