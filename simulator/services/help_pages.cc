/*
 * Serves a fixed set of small HTML pages for the support and the maps host. The table holds the
 * address, title and body of each page, and a request walks it from the top until an address fits.
 * Both hosts share the one table, so a page can be read on either of them. Nothing is stored
 * between requests.
 */
#include "simulator/services/help_pages.h"

#include "foundation/config/hosts.h"

namespace dulm::services {

struct HelpPage {
    const char *address, *title, *text;
};

// An address is compared with the whole target of the request, so a query that picks the page,
// such as "?p=ios_ulr", is part of it. Title and text go into the page as they are, without
// escaping, and so have to be valid HTML.
constexpr HelpPage helpPages[] = {
    {"/dulm?p=reconnect_watch_ios10", "Reconnect your watch",
     "<p>This version of the phone's system loses the link to the watch.</p><ol><li>Charge phone and watch.<li>Install the phone's update."
     "<li>Open the application again: it finds the watch by itself.</ol>"},
    {"/help/location-reporting", "Where your phone has been",
     "<p>Once you switch it on, your phone tells your account where it is, and the watch knows the weather and the way home.</p>"
     "<h3>Who sees it?</h3><p>Your location stays between phone, watch and your own account. You can <a href='/privacy'>read how it is "
     "kept</a>, and switch it off at any time.</p><h3>The battery</h3><p>The phone looks for your location only now and then.</p>"
     "<p>Something else? <a href='mailto:help@quemba.test'>Write to us</a> or <a href='tel:+41315550100'>call us</a>.</p>"},
    {"/privacy", "Privacy",
     "<p>What your watch knows of you belongs to you.</p><ul><li>It is encrypted on its way.<li>It is never sold.<li>You can delete it."
     "</ul><p><a href='/help/location-reporting'>About your location</a></p>"},
    {"/studio", "Watch face studio", "<p>The people who draw the faces.</p>"},
    {"/krt/?p=ios_ulr", "Location Reporting", "<p>Your phone tells your account where it is, as long as you want that.</p>"},
    {"/krt/?p=ios_ulr_location_services", "Location on your phone", "<p>The phone's own settings say who may know where it is.</p>"},
    {"/krt/?p=ios_ulr_restriction", "Who can have a Location History", "<p>Children can't, nor can everybody at work or abroad.</p>"},
    {"/locationhistory", "Location History", "<p>Your account has kept no places yet.</p>"},
    {"/location-history/settings", "Location History", "<p>Your account has kept no places yet.</p>"},
    {"/tessaline/wrist-gestures", "Wrist gestures", "<p>Flick your wrist to go through the cards.</p>"},
    {"/tessaline/call-forwarding", "Call forwarding", "<p>Calls that you decline on the watch go to your mailbox.</p>"},
    {"/tessaline", "Your watch", "<p>Choose a face, block noisy applications, and say which calendar the watch shows.</p>"},
    {"/terms", "Terms of service", "<p>This is a simulation. Use it as you like.</p>"},
    {"/privacy", "Privacy", "<p>What you do here stays on this machine.</p>"},
};

bool HelpPages::serves(const Request& request) const { return request.host == hosts::support || request.host == hosts::maps; }

ServerAnswer HelpPages::answer(const Request& request) {
    if (request.method != "GET") return textAnswer(405, "Pages can only be read.");
    for (const HelpPage& page : helpPages) {
        const std::string address = page.address;  // the application may add its language and country
        // The "?" keeps an address from matching longer ones: "/tessaline?hl=de" finds
        // "/tessaline", while "/tessaline/call-forwarding" doesn't begin with "/tessaline?" and
        // goes on to its own entry. In the same way "/krt/?p=ios_ulr_restriction" isn't taken for
        // "/krt/?p=ios_ulr".
        if (request.target != address && !request.target.starts_with(address + "?")) continue;
        say("somebody reads \"" + std::string(page.title) + "\"");
        return textAnswer(200,
                          "<!DOCTYPE html><title>" + std::string(page.title) +
                              "</title><style>body{font-family:Lato;margin:16px}</style><h2>" + page.title + "</h2>" + page.text,
                          "text/html; charset=utf-8");
    }
    // Reached when no entry fits. People see this in a browser, so it is HTML like the other
    // pages.
    return textAnswer(404, "<!DOCTYPE html><title>Help</title><p>There is no such page.", "text/html; charset=utf-8");
}

}  // namespace dulm::services
