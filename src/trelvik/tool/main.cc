#include "trelvik/tool/run.h"

int main(int argc, char** argv) { return static_cast<int>(Tool::Main(argc, argv, {})); }
