#include "trelvik/core/threads/semaphore.h"

#include <gtest/gtest.h>

#include <csignal>

#include "trelvik/core/testing/threads.h"

namespace {

using Common::Testing::BackgroundCall;

TEST(Semaphore, CountsAndServesInOrder) {
  Semaphore semaphore(1);
  semaphore.Signal(2);
  semaphore.Signal(0);
  for (int i = 0; i < 3; ++i) semaphore.Wait();

  BackgroundCall first([&semaphore] { semaphore.Wait(); });
  const BackgroundCall second([&semaphore] { semaphore.Wait(); });
  EXPECT_FALSE(first.HasReturned());
  semaphore.Signal();
  first.Join();
  EXPECT_FALSE(second.HasReturned());
  semaphore.Signal();
}

TEST(Semaphore, WaitOutlastsASignalHandler) {
  struct sigaction action {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);

  Semaphore semaphore(0);
  std::atomic<bool> signalled = false;
  std::jthread waiter([&] {
    semaphore.Wait();
    EXPECT_TRUE(signalled);
  });
  for (int i = 0; i < 20; ++i) {
    pthread_kill(waiter.native_handle(), SIGUSR1);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  signalled = true;
  semaphore.Signal();
}

}  // namespace
