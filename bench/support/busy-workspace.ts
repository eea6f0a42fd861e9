import { callAsPerson } from '../../e2e/agent-app';
import type { DesktopApp } from '../../e2e/desktop-app';
import { addTeammate, withStore } from '../../e2e/teammate';
import { createPerson } from '../../src/server/accounts/people';
import { insertRoom } from '../../src/server/rooms/room';
import { insertSeat, setSeatStatus, updateSeat } from '../../src/server/rooms/seat';

const BACKENDS = ['claude-code', 'codex', 'opencode'] as const;

/** A team of the signed-in person with sessions of three agents and five members each; in every third one agents work. */
export async function addBusyWorkspace(app: DesktopApp, sessionNames: string[], peopleCount: number) {
  const teammate = addTeammate(app, 'Editor');
  const orgId: string = (await callAsPerson(app, 'POST', '/orgs', { name: 'Acme' })).org.id;
  const { code } = (await callAsPerson(app, 'POST', `/orgs/${orgId}/invites`, {})).invite;
  await teammate.call('POST', `/orgs/invites/${code}/join`, {});
  withStore(app, ({ db }) => {
    const joinTeam = db.prepare("INSERT INTO members (org_id, person_id, role, joined_at) VALUES (?, ?, 'member', 0)");
    const joinRoom = db.prepare(
      "INSERT INTO room_members (room_id, person_id, role, invited, joined_at) VALUES (?, ?, 'editor', 0, 0)",
    );
    const people = Array.from({ length: peopleCount }, (_, n) => {
      const { id } = createPerson(db, { email: `member${n}@example.com`, name: `Member${n}`, password: 'none' })!;
      joinTeam.run(orgId, id);
      return id;
    });
    for (const [n, name] of sessionNames.entries()) {
      const id = `room${n}`;
      const rules = { visibility: 'team', control_mode: 'open', approval_mode: 'off' } as const;
      insertRoom(db, { id, org_id: orgId, owner_id: teammate.id, name, ...rules });
      for (let k = 0; k < 5; k++) joinRoom.run(id, people[(n + k) % peopleCount]);
      for (const [k, backend] of BACKENDS.entries()) {
        const seat = { id: `${id}-${k}`, room_id: id, label: `Agent ${k + 1}`, backend, created_by: teammate.id };
        const place = {
          machine_id: null,
          repo_path: '/Projects/shop',
          repo_url: null,
          starting_ref: null,
          branch: null,
        };
        insertSeat(db, { ...seat, ...place, runtime: 'local', auth_mode: 'cli', model_id: 'auto' });
        if (n % 3 > 0 || k > n % 4) continue;
        const instructed_by = people[(n + k) % (peopleCount >> 1)];
        setSeatStatus(db, seat.id, 'running');
        updateSeat(db, seat.id, {
          instructed_by,
          focus: 'Retry a payout that the bank never answered',
        });
      }
    }
  });
  await (await app.page()).evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
  return { teammate, orgId };
}
