import type { Database } from '../core/database';
import { type MachineRow, mayOpenTerminal, mayUseMachine } from '../machines/machine';
import { roomAccess } from '../rooms/room';

interface Somebody {
  orgId: string;
  personId: string;
}

/** The agents of sessions that may work for the person on a computer of somebody else's own. */
const agentsElsewhere = (db: Database, { orgId, personId }: Somebody) =>
  db
    .prepare<unknown[], { agent: string; room: string; roomId: string; owner: string }>(
      `SELECT s.label AS agent, r.name AS room, r.id AS roomId, p.name AS owner
       FROM rooms r JOIN seats s ON s.room_id = r.id JOIN machines m ON m.id = s.machine_id JOIN people p ON p.id = m.person_id
       WHERE r.org_id = ? AND r.status <> 'archived' AND s.status <> 'stopped' AND m.org_id IS NULL
         AND m.hosted_agent IS NULL AND m.person_id <> ? ORDER BY r.active_at DESC, s.rowid`,
    )
    .all(orgId, personId)
    .filter(({ roomId }) => (roomAccess(db, { id: personId }, roomId)?.role ?? 'viewer') !== 'viewer')
    .map(
      ({ agent, room, owner }) =>
        `${agent} in “${room}” works on ${owner}’s own computer. While it works for you, ${owner} can use all of these and read your private docs there.`,
    );

const MAX_NAMED = 3;

/** The team's machines on which others may open a terminal, whichever work of the person's runs there. */
function sharedMachines(db: Database, { orgId, personId }: Somebody): string[] {
  // Narrowed down here, since `mayOpenTerminal` asks the store for each person.
  const others = db.prepare<[object], { id: string; name: string }>(
    `SELECT p.id, p.name FROM members m JOIN people p ON p.id = m.person_id
     WHERE m.org_id = @org_id AND p.id <> @personId AND (m.role <> 'member' OR (@terminal_enabled = 1
       AND (@visibility = 'everyone' OR p.id IN (SELECT value FROM json_each(@member_ids)))))
     ORDER BY m.joined_at LIMIT ${MAX_NAMED + 1}`,
  );
  return db
    .prepare<[string], MachineRow>('SELECT * FROM machines WHERE org_id = ? AND hosted_agent IS NULL ORDER BY rowid')
    .all(orgId)
    .filter((machine) => mayUseMachine(db, personId, machine))
    .flatMap((machine) => {
      const able = others.all({ ...machine, personId }).filter(({ id }) => mayOpenTerminal(db, id, machine));
      if (able.length === 0) return [];
      const names = able.slice(0, MAX_NAMED).map(({ name }) => name);
      const who = (able.length > MAX_NAMED ? [...names, 'others'] : names).join(', ').replace(/, ([^,]*)$/, ' and $1');
      return `On ${machine.name || machine.hostname}, a machine of the team, ${who} can open a terminal. While an agent works for you there, they can use all of these and read your private docs.`;
    });
}

/** The sessions in which others can open a terminal beside an agent on the server. */
const sharedClouds = (db: Database, { orgId, personId }: Somebody) =>
  db
    .prepare<[object], { id: string; name: string }>(
      `SELECT r.id, r.name FROM rooms r WHERE r.org_id = @orgId AND r.status <> 'archived'
         AND EXISTS (SELECT 1 FROM seats WHERE room_id = r.id AND runtime = 'cloud' AND status <> 'stopped')
         AND (EXISTS (SELECT 1 FROM room_members WHERE room_id = r.id AND person_id <> @personId AND role <> 'viewer')
           OR (r.visibility = 'team' AND EXISTS (SELECT 1 FROM members WHERE org_id = r.org_id AND person_id <> @personId)))
       ORDER BY r.active_at DESC`,
    )
    .all({ orgId, personId })
    .filter(({ id }) => (roomAccess(db, { id: personId }, id)?.role ?? 'viewer') !== 'viewer')
    .map(
      ({ name }) =>
        `In “${name}” others can open a terminal beside the agents in the cloud. While one of these works for you, they can use all of these and read your private docs.`,
    );

/** A run's token lies on its machine, and whoever gets at that can use it as the agent does. */
export const whoElseReaches = (db: Database, who: Somebody): string[] => [
  ...agentsElsewhere(db, who),
  ...sharedMachines(db, who),
  ...sharedClouds(db, who),
];
