/*
 * Offers lookups that share one responder and report through a handler. Errors can arrive in two
 * places: in the returned Result, instead of a Subscription, and in the Result handed to the
 * handler, which otherwise carries an event, a resolved service, a TXT record or a domain
 * sighting.
 */
#pragma once

#include "platform/dnssd/AvahiResponder.h"

// The lookups of ServiceDiscovery. Each keeps the responder running.

Result<Subscription> browseWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& typeAndDomain,
                                     unsigned interface, ServiceDiscovery::Handler<Result<BrowseEvent>> handler);
Result<Subscription> resolveWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& service,
                                      unsigned interface, ServiceDiscovery::Handler<Result<ResolvedService>> handler);
Result<Subscription> followTxtWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& service,
                                        unsigned interface, ServiceDiscovery::Handler<Result<TxtRecord>> handler);
Result<Subscription> sightDomainsWithAvahi(std::shared_ptr<AvahiResponder> responder,
                                           ServiceDiscovery::Handler<Result<DomainSighting>> handler);
