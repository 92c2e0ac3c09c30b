#pragma once

namespace dulm {

/// What every proxy script may call, but for `dnsResolve` and `myIpAddress`, which need the network.
inline constexpr const char* proxyScriptFunctions = R"js(
function alert() {}
function isPlainHostName(host) { return !/[.:]/.test(host); }
function dnsDomainIs(host, domain) { return host.length >= domain.length && host.slice(host.length - domain.length) == domain; }
function dnsDomainLevels(host) { return host.split('.').length - 1; }
function localHostOrDomainIs(host, full) { return host == full || (isPlainHostName(host) && full.indexOf(host + '.') == 0); }
function isResolvable(host) { return dnsResolve(host) != null; }
function convert_addr(address) { return address.split('.').reduce(function(all, part) { return all << 8 | part & 255; }, 0); }

function isInNet(host, net, mask) {
    var address = /^\d+\.\d+\.\d+\.\d+$/.test(host) ? host : dnsResolve(host);
    return address != null && ((convert_addr(address) ^ convert_addr(net)) & convert_addr(mask)) == 0;
}

function shExpMatch(text, pattern) {
    var t = 0, p = 0, star = -1, resume = 0;
    while (t < text.length) {
        if (pattern[p] == '*') {
            star = p++;
            resume = t;
        } else if (pattern[p] == '?' || pattern[p] == text[t]) {
            p++;
            t++;
        } else if (star >= 0) {
            p = star + 1;
            t = ++resume;
        } else {
            return false;
        }
    }
    return /^\**$/.test(pattern.slice(p));
}

var weekdayRange, dateRange, timeRange;
(function() {
    var days = 'SUN MON TUE WED THU FRI SAT'.split(' '), months = 'JAN FEB MAR APR MAY JUN JUL AUG SEP OCT NOV DEC'.split(' ');

    // The arguments are one moment or two, and perhaps "GMT". A range that ends before it begins goes round.
    function range(holds) {
        return function() {
            var all = [].slice.call(arguments), zone = all[all.length - 1] == 'GMT' && all.pop() ? 'UTC' : '', date = new Date();
            return all.length > 0 && holds(all, function(field) { return date['get' + zone + field](); });
        };
    }
    function within(from, now, to) { return from <= to ? from <= now && now <= to : from <= now || now <= to; }

    weekdayRange = range(function(all, now) {
        var from = days.indexOf(all[0]), to = days.indexOf(all[all.length - 1]);
        return from >= 0 && to >= 0 && within(from, now('Day'), to);
    });

    timeRange = range(function(all, now) {
        function seconds(parts, missing) { return parts.concat(missing, missing).slice(0, 3).reduce(function(a, b) { return a * 60 + +b; }, 0); }
        var half = Math.ceil(all.length / 2);
        return within(seconds(all.slice(0, half), 0), seconds(['Hours', 'Minutes', 'Seconds'].map(now), 0), seconds(all.slice(-half), 59));
    });

    dateRange = range(function(all, now) {
        var weights = {Date: 1, Month: 32, FullYear: 512}, from = {}, to = {};
        all.forEach(function(part) {
            var month = months.indexOf(part), field = month >= 0 ? 'Month' : part > 31 ? 'FullYear' : 'Date';
            to[field] = month >= 0 ? month : +part;
            if (!(field in from)) from[field] = to[field];
        });
        function rank(get) { return Object.keys(from).reduce(function(sum, field) { return sum + weights[field] * get(field); }, 0); }
        return within(rank(function(field) { return from[field]; }), rank(now), rank(function(field) { return to[field]; }));
    });
})();
)js";

}  // namespace dulm
