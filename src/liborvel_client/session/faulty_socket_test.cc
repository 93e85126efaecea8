#include "liborvel_client/session/faulty_socket.h"

#include <numeric>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/testing/scripted_peer.h"

namespace {

constexpr uint32_t kAlways = 1'000'000'000;

struct FaultyPeer {
  explicit FaultyPeer(kiv_co_file_fault_inj_settings settings) {
    settings.generator = &generator;
    file = kiv_co_file_add_fault_inj(kiv_co_file_ptr(peer), settings);
  }
  kiv_sys_result Read(unsigned flags = 0) {
    return kiv_co_file_read_ex(*file, buffer.data(), 8, flags);
  }
  kiv_sys_result Write() { return kiv_co_file_write(*file, data.data(), 8); }
  int Differences(const std::string& other) const {
    return std::inner_product(data.begin(), data.end(), other.begin(), 0, std::plus(),
                              std::not_equal_to());
  }

  const std::string data = "01234567";
  std::string buffer = "????????";
  kiv_rng generator;
  scripted_peer* peer = new scripted_peer(data);
  kiv_co_file_ptr file;
};

TEST(FaultySocket, DoesWhatItsChancesSay) {
  FaultyPeer sound({});
  EXPECT_EQ(sound.Read().count() + sound.Write().count(), 16);
  EXPECT_EQ(sound.Differences(sound.buffer) + sound.Differences(sound.peer->output), 0);

  FaultyPeer broken({.epipe = kAlways});
  EXPECT_EQ(broken.Read().errno_value(), EPIPE);
  EXPECT_EQ(broken.Write().errno_value(), EPIPE);
  EXPECT_EQ(broken.peer->output, "");

  FaultyPeer corrupt({.corruption = kAlways});
  EXPECT_EQ(corrupt.Read().count() + corrupt.Write().count(), 16);
  EXPECT_EQ(corrupt.Differences(corrupt.buffer), 1);
  EXPECT_EQ(corrupt.Differences(corrupt.peer->output), 1);

  FaultyPeer slow({.partial_io = kAlways});
  EXPECT_THAT(slow.Read(KIV_IO_PARTIAL).count(), testing::AllOf(testing::Gt(0), testing::Lt(8)));
  EXPECT_EQ(slow.Write().count(), 8);
}

}  // namespace
