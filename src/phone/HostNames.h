#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <functional>
#include <string>

namespace Orvane {

using HostFound =
    std::function<void(const boost::system::error_code& error,
                       const boost::asio::ip::tcp::resolver::results_type& addresses)>;

/// Looks a host up as the system does, and calls `found` on the context's thread, or lets go of it
/// when the context ends. No look-up waits for another one. Each takes a thread, so this is not for
/// names that strangers choose.
void lookUpHostName(boost::asio::io_context& context, const std::string& host,
                    const std::string& port, HostFound found);

}  // namespace Orvane
