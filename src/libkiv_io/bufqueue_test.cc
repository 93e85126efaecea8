#include "libkiv_io/bufqueue.h"

#include <gtest/gtest.h>

#include <string>

#include "libkiv_io/checksum.h"
#include "libkiv_io/random.h"

namespace {

// The content, as a vectored writer gets it.
std::string listed(const bufqueue& queue) {
  std::string content;
  bufqueue_iovecs storage;
  while (content.size() < bufqueue_get_size(queue)) {
    for (const iovec& piece : bufqueue_peek_segments(queue, content.size(), storage)) {
      content.append(static_cast<const char*>(piece.iov_base), piece.iov_len);
    }
  }
  return content;
}

TEST(Bufqueue, BehavesLikeAString) {
  kiv_rng rng;
  std::string noise(300'000, '\0');
  for (char& byte : noise) byte = static_cast<char>(kiv_random(rng));
  bufqueue queues[2];
  std::string models[2];
  for (int step = 0; step < 1500; ++step) {
    const int side = kiv_rand_range(rng, 0, 1);
    bufqueue &queue = queues[side], &other = queues[!side];
    std::string &model = models[side], &other_model = models[!side];
    const std::size_t size = kiv_rand_range(rng, 0, step % 20 == 0 ? 150'000 : 700);
    const char* data = &noise[step];
    std::string buffer(size, '\0');
    switch (kiv_rand_range(rng, 0, 7)) {
      case 0:
      case 1:
        bufqueue_put_copy(queue, data, size);
        model.append(data, size);
        break;
      case 2:
        bufqueue_put_shared(queue, nullptr, data, size);
        model.append(data, size);
        break;
      case 3:
        ASSERT_EQ(bufqueue_take(queue, other, size), std::min(size, other_model.size()));
        model += other_model.substr(0, size);
        other_model.erase(0, size);
        break;
      case 4:
        bufqueue_splice_head(queue, other);
        model.insert(0, std::exchange(other_model, ""));
        break;
      case 5:
        bufqueue_splice_tail(queue, other);
        model += std::exchange(other_model, "");
        break;
      default:
        buffer.resize(bufqueue_get_copy(queue, buffer.data(), size));
        ASSERT_TRUE(buffer == model.substr(0, size));
        model.erase(0, size);
    }
    if (model.size() > 200'000) model.erase(0, bufqueue_drain(queue, 190'000));
    ASSERT_TRUE(listed(queue) == model) << "step " << step;
    const std::size_t offset = kiv_rand_range(rng, 0, model.size());
    buffer.resize(bufqueue_copy_range(queue, offset, buffer.data(), buffer.size()));
    ASSERT_TRUE(model.compare(offset, buffer.size(), buffer) == 0);
    ASSERT_EQ(bufqueue_crc32(queue, offset, buffer.size()),
              kiv_crc32(buffer.data(), buffer.size()));
  }
}

TEST(Bufqueue, HoldsABufferAsOneSegmentUntilItsLastByteHasGone) {
  auto owner = std::make_shared<std::string>("shared");
  bufqueue queue, other;
  bufqueue_printf(queue, "%d", 12);
  bufqueue_put_shared(queue, owner, owner->data(), 6);
  bufqueue_put_copy(queue, "x", 1);
  EXPECT_EQ(bufqueue_peek(queue, 2).data(), static_cast<void*>(owner->data()));
  EXPECT_EQ(bufqueue_peek(queue, 2).size(), 6u);
  bufqueue_take(other, queue, 5);
  bufqueue_clear(queue);
  EXPECT_EQ(listed(other), "12sha");
  EXPECT_EQ(owner.use_count(), 2);
  bufqueue_clear(other);
  EXPECT_EQ(owner.use_count(), 1);
}

TEST(Bufqueue, NotifiesOfDataAndOfSpaceBelowTheLimit) {
  std::string calls;
  bufqueue queue;
  queue.limit = 4;
  queue.data_ready = [&] { calls += "data "; };
  queue.write_space = [&] { calls += "space "; };
  bufqueue_put_copy(queue, "abcde", 5);
  bufqueue_drain(queue, 1);
  EXPECT_TRUE(bufqueue_no_space(queue));
  EXPECT_EQ(calls, "data ");
  bufqueue_drain(queue, 1);
  EXPECT_EQ(calls, "data space ");
}

}  // namespace
