#include <cstdio>
int main() { std::puts("dulm"); }
