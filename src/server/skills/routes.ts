import { SKILL_CATEGORIES, skillEndpoints } from '../../common/api/skills';
import type { App, Person, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { roleIn, workspaceOf } from '../workspaces/workspace-of';
import { attachedSkills, attachSkill, detachSkill, pinToLatest } from './agent-skills';
import { createSkill, deleteSkill, managedSkill, saveSkill, skillRecord, skillsFor, visibleSkill } from './skill';

export function skillRoutes(api: App, { db }: ServerContext): void {
  const managed = (person: Person, org: string | null | undefined, id: string) =>
    managedSkill(db, person, workspaceOf(db, person, org).id, id);

  /** What an agent reads is decided by those who may tell it what to do. */
  const directed = (person: Person, { id, agentId }: { id: string; agentId: string }) => {
    const seat = seatOf(db, id, agentId);
    const access = requireRoomRole(db, person, id, 'direct', seat.id);
    requireActive(access);
    // Guests of a room don't see what its workspace shares.
    const orgId = roleIn(db, access.room.org_id, person.id) ? access.room.org_id : '';
    return { seat, skillFor: (skillId: string) => visibleSkill(db, person, orgId, skillId) };
  };

  serve(api, skillEndpoints, {
    'GET /skills': ({ person, query }) => ({
      skills: skillsFor(db, person, workspaceOf(db, person, query.org)).map((row) => skillRecord(db, person, row)),
    }),
    'GET /skills/catalog': () => ({ catalog: { categories: SKILL_CATEGORIES, publishers: [] } }),
    'POST /skills': ({ person, query, body }) => {
      const row = createSkill(db, person, workspaceOf(db, person, query.org), body);
      return { skill: skillRecord(db, person, row, true) };
    },
    'GET /skills/:id': ({ person, query, params }) => {
      const row = visibleSkill(db, person, workspaceOf(db, person, query.org).id, params.id);
      return { skill: skillRecord(db, person, row, true) };
    },
    'PATCH /skills/:id': ({ person, query, params, body }) => {
      const row = saveSkill(db, managed(person, query.org, params.id), body);
      return { skill: skillRecord(db, person, row, true) };
    },
    'DELETE /skills/:id': ({ person, query, params }) => deleteSkill(db, managed(person, query.org, params.id).id),

    'GET /rooms/:id/agents/:agentId/skills': ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return { skills: attachedSkills(db, person, seatOf(db, params.id, params.agentId).id) };
    },
    'POST /rooms/:id/agents/:agentId/skills': ({ person, params, body }) => {
      const { seat, skillFor } = directed(person, params);
      attachSkill(db, seat.id, skillFor(body.skillId));
      return { skills: attachedSkills(db, person, seat.id) };
    },
    'POST /rooms/:id/agents/:agentId/skills/:skillId/pin': ({ person, params }) => {
      const { seat, skillFor } = directed(person, params);
      pinToLatest(db, seat.id, skillFor(params.skillId).id);
      return { skills: attachedSkills(db, person, seat.id) };
    },
    'DELETE /rooms/:id/agents/:agentId/skills/:skillId': ({ person, params }) => {
      const { seat } = directed(person, params);
      detachSkill(db, seat.id, params.skillId);
      return { skills: attachedSkills(db, person, seat.id) };
    },
  });
}
