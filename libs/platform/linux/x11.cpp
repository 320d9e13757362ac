#include "libs/platform/linux/x11.h"

#include <stdexcept>

#include <poll.h>

namespace sorvek {

Result<X11Connection> X11Connection::open()
{
    X11Connection connection;
    int screen = 0;
    connection.m_connection.reset(xcb_connect(nullptr, &screen));
    if (xcb_connection_has_error(connection))
        return fail(Error::Kind::Unavailable, "there is no X server to connect to");
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
    while (screen-- > 0)
        xcb_screen_next(&screens);
    connection.m_root = screens.data->root;
    return connection;
}

XcbPointer<xcb_generic_event_t> X11Connection::next_event()
{
    XcbPointer<xcb_generic_event_t> event { xcb_poll_for_event(*this) };
    if (!event && xcb_connection_has_error(*this))
        throw std::runtime_error { "the X server is gone" };
    return event;
}

XcbPointer<xcb_generic_event_t> X11Connection::wait_for_event(Clock::time_point until)
{
    for (;;) {
        if (auto event = next_event())
            return event;
        auto const left = until - Clock::now();
        if (left <= Clock::duration::zero())
            return {};
        xcb_flush(*this);
        pollfd readable { xcb_get_file_descriptor(*this), POLLIN, 0 };
        poll(&readable, 1, static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(left).count()));
    }
}

xcb_atom_t X11Connection::atom(std::string_view name) const
{
    XcbPointer<xcb_intern_atom_reply_t> const reply { xcb_intern_atom_reply(
        *this, xcb_intern_atom(*this, false, static_cast<std::uint16_t>(name.size()), name.data()), nullptr) };
    return reply ? reply->atom : xcb_atom_t { XCB_ATOM_NONE };
}

}
