#pragma once

#include "platform/chatter/sessions/IMDServiceSession.h"
#include "platform/plugins/ClassTable.h"

// What a service's plug-in may name as its "SessionClass".
using SessionClasses = ClassTable<IMDServiceSession, Chatterhub&, IMDAccount&>;
SessionClasses allSessionClasses();
