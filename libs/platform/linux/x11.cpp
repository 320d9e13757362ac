#include "libs/platform/linux/x11.h"

#include <stdexcept>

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

}
