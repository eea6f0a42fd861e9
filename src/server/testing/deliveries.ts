import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { Issue } from '../../common/issues';
import type { PloveExtras } from '../../common/room-events';
import type { RoomAgent } from '../../common/rooms';
import { startIssueWorld } from './issues';
import { startTestMachine } from './machine';
import { enter, NEW_AGENT } from './room';

export type DeliveryWorld = Awaited<ReturnType<typeof startDeliveryWorld>>;

/**
 * A team whose agents are shell scripts. They run in real workers, in a folder that the product prepared: on this server,
 * or on the owner's computer "desk".
 */
export async function startDeliveryWorld() {
  vi.stubEnv('IS_SANDBOX', '1');
  const world = await startIssueWorld();
  const { home, owner, orgId, github, server } = world;
  const [script, mending] = [join(home.path, 'agent.sh'), join(home.path, 'mending.sh')];
  writeFileSync(mending, '');
  home.program(
    'claude',
    `[ "$1" = auth ] && exit
for PROMPT; do :; done
export PROMPT GIT_ALLOW_PROTOCOL=file:https
commit() { git add -A; git -c user.name=Agent -c user.email=agent@example.com commit -qm "$1"; }
case "$PROMPT" in 'Your work in this folder is finished'*) DOES='${mending}' ;; *) DOES='${script}' ;; esac
eval "$(cat "$DOES")" >"$DOES.log" 2>&1
if [ $? = 0 ]
then echo '{"type":"result","subtype":"success","is_error":false,"result":"Done."}'
else echo '{"type":"result","subtype":"error_during_execution","is_error":true,"result":"The script failed."}'
fi`,
  );
  await owner.call('PUT', `/orgs/${orgId}/anthropic-key`, { apiKey: 'team-key-0123456789' });
  const desk = await startTestMachine(server, owner);

  const branchesOf = (repository: string) => {
    const heads = join(github.barePath(repository), 'refs/heads');
    const names = readdirSync(heads, { recursive: true, encoding: 'utf8' });
    return names.filter((name) => !name.endsWith('.lock') && statSync(join(heads, name)).isFile()).sort();
  };

  const filesAt = new Map<string, Record<string, string>>();
  function readFiles(repository: string, commit: string): Record<string, string> {
    const tree = github.git(repository, 'ls-tree', '-r', '-z', commit);
    return Object.fromEntries(
      [...tree.matchAll(/\d+ (\w+) (\w+)\t([^\0]+)\0/g)].map(([, type, sha, path]) => [
        path,
        type === 'blob' ? github.git(repository, 'cat-file', 'blob', sha!) : type,
      ]),
    );
  }

  return {
    ...world,
    desk,
    /** What every run does from now on; \`commit "Message"\` commits everything. */
    play: (text: string) => writeFileSync(script, text),
    /** What the last run has printed, apart from those that only mend what kept work from being pushed. */
    printed: () => readFileSync(`${script}.log`, 'utf8'),
    branchesOf,
    /** The files of a branch on GitHub, with their content; of another repository only a pointer. */
    filesOn(repository: string, branch: string): Record<string, string> {
      const commit = github.headOf(repository, branch);
      if (!filesAt.has(commit)) filesAt.set(commit, readFiles(repository, commit));
      return { ...filesAt.get(commit) };
    },

    /**
     * Plays one attempt at the issue and answers how it stands then. `mends` is done where the agent is asked to mend
     * what keeps its work from being pushed.
     */
    async attempt(issue: Issue | string, text: string, machineId: string | null = desk.id, mends = ''): Promise<Issue> {
      writeFileSync(script, text);
      writeFileSync(mending, mends);
      const isNew = typeof issue === 'string';
      const { id } = isNew ? await world.file(issue, { machineId }) : issue;
      const before = isNew ? 0 : issue.attempt;
      if (!isNew) {
        const again = issue.status === 'in_review' ? 'run-now' : 'retry';
        if (issue.machineId !== machineId) await owner.call('PATCH', `/issues/${id}`, { machineId });
        const { body } = await world.act({ id }, again, again === 'retry' ? { pickupDelayMs: 0 } : {});
        if (body.error) throw new Error(body.error);
      }
      return vi.waitUntil(
        async () => {
          const now = await world.read({ id });
          return now.attempt > before && now.finishedAt && now;
        },
        { interval: 50 },
      );
    },

    /** A session, with agents of which each works where `seat` says, else on this server. */
    async session(more: object = {}) {
      const wanted = { name: 'Session', orgId, controlMode: 'open', approvalMode: 'off', ...more };
      const roomId: string = (await owner.call('POST', '/rooms', wanted)).body.id;
      const window = await enter(owner, roomId);
      return {
        roomId,
        window,
        async add(repository: string, label = 'Bolt', seat: object = {}): Promise<RoomAgent> {
          const repoUrl = `https://github.com/${repository}`;
          const { body } = await owner.call('POST', `/rooms/${roomId}/agents`, {
            ...{ ...NEW_AGENT, label, runtime: 'cloud', authMode: 'server', repoPath: undefined, repoUrl },
            ...seat,
          });
          if (body.error) throw new Error(body.error);
          return body;
        },
        /** A clone on the owner's computer, for an agent there. */
        async clone(repository: string, startingRef = '') {
          const repoUrl = `https://github.com/${repository}`;
          const { body } = await owner.call('POST', `/machines/${desk.id}/prepare-repo`, {
            repoUrl,
            startingRef,
            orgId,
          });
          if (body.error) throw new Error(body.error);
          return { runtime: 'local', authMode: 'cli', machineId: desk.id, repoPath: body.path, repoUrl: undefined };
        },
        start(agent: { id: string }, text: string, message = 'Work', extras?: PloveExtras): Promise<void> {
          writeFileSync(script, text);
          return window.begin(agent.id, message, extras);
        },
        ended: ({ id }: { id: string }) => vi.waitUntil(() => /^(idle|error)/.test(window.statuses[id]!)),
        /** Has the agent do one run, and waits for its end. */
        async work(agent: { id: string }, text: string, message?: string, extras?: PloveExtras) {
          await this.start(agent, text, message, extras);
          await this.ended(agent);
        },
        integrate: async ({ id }: { id: string }) =>
          (await owner.call('POST', `/rooms/${roomId}/agents/${id}/integrate`)).body,
        said: (pattern: RegExp) => vi.waitUntil(() => window.chat().find((line) => pattern.test(line))),
      };
    },

    async close() {
      await desk.stop();
      await world.close();
    },
  };
}
