/**
 * Apps at an address outside their own domain obey the switch and the host list for custom servers now. These go on; only
 * a switch that nobody has ever saved is turned on for them.
 */
const allowHostsOf = (connections: string) => `
   CREATE TEMP TABLE outside_hosts AS
     SELECT DISTINCT org_id, host FROM ${connections} AND provider <> 'custom' AND NOT EXISTS (
       SELECT 1 FROM (VALUES ('linear', 'linear.app'), ('sentry', 'sentry.dev'), ('notion', 'notion.com'),
         ('github', 'githubcopilot.com'), ('plain', 'plain.com'), ('posthog', 'posthog.com'))
       WHERE column1 = provider AND '.' || host LIKE '%.' || column2
     );
   UPDATE integration_policies AS p SET body = json_set(body, '$.customMcpHosts', json((
     SELECT json_group_array(host) FROM (
       SELECT value AS host FROM json_each(p.body, '$.customMcpHosts')
       UNION SELECT host FROM outside_hosts WHERE org_id = p.org_id
     )))) WHERE org_id IN (SELECT org_id FROM outside_hosts);
   INSERT INTO integration_policies (org_id, body)
     SELECT org_id, json_object('allowCustomMcp', json('true'), 'customMcpHosts', json_group_array(host))
     FROM outside_hosts WHERE org_id NOT IN (SELECT org_id FROM integration_policies) GROUP BY org_id;
   DROP TABLE outside_hosts;`;

/**
 * The order matters: later entries refer to tables of earlier ones. Deleting a connection takes
 * its tools, room switches and sessions along, but not its leases, which have no foreign key to
 * it. The argument of `allowHostsOf` must end inside a WHERE, as the query goes on with AND. The
 * dot put before the host makes `linear.app` and `mcp.linear.app` match `%.linear.app`, but not
 * `notlinear.app`. Where the first call inserted a policy, the second finds it and only adds
 * hosts, with UNION dropping doubles. The join with `members` leaves out connections of people who
 * are no longer in the workspace.
 */
export const integrationMigrations = [
  `CREATE TABLE connections (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     provider TEXT NOT NULL,
     scope TEXT NOT NULL,
     -- Whose it is; of a team connection, who made it.
     person_id TEXT NOT NULL,
     label TEXT NOT NULL,
     host TEXT NOT NULL,
     -- Sealed: the address, which may hold a secret too, with the token or the OAuth state.
     secret TEXT NOT NULL,
     -- Counts rotations, so that the late answer to an old token changes nothing.
     version INTEGER NOT NULL DEFAULT 1,
     token_hint TEXT NOT NULL,
     team_access TEXT NOT NULL DEFAULT 'read',
     reviewed INTEGER NOT NULL DEFAULT 0,
     health TEXT NOT NULL DEFAULT 'unknown',
     last_error TEXT,
     checked_at INTEGER,
     expires_at INTEGER,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX connections_of_org ON connections (org_id, provider);
   CREATE TABLE connection_tools (
     connection_id TEXT NOT NULL REFERENCES connections (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     -- Differs from the name where another custom server had it first.
     remote_name TEXT NOT NULL,
     is_write INTEGER NOT NULL,
     description TEXT NOT NULL,
     input_schema TEXT NOT NULL,
     UNIQUE (connection_id, name)
   ) STRICT;
   CREATE TABLE connections_off (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     connection_id TEXT NOT NULL REFERENCES connections (id) ON DELETE CASCADE,
     PRIMARY KEY (room_id, connection_id)
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE connection_sign_ins (
     state_hash TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL,
     label TEXT NOT NULL,
     return_to TEXT,
     -- Sealed: the address, the client and the verifier.
     secret TEXT NOT NULL,
     expires_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE connection_leases (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     connection_id TEXT NOT NULL,
     provider TEXT NOT NULL,
     owner_id TEXT NOT NULL,
     requester_id TEXT NOT NULL,
     reason TEXT NOT NULL,
     room_id TEXT,
     ttl_minutes INTEGER NOT NULL,
     status TEXT NOT NULL,
     expires_at INTEGER,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX leases_of_org ON connection_leases (org_id, created_at);
   CREATE INDEX leases_in_force ON connection_leases (requester_id) WHERE status = 'approved';
   CREATE TABLE integration_policies (
     org_id TEXT PRIMARY KEY REFERENCES orgs (id) ON DELETE CASCADE,
     body TEXT NOT NULL
   ) STRICT;
   -- Entries outlive their connection, room and person, so they carry the names themselves.
   CREATE TABLE integration_audit (
     seq INTEGER PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     body TEXT NOT NULL
   ) STRICT;
   CREATE INDEX audit_of_org ON integration_audit (org_id, seq);`,
  `-- The entries of calls that wait in this process for a person.
   CREATE TABLE integration_waits (
     seq INTEGER PRIMARY KEY REFERENCES integration_audit (seq) ON DELETE CASCADE
   ) STRICT;`,
  `-- The conversations of agents that have had something open at an outside server.
   CREATE TABLE connection_sessions (
     connection_id TEXT NOT NULL REFERENCES connections (id) ON DELETE CASCADE,
     conversation TEXT NOT NULL,
     PRIMARY KEY (connection_id, conversation)
   ) STRICT, WITHOUT ROWID;`,
  // Connections that admins had made for the team go on.
  allowHostsOf("connections WHERE scope = 'org'"),
  // As do their own: whoever connects one today allows its host by that.
  allowHostsOf(`connections JOIN members USING (org_id, person_id)
     WHERE scope <> 'org' AND role IN ('owner', 'admin')`),
];

/**
 * Overwrites `holdsAutomations` even where false was stored. `json('true')` makes it a JSON
 * boolean; a plain 'true' would be stored as a string. A body without `externalWrites`, such as
 * the ones `allowHostsOf` inserts with two keys, gives NULL in the comparison and is left alone,
 * as is a workspace without a row.
 */
export const integrationAdditions = [
  `-- Who had writes approved had those of automations approved with them. Any change stored the whole policy, so some never
   -- chose that, and can switch it off.
   UPDATE integration_policies SET body = json_set(body, '$.holdsAutomations', json('true'))
   WHERE body ->> 'externalWrites' = 'approval';`,
];
