/*
 * Serves the HTTP endpoints for skills, for importing them and for attaching them to agents in
 * rooms. Handlers settle the caller's workspace or room role before they touch a skill, and most
 * answer a change with the state read anew. An import takes two requests: the first stores a
 * preview and returns its id, the second sends that id back with the details to make the skill.
 */
import { SKILL_CATEGORIES, skillEndpoints } from '../../common/api/skills';
import { skillMatches } from '../../common/skills';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { serve } from '../core/serve';
import { transaction } from '../core/transaction';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { roleIn, workspaceOf } from '../workspaces/workspace-of';
import { attachedSkills, attachSkill, detachSkill, pinToLatest } from './agent-skills';
import { githubFolder } from './import/github-folder';
import { commitPreview, previewImport } from './import/preview';
import { zipFolder } from './import/zip-folder';
import {
  changeSkill,
  createSkill,
  deleteSkill,
  managedSkill,
  publishersFor,
  skillRecord,
  skillsFor,
  skillWithFiles,
  visibleSkill,
} from './skill';

export function skillRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  // Takes no workspace, so callers pass an id that was just created or that a lookup within a
  // workspace has already let through.
  const single = (person: Person, id: string) => ({ skill: skillWithFiles(db, person, id) });

  /** What an agent reads is decided by those who may tell it what to do. */
  const directed = (person: Person, { id, agentId }: { id: string; agentId: string }) => {
    // The seat comes first because the role `direct` is asked for that one seat, not for the room
    // as a whole.
    const seat = seatOf(db, id, agentId);
    const access = requireActive(requireRoomRole(db, person, id, 'direct', seat.id));
    // Guests of a room don't see what its workspace shares.
    const orgId = roleIn(db, access.room.org_id, person.id) ? access.room.org_id : '';
    // A function rather than a skill, so that the lookup runs only in the handlers that need the
    // person to see the skill.
    return { seat, skillFor: (skillId: string) => visibleSkill(db, person, orgId, skillId) };
  };

  serve(api, skillEndpoints, {
    'GET /skills': ({ person, query }) => ({
      skills: skillsFor(db, person, workspaceOf(db, person, query.org))
        .map((row) => skillRecord(person, row))
        .filter((skill) => (query.mine !== '1' || skill.isMine) && skillMatches(skill, query)),
    }),
    'GET /skills/catalog': ({ person, query }) => ({
      catalog: {
        categories: SKILL_CATEGORIES,
        publishers: publishersFor(db, person, workspaceOf(db, person, query.org)),
      },
    }),
    'POST /skills': ({ person, query, body }) =>
      single(person, createSkill(db, person, workspaceOf(db, person, query.org), body)),
    'GET /skills/:id': ({ person, query, params }) =>
      single(person, visibleSkill(db, person, workspaceOf(db, person, query.org).id, params.id).id),
    'PATCH /skills/:id': ({ person, query, params, body }) => {
      // The same workspace serves for the lookup and for the save, which decides by it whether the
      // skill may be shared.
      const workspace = workspaceOf(db, person, query.org);
      const skill = managedSkill(db, person, workspace.id, params.id);
      // Compares the caller's starting point with what is stored now. Nothing is awaited from here
      // to the save, so no other request to this process can slip in between.
      requireUnchanged(skillWithFiles(db, person, params.id), body.editedFrom);
      transaction(ctx, () => {
        // Sent before the change and within its transaction, so at this moment the old skill is
        // still what is stored.
        ctx.events.emit('skill-changing', params.id);
        changeSkill(db, person, workspace, skill, body);
      });
      return single(person, params.id);
    },
    'DELETE /skills/:id': ({ person, query, params }) => {
      // The id is taken from the managed skill, so nothing is announced or deleted unless that
      // lookup succeeds.
      const { id } = managedSkill(db, person, workspaceOf(db, person, query.org).id, params.id);
      transaction(ctx, () => {
        ctx.events.emit('skill-changing', id);
        deleteSkill(db, id);
      });
    },

    'POST /skills/import/github': async ({ person, body }) => {
      // Settled before the download starts, so that nothing is fetched for someone outside the
      // workspace. `previewImport` checks again once the files are read.
      const { id } = workspaceOf(db, person, body.org);
      return { preview: await previewImport(db, person, id, await githubFolder(ctx, id, body.url, body.path)) };
    },
    'POST /skills/import/upload': async ({ person, body }) => {
      // Here too the workspace is settled first, before the archive is decoded and its directory
      // read.
      const { id } = workspaceOf(db, person, body.org);
      return { preview: await previewImport(db, person, id, zipFolder(body.filename, body.data)) };
    },
    'POST /skills/import/commit': ({ person, body: { org, previewId, ...details } }) =>
      single(person, commitPreview(db, person, workspaceOf(db, person, org), previewId, details)),

    'GET /rooms/:id/agents/:agentId/skills': ({ person, params }) => {
      // Seeing the list takes only `read`; the handlers that change it go through `directed`.
      requireRoomRole(db, person, params.id, 'read');
      return { skills: attachedSkills(db, person, seatOf(db, params.id, params.agentId).id) };
    },
    'POST /rooms/:id/agents/:agentId/skills': ({ person, params, body }) => {
      const { seat, skillFor } = directed(person, params);
      attachSkill(db, person, seat.id, skillFor(body.skillId));
      return { skills: attachedSkills(db, person, seat.id) };
    },
    'POST /rooms/:id/agents/:agentId/skills/:skillId/pin': ({ person, params, body }) => {
      const { seat, skillFor } = directed(person, params);
      pinToLatest(db, person, seat.id, skillFor(params.skillId), body.revision);
      return { skills: attachedSkills(db, person, seat.id) };
    },
    'DELETE /rooms/:id/agents/:agentId/skills/:skillId': ({ person, params }) => {
      // Leaves `skillFor` aside, so a skill that the person can no longer see can still be
      // detached.
      const { seat } = directed(person, params);
      detachSkill(db, seat.id, params.skillId);
      return { skills: attachedSkills(db, person, seat.id) };
    },
  });
}
