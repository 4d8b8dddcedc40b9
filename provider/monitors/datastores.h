// Keeps the host agent informed about the clusters that serve this host's datastores.
#pragma once

/// Starts to watch this host's datastores and the clusters that serve them. For each datastore, the host agent receives
/// the property "datastore.info", which contains two facts about the cluster:
/// - the uuid of the cluster's membership, which is sent immediately after a change
/// - the cluster's access generation, a number that increases with each change of the ACCESS_GENERATION entry. It is
///   sent within 30 s after a change.
///
/// If a cluster can't be read or subscribed to, tries again after 5 s. If the host agent can't be reached, sends the
/// property again within 30 s. Further calls of this function do nothing. The datastores are watched until the process
/// exits.
void InitDatastoreUpdater();
