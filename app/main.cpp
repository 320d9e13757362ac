#include <cstdio>

int main()
{
    std::fputs("This build of Sorvek lacks the desktop.\n", stderr);
    return 1;
}
