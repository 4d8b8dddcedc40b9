// Tells the host agent, for each storage datastore of this host, what it should know of the cluster that serves it.
#pragma once

/// Begins to follow the host's datastores and, for each cluster that serves one, its membership and access generation.
/// The host agent gets each change as the property "datastore.info": membership changes at once, others within 30 s.
/// Whatever fails is tried again after 5 s. Once is enough; it goes on as long as the process lives.
void InitDatastoreUpdater();
