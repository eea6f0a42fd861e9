import type { App, ServerContext } from '../core/app';
import type { codesIn } from '../core/codes';
import { Failure, forbidden } from '../core/failure';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { personOrSignIn } from './sign-in-pages';

/** Something that a person began in the app for a workspace, and goes on with on another site. */
export interface Begun {
  person_id: string;
  org_id: string;
  return_to: string | null;
}

export const START_AGAIN = 'This link has been used already or is too old. Start again from the app.';

type Query = Partial<Record<string, string>>;

interface WayBack<Row extends Begun> {
  /** By the `state` that the other site sends back. */
  codes: ReturnType<typeof codesIn<Row>>;
  /** As in "who began connecting GitHub". */
  deed: string;
  /** Takes what the browser brought back, or fails with the sentence for its last page. */
  finish(begun: Row, query: Query): Promise<void>;
  /** The last page, unless `return_to` names one, and what its address tells of the outcome. */
  home: string;
  tell(hasFailed: boolean, begun?: Row): Query;
}

/** Where the other site sends the browser. */
export function serveWayBack<Row extends Begun>(site: App, ctx: ServerContext, path: string, way: WayBack<Row>): void {
  site.get<{ Querystring: Query }>(path, { exposeHeadRoute: false }, async (request, reply) => {
    const { state = '' } = request.query;
    const begun = way.codes.find(ctx.db, state);
    function end(failure?: string) {
      const url = new URL((!failure && begun?.return_to) || way.home, ctx.webUrl());
      for (const [name, value] of Object.entries({ ...way.tell(failure !== undefined, begun), message: failure })) {
        if (value) url.searchParams.set(name, value);
      }
      return reply.redirect(url.pathname + url.search, 303);
    }
    if (!begun) return end(START_AGAIN);
    // The sign-in page leads back here, so the state has to outlast it.
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    way.codes.remove(ctx.db, state);
    try {
      // Otherwise a forwarded link would put this person's account into the sender's workspace.
      if (person.id !== begun.person_id) {
        throw forbidden(`This browser is signed in to Nuvra as somebody other than who began ${way.deed}.`);
      }
      requireManager(workspaceOf(ctx.db, person, begun.org_id));
      await way.finish(begun, request.query);
    } catch (error) {
      if (!(error instanceof Failure)) throw error;
      return end(error.message);
    }
    return end();
  });
}
