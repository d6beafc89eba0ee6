#pragma once

#include "platform/values/Value.h"

// The values by which the maker tunes features from afar. They lie in the fact `server-bags`, and are read at each
// call. For any queue.
class QDNServerBag {
public:
    static QDNServerBag sharedInstance() { return sharedInstanceForBagType(0); }
    static QDNServerBag sharedInstanceForBagType(int type) { return QDNServerBag(type); }  // 0 or 1

    Value objectForKey(std::string_view key) const;  // null when there is none

private:
    explicit QDNServerBag(int type) : type_(type) {}

    int type_;
};

// There is nobody to report to: the call is logged, and the report is not.
void QDNReportQuilletSpam(const Value& report);
