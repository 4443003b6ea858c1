// The loader: what a book's file is opened with.

#include "launch/loader/loader.h"
#include "platform/process.h"

int main(int argc, char** argv) { return PlatformRun(argc, argv, runLoader); }
