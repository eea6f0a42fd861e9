import { z } from 'zod';
import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { roleIn, workspaceOf } from '../workspaces/workspace-of';
import { attachedSkills, attachSkill, detachSkill, pinToLatest, skillTools } from './agent-skills';
import { keepBuiltIn } from './built-in';
import { skillMigrations } from './schema';
import {
  createSkill,
  managedSkill,
  SKILL_CATEGORIES,
  saveSkill,
  skillInput,
  skillRecord,
  skillsFor,
  visibleSkill,
} from './skill';

const querystring = z.object({ org: z.string().optional() });
const skillParams = z.object({ id: z.string() });
const seatParams = z.object({ id: z.string(), agentId: z.string() });
const pinParams = seatParams.extend({ skillId: z.string() });

export const skills: Feature = {
  name: 'skills',
  migrations: skillMigrations,
  register(api, ctx) {
    const { db } = ctx;
    keepBuiltIn(db);
    roomTools(ctx).push(skillTools(ctx));

    api.get('/skills', { schema: { querystring } }, ({ person, query }) => ({
      skills: skillsFor(db, person, workspaceOf(db, person, query.org)).map((row) => skillRecord(db, person, row)),
    }));
    api.get('/skills/catalog', () => ({ catalog: { categories: SKILL_CATEGORIES, publishers: [] } }));
    api.post('/skills', { schema: { querystring, body: skillInput } }, ({ person, query, body }) => {
      const row = createSkill(db, person, workspaceOf(db, person, query.org), body);
      return { skill: skillRecord(db, person, row, true) };
    });
    api.get('/skills/:id', { schema: { querystring, params: skillParams } }, ({ person, query, params }) => {
      const row = visibleSkill(db, person, workspaceOf(db, person, query.org).id, params.id);
      return { skill: skillRecord(db, person, row, true) };
    });
    api.patch(
      '/skills/:id',
      { schema: { querystring, params: skillParams, body: skillInput } },
      ({ person, query, params, body }) => {
        const row = managedSkill(db, person, workspaceOf(db, person, query.org).id, params.id);
        return { skill: skillRecord(db, person, saveSkill(db, row, body), true) };
      },
    );
    api.delete('/skills/:id', { schema: { querystring, params: skillParams } }, ({ person, query, params }, reply) => {
      const { id } = managedSkill(db, person, workspaceOf(db, person, query.org).id, params.id);
      db.prepare('DELETE FROM skills WHERE id = ?').run(id);
      return reply.status(204).send();
    });

    const path = '/rooms/:id/agents/:agentId/skills';
    api.get(path, { schema: { params: seatParams } }, ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return { skills: attachedSkills(db, person, seatOf(db, params.id, params.agentId).id) };
    });

    /** What an agent reads is decided by those who may tell it what to do. */
    const directed = (person: { id: string }, { id, agentId }: z.output<typeof seatParams>) => {
      const seat = seatOf(db, id, agentId);
      const access = requireRoomRole(db, person, id, 'direct', seat.id);
      requireActive(access);
      // Guests of a room don't see what its workspace shares.
      const orgId = roleIn(db, access.room.org_id, person.id) ? access.room.org_id : '';
      return { seat, skillFor: (skillId: string) => visibleSkill(db, person, orgId, skillId) };
    };
    api.post(
      path,
      { schema: { params: seatParams, body: z.object({ skillId: z.string() }) } },
      ({ person, params, body }) => {
        const { seat, skillFor } = directed(person, params);
        attachSkill(db, seat.id, skillFor(body.skillId));
        return { skills: attachedSkills(db, person, seat.id) };
      },
    );
    api.post(`${path}/:skillId/pin`, { schema: { params: pinParams } }, ({ person, params }) => {
      const { seat, skillFor } = directed(person, params);
      pinToLatest(db, seat.id, skillFor(params.skillId).id);
      return { skills: attachedSkills(db, person, seat.id) };
    });
    api.delete(`${path}/:skillId`, { schema: { params: pinParams } }, ({ person, params }) => {
      const { seat } = directed(person, params);
      detachSkill(db, seat.id, params.skillId);
      return { skills: attachedSkills(db, person, seat.id) };
    });
  },
};
