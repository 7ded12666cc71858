#pragma once

// The devices subcommand: prints what the server knows of each device.
void ListDevices();
