/*
 * Sets up what a test of issues needs: a stub GitHub, a real server with two people in one team,
 * and a connected machine whose git answers come from the real worker functions. A test files an
 * issue over HTTP, picks up the run that reaches the machine, writes files and sends events as its
 * agent, and polls until the issue has the wanted status. The helpers share that machine and a set
 * of the runs already handed out. `close` has to come last, as it stops the servers and removes
 * the home folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { expect, vi } from 'vitest';
import { createStandInHome } from '../../../test/stand-in-home';
import { startStubGithub } from '../../../test/stub-github';
import { loadGithubDescription } from '../../../test/stub-github/description';
import { writeToolWrappers } from '../../../test/tool-wrappers';
import type { FailureCode } from '../../common/failure-codes';
import type { Issue, IssueStatus } from '../../common/issues';
import { type RunPromptPayload, WORKER_ANSWERS, type WorkerRequestName } from '../../common/worker';
import { writeWorkerAttachments } from '../../main/worker/attachments';
import { WorkRoots } from '../../main/worker/work-roots';
import { readWorkspaceFile } from '../../main/worker/workspace/files';
import { runWorkspaceGitAction } from '../../main/worker/workspace/git-actions';
import { getWorkspaceGit } from '../../main/worker/workspace/git-snapshot';
import { finalizeGit, prepareRepo } from '../../main/worker/workspace/repos';
import { configFromEnv, type ServerConfig } from '../core/config';
import { teamOf, textOf, toolClientOf } from './integrations';
import { type PlayedMachine, playAgents } from './room';
import { startTestServer, type TestPerson } from './server';

export const PATIENT = { interval: 25 };

/** A machine whose checkouts are real, and whose agents the test plays. */
export async function playCheckouts(
  person: TestPerson,
  id: string,
  folder: string,
  more?: Parameters<typeof playAgents>[2],
): Promise<PlayedMachine> {
  mkdirSync(folder, { recursive: true });
  const roots = new WorkRoots([folder]);
  const machine = await playAgents(person, id, more);
  // `never` as the parameter lets handlers with different request types share one map; the call
  // below needs a cast for it.
  const answers: { [K in WorkerRequestName]?: (request: never) => Promise<object> } = {
    'worker:prepare-repo': (request) => prepareRepo(roots, request),
    'worker:finalize-git': (request) => finalizeGit(roots, request),
    'worker:workspace-git': getWorkspaceGit,
    'worker:workspace-git-action': runWorkspaceGitAction,
    'worker:workspace-file': readWorkspaceFile,
  };
  for (const [name, answer] of Object.entries(answers)) {
    // `off` drops the canned answer that `playAgents` may have put in place; with both listening,
    // one request would be answered twice.
    machine.socket.off(name).on(name, async (request: { requestId: string }) => {
      // A rejection goes back as `error` in the answer, so the server hears of the failure instead
      // of getting no answer.
      const result = await answer(request as never).catch((error: Error) => ({ error: error.message }));
      machine.socket.emit(WORKER_ANSWERS[name as WorkerRequestName], { requestId: request.requestId, ...result });
    });
  }
  return machine;
}

/** The machine's git doesn't get through to GitHub until the answered function is called. */
export function cutOffGithub({ socket }: PlayedMachine): () => void {
  const names = ['worker:prepare-repo', 'worker:finalize-git'] as const;
  // The present listeners are kept for the way back, so this needs a machine from `playCheckouts`:
  // `playAgents` by itself has no answer for `worker:prepare-repo`. Cutting off twice in a row
  // would keep the first cut as the listener to restore.
  const listeners = names.map((name) => socket.listeners(name)[0]!);
  const error = "fatal: unable to access 'https://github.com/team/project/': Could not resolve host: github.com";
  for (const [at, name] of names.entries()) {
    socket.off(name).on(name, (request: { requestId: string; repoUrl?: string }) => {
      // A folder without a repository is made all the same.
      if (name === 'worker:prepare-repo' && !request.repoUrl) listeners[at]!(request);
      else socket.emit(WORKER_ANSWERS[name], { requestId: request.requestId, error });
    });
  }
  return () => {
    for (const [at, name] of names.entries()) socket.off(name).on(name, listeners[at]!);
  };
}

/** What an agent can do in a run. */
export function playedAgent(machine: PlayedMachine, run: RunPromptPayload) {
  return {
    run,
    // Parent folders aren't made, so a path in a new folder throws.
    write: (path: string, content: string | Buffer) => writeFileSync(join(run.repoPath, path), content),
    tools: async () => (await (await toolClientOf(run, 'plove_room')).listTools()).tools.map(({ name }) => name),
    async call(name: string, args: Record<string, unknown>): Promise<string> {
      const client = await toolClientOf(run, 'plove_room');
      return textOf((await client.callTool({ name, arguments: args })) as CallToolResult);
    },
    end: (text = 'Done.') => machine.say(run, { kind: 'assistant_final', text }, { kind: 'done', result: text }),
    fail: (message: string, code?: FailureCode) => machine.say(run, { kind: 'error', message, code }),
  };
}

export type IssueWorld = Awaited<ReturnType<typeof startIssueWorld>>;

/** A team with GitHub connected and a machine of its owner. GitHub is held to its description where that can be had. */
export async function startIssueWorld(config: Partial<ServerConfig> = {}) {
  const description = await loadGithubDescription();
  const home = createStandInHome();
  const github = await startStubGithub({ description });
  writeToolWrappers(join(home.path, 'bin'), { github });
  // Changes the environment of the whole process until `close` undoes it, along with any stubs the
  // test has set itself.
  vi.stubEnv('NUVRA_GITHUB_API', github.url);
  const { githubApi, githubWeb, githubApp } = configFromEnv(github.signInEnv(home.path));
  const server = await startTestServer({ config: { githubApi, githubWeb, githubApp, ...config } });
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = await teamOf(owner, member);
  const token = github.issueToken('team');
  await owner.call('POST', '/workspace/github', { orgId, token });
  const machine = await playCheckouts(owner, 'laptop', join(home.path, 'work'));
  let repositories = 0;
  // Runs that `agentOf` has handed out, told apart by object identity.
  const taken = new Set<RunPromptPayload>();

  const world = {
    home,
    github,
    description,
    server,
    owner,
    member,
    orgId,
    token,
    machine,

    /** A new repository with one file, by its full name. */
    repository(): string {
      const fullName = `team/project-${++repositories}`;
      github.createRepository(fullName, { 'a.txt': 'one\ntwo\nthree\n' });
      return fullName;
    },
    /** Starts at once on the machine, unless `more` says otherwise. */
    async file(repository: string, more: object = {}, person = owner): Promise<Issue> {
      const wanted = { title: 'Retry failed payouts', backend: 'claude-code', machineId: machine.id, pickupDelayMs: 0 };
      const { body } = await person.call('POST', '/issues', {
        orgId,
        repoUrl: `https://github.com/${repository}`,
        ...wanted,
        ...more,
      });
      // Stops here with the server's own sentence, as the test would otherwise go on with an error
      // body in place of an issue.
      if (body.error) throw new Error(body.error);
      return body;
    },
    read: async ({ id }: { id: string }): Promise<Issue> => (await owner.call('GET', `/issues/${id}`)).body,
    act: ({ id }: { id: string }, action: string, body: object = {}, person = owner) =>
      person.call('POST', `/issues/${id}/${action}`, body),
    until: (issue: { id: string }, status: IssueStatus) =>
      vi.waitFor(async () => {
        // Each attempt reads the issue anew, and a failing `expect` only means another try. The
        // issue's own error becomes the message if time runs out. A status that comes and goes
        // between two polls, 25 ms apart, is missed.
        const now = await world.read(issue);
        expect(now.status, now.error).toBe(status);
        return now;
      }, PATIENT),
    /** The next run of an issue or a room, with its attachments in place. */
    async agentOf({ id }: { id: string }, on = machine) {
      // Searches the prompts kept so far, so a run that came before the call is found too. With
      // two runs of one issue waiting, the first call gives the older and the next call the newer.
      const run = await vi.waitUntil(() => on.prompts.find((each) => each.roomId === id && !taken.has(each)), PATIENT);
      taken.add(run);
      // The played machine only records prompts and stores no files, so the attachments are
      // written here before the agent acts.
      if (run.attachments?.length) await writeWorkerAttachments(run.repoPath, run.attachments);
      return playedAgent(on, run);
    },
    /** An issue whose agent has changed the second line, with its pull request at the stand-in. */
    async inReview() {
      const repository = world.repository();
      const filed = await world.file(repository);
      const agent = await world.agentOf(filed);
      agent.write('a.txt', 'one\n2\nthree\n');
      agent.end('Changed the second line.');
      // Takes the newest pull request of the whole stub, which is this issue's only while no other
      // issue opens one at the same time.
      return { repository, issue: await world.until(filed, 'in_review'), pull: github.pulls.at(-1)! };
    },
    async setPickup(changes: object, person = owner) {
      // The owner's current settings fill in whatever `changes` leaves out. Only the write is made
      // as `person`, so a test can see how a member's attempt is answered.
      const { body } = await owner.call('GET', `/issues/settings?orgId=${orgId}`);
      return person.call('PUT', '/issues/settings', { ...body, orgId, ...changes });
    },
    async close() {
      await server.close();
      github.stop();
      home.remove();
      vi.unstubAllEnvs();
      // Comes last, so that everything is already cleaned up when a violation fails the test.
      expect(github.violations).toEqual([]);
    },
  };
  return world;
}
