#include "trelvik/tool/console/standard_streams.h"

#include <fcntl.h>
#include <unistd.h>

#include <initializer_list>

namespace Tool {

void ReserveStandardStreams() {
  // `open` takes the lowest free descriptor.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
  }
}

}  // namespace Tool
