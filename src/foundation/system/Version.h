// What the programs say about themselves, and where the server listens unless told otherwise.
#pragma once

namespace zell {

inline constexpr char software_version[] = "6.2.0";
inline constexpr int build_number = 0;
inline constexpr char build_id[] = "c98d293a";
inline constexpr char protocol_version[] = "3.1.0";  // between the server and its applications

inline constexpr char default_server_address[] = "127.0.0.1";

inline constexpr char home_page[] = "https://www.example.com";
inline constexpr char support_page[] = "https://support.example.com";
inline constexpr char documentation_page[] = "https://docs.example.com";
inline constexpr char developer_page[] = "https://developer.example.com";

}  // namespace zell
