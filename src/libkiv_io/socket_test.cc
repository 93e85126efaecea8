#include "libkiv_io/socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <numeric>

#include "libkiv_io/testing/co_test.h"

namespace {

struct Listener {
  Listener() {
    EXPECT_EQ(kiv_co_parse_netaddr("127.0.0.1:0", address), KIV_OK);
    EXPECT_EQ(kiv_co_listen(address, socket), KIV_OK);
    EXPECT_EQ(kiv_sock_getsockname(kiv_co_file_sock(*socket), address), KIV_OK);
  }
  kiv_netaddr address;
  kiv_co_file_ptr socket;
};

struct Connection {
  Connection() {
    Listener listener;
    const kiv_co_ref acceptor =
        spawn([&] { EXPECT_EQ(kiv_co_accept(*listener.socket, far), KIV_OK); });
    kiv_co_schedule();
    EXPECT_EQ(kiv_co_connect(listener.address, near), KIV_OK);
    kiv_co_join(acceptor);
  }
  kiv_co_file_ptr near, far;
};

CO_TEST(Socket, ReadsExactlyPartlyAndShortAtTheEnd) {
  Connection link;
  std::string text(10, '.');
  EXPECT_EQ(kiv_co_file_write_ex(*link.far, "ab", 2).count(), 2u);
  EXPECT_EQ(kiv_co_file_read_ex(*link.near, text.data(), 10, KIV_IO_PARTIAL).count(), 2u);
  const kiv_co_ref writer = spawn([&] {
    for (const char* piece : {"cd", "ef", "gh"}) {
      EXPECT_EQ(kiv_co_file_write_ex(*link.far, piece, 2).count(), 2u);
      kiv_co_sleep(1);
    }
    EXPECT_EQ(kiv_sock_shutdown(kiv_co_file_sock(*link.far), kiv_shutdown::write), KIV_OK);
  });
  EXPECT_EQ(kiv_co_file_read_ex(*link.near, &text[2], 3).count(), 3u);
  EXPECT_EQ(kiv_co_file_read_ex(*link.near, &text[5], 5).count(), 3u);
  EXPECT_EQ(kiv_co_file_read_ex(*link.near, &text[8], 2), kiv_sys_result::counted(0));
  EXPECT_EQ(text, "abcdefgh..");
  kiv_co_join(writer);

  int no_delay = 0;
  socklen_t size = sizeof no_delay;
  getsockopt(kiv_co_file_sock(*link.near), IPPROTO_TCP, TCP_NODELAY, &no_delay, &size);
  EXPECT_TRUE(no_delay);
}

CO_TEST(Socket, DataThatCameWhileTheProcessWasStoppedBeatsTheDeadline) {
  Listener listener;
  const std::string us = std::to_string(getpid());
  const std::string peer = "exec 3<>/dev/tcp/127.0.0.1/" + std::to_string(listener.address.port) +
                           "; until grep -q State:.T /proc/" + us + "/status; do sleep .01; done" +
                           "; printf ab >&3; sleep .4; kill -CONT " + us + "; sleep 1";
  ASSERT_EQ(std::system(("bash -c '" + peer + "' >/dev/null 2>&1 &").c_str()), 0);
  kiv_co_file_ptr socket;
  ASSERT_EQ(kiv_co_accept(*listener.socket, socket), KIV_OK);
  const kiv_co_ref reader = spawn([&] {
    kiv_co_ctx_set_timeout_(100);
    char data[2];
    EXPECT_EQ(kiv_co_file_read_ex(*socket, data, 2).count(), 2u);
  });
  kiv_co_schedule();
  // In the turn in which the reader began to wait, so that its deadline cannot have passed before.
  kill(getpid(), SIGSTOP);
  kiv_co_join(reader);
}

CO_TEST(Socket, CarriesLongVectorsBothWaysAtOnce) {
  constexpr std::size_t kPieces = 3000, kWords = 1001;  // More pieces than one system call takes.
  std::vector<std::uint32_t> source(kPieces * kWords);
  std::iota(source.begin(), source.end(), 0);
  const auto backwards = [](std::vector<std::uint32_t>& words) {
    std::vector<iovec> pieces{{nullptr, 0}};
    for (std::size_t i = kPieces; i-- > 0;) pieces.push_back({&words[i * kWords], kWords * 4});
    return pieces;
  };
  Connection link;
  std::vector<kiv_co_ref> all;
  for (kiv_co_file* end : {link.near.get(), link.far.get()}) {
    all.push_back(spawn([&, end] {
      EXPECT_EQ(kiv_co_file_writev(*end, backwards(source)).count(), source.size() * 4);
    }));
    all.push_back(spawn([&, end] {
      std::vector<std::uint32_t> copy(source.size());
      EXPECT_EQ(kiv_co_file_readv(*end, backwards(copy)).count(), source.size() * 4);
      EXPECT_TRUE(copy == source);
    }));
  }
  for (const kiv_co_ref& each : all) kiv_co_join(each);
}

CO_TEST(Socket, ADeadlineEndsAReadOnASilentPeerAndLeavesNothingBehind) {
  Connection link;
  char byte = 0;
  {
    const kiv_co_ctx_scope scope;
    const std::uint64_t start = get_abs_time_ms();
    kiv_co_ctx_set_timeout_(100);
    EXPECT_EQ(kiv_co_file_read_ex(*link.near, &byte, 1), KIV_TIMED_OUT);
    const std::uint64_t took = get_abs_time_ms() - start;
    testing::Test::RecordProperty("ms", took);
    EXPECT_THAT(took, testing::AllOf(testing::Ge(100u), testing::Lt(2000u)));
    EXPECT_EQ(kiv_co_file_write_ex(*link.near, "x", 1), KIV_TIMED_OUT);
  }
  // Nobody takes what comes later, and it does not keep the loop spinning.
  EXPECT_TRUE(kiv_co_file_write_ex(*link.far, "y", 1).ok());
  const std::clock_t used = std::clock();
  kiv_co_sleep(200);
  EXPECT_LT(std::clock() - used, CLOCKS_PER_SEC / 10);
  EXPECT_EQ(byte, 0);
  EXPECT_EQ(kiv_co_file_read_ex(*link.near, &byte, 1).count(), 1u);
  EXPECT_EQ(byte, 'y');
}

CO_TEST(Socket, ADeadlinePassesAlthoughNothingBlocks) {
  Connection link;
  kiv_co_ctx_set_timeout_(5);
  kiv_sys_result result;
  for (int i = 0; i < 1000 && result.ok(); ++i) {
    usleep(100);
    result = kiv_co_file_write_ex(*link.near, "x", 1);
  }
  EXPECT_EQ(result, KIV_TIMED_OUT);
}

CO_TEST(Socket, IsServedWhileTheLoopNeverRests) {
  Connection link;
  char byte = 0;
  const kiv_co_ref reader =
      spawn([&] { EXPECT_EQ(kiv_co_file_read_ex(*link.near, &byte, 1).count(), 1u); });
  settle();
  EXPECT_TRUE(kiv_co_file_write_ex(*link.far, "x", 1).ok());
  kiv_co_ctx_set_timeout_(20'000);
  while (byte == 0 && !kiv_co_ctx_is_canceled()) kiv_co_schedule();
  EXPECT_EQ(byte, 'x');
  kiv_co_join(reader);
}

CO_TEST(Socket, TellsOfRefusalAndResetWithoutASignal) {
  kiv_co_file_ptr socket;
  const Listener deaf;
  ASSERT_EQ(kiv_sock_shutdown(kiv_co_file_sock(*deaf.socket), kiv_shutdown::read), KIV_OK);
  EXPECT_EQ(kiv_co_connect(deaf.address, socket).to_err(), -KIV_ERR_NET);
  EXPECT_FALSE(socket);

  Connection link;
  spawn([&] { link.far.reset(); });
  const std::vector<char> block(1 << 20);
  kiv_sys_result result;
  while (result.ok()) result = kiv_co_file_write_ex(*link.near, block.data(), block.size());
  EXPECT_EQ(result.to_err(), -KIV_ERR_NET_ABORT);
  EXPECT_EQ(kiv_co_file_write_ex(*link.near, "x", 1).errno_value(), EPIPE);

  const int descriptor = kiv_co_file_sock(*link.near);
  link.near.reset();
  EXPECT_EQ(kiv_sock_shutdown(descriptor, kiv_shutdown::both).errno_value(), EBADF);
}

}  // namespace
