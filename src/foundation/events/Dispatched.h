#pragma once

namespace zell {

// Gives the event class T its accept(): it leads to the handler's process() for exactly T, so that nobody has to test
// an event's type. Base is the family that T belongs to; it declares accept and names the Handler.
//
//   struct StartTracking : Dispatched<StartTracking, CoreEventIn> { … };
template <typename T, typename Base>
class Dispatched : public Base {
 public:
  using Base::Base;
  void accept(typename Base::Handler& handler) const override { handler.process(static_cast<const T&>(*this)); }
};

}  // namespace zell
