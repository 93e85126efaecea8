#pragma once

#include <gtest/gtest.h>

#include "libvornik/engine/io.h"

// An engine in rewrite mode on a nameless temporary file. It is made and ends in a coroutine.
struct TempEngine : ar_io {
  TempEngine() { EXPECT_EQ(ar_io_set_temp_file(this, nullptr), 0); }
  ~TempEngine() { EXPECT_EQ(ar_io_fini(this, nullptr), 0); }
};
