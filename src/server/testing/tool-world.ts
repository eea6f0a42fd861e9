import { join } from 'node:path';
import { vi } from 'vitest';
import { startStubModel } from '../../../test/agent-tools';
import { writeToolWrappers } from '../../../test/tool-wrappers';
import { startIssueWorld } from './issues';
import { startTestMachine } from './machine';

export type ToolWorld = Awaited<ReturnType<typeof startToolWorld>>;

/** A team whose server and computer have the real agent tools of the folder `bin`, which talk to the scripted model. */
export async function startToolWorld(bin: string) {
  vi.stubEnv('IS_SANDBOX', '1');
  const model = await startStubModel();
  const world = await startIssueWorld();
  writeToolWrappers(join(world.home.path, 'bin'), { github: world.github, tools: { bin, modelUrl: model.url } });
  const computer = await startTestMachine(world.server, world.owner);
  return {
    ...world,
    model,
    computer,
    async close() {
      await computer.stop();
      await world.close();
      model.stop();
    },
  };
}
