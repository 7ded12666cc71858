#pragma once

namespace zell {

// Makes the objects that the whole process shares and that must not depend on who asks for them first. main() calls it
// before there is a second thread.
void PrepareProcess();

}  // namespace zell
