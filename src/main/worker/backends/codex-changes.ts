import { open } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import type { EditReport } from '../edits/told-edit';
import { asRecord, asText } from '../events/json';
import { findSessionFile } from './codex-context';

/** A change is written down at about the time that it is printed. */
const WAIT_MS = 2000;
const LOOK_EVERY_MS = 20;

/** Codex prints only which files a patch has changed; its session file has the changes themselves. */
export class CodexChanges {
  private readonly found = new Map<string, EditReport[]>();
  private file: string | undefined;
  private offset = 0;
  private ready: Promise<void>;
  private patience = WAIT_MS;

  /** Begin with the thread: what a resumed one holds already is passed over. A new one holds nothing from before. */
  constructor(
    private readonly threadId: string,
    private readonly env: NodeJS.ProcessEnv,
    isResumed: boolean,
  ) {
    this.ready = isResumed ? this.skipEarlier().catch(() => {}) : Promise.resolve();
  }

  /** The next change of a file that hasn't been asked for yet. */
  next(path: string): Promise<EditReport | undefined> {
    const change = this.ready.then(() => this.wait(path));
    this.ready = change.then(
      () => {},
      () => {},
    );
    return change;
  }

  private async skipEarlier(): Promise<void> {
    this.file = await findSessionFile(this.threadId, this.env);
    if (!this.file) return;
    const file = await open(this.file);
    this.offset = (await file.stat()).size;
    await file.close();
  }

  private async wait(path: string): Promise<EditReport | undefined> {
    for (const until = Date.now() + this.patience; ; await delay(LOOK_EVERY_MS)) {
      const change = this.found.get(path)?.shift();
      if (change) return change;
      if (Date.now() > until) break;
      await this.readOn();
    }
    // This Codex writes none down, or elsewhere: nobody is to wait for each.
    this.patience = 0;
    return undefined;
  }

  private async readOn(): Promise<void> {
    this.file ??= await findSessionFile(this.threadId, this.env);
    if (!this.file) return;
    const file = await open(this.file);
    try {
      const length = (await file.stat()).size - this.offset;
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, this.offset);
      // Its last line may not be whole yet.
      const end = buffer.lastIndexOf('\n', bytesRead - 1) + 1;
      this.offset += end;
      for (const line of buffer.toString('utf8', 0, end).split('\n')) {
        for (const [path, change] of changesIn(line)) this.found.set(path, [...(this.found.get(path) ?? []), change]);
      }
    } finally {
      await file.close();
    }
  }
}

/** The changes of a patch that went through, by the files' paths. */
function changesIn(line: string): [path: string, change: EditReport][] {
  if (!line.includes('"FileChange"') && !line.includes('"patch_apply_end"')) return [];
  const { payload } = JSON.parse(line);
  const patch = asRecord(payload?.changes) ? payload : asRecord(payload?.item);
  if (patch?.status !== 'completed') return [];
  return Object.entries(patch.changes ?? {}).map(([path, value]) => {
    const { type, content, unified_diff, move_path } = asRecord(value) ?? {};
    if (type === 'add') return [path, { after: asText(content) }];
    if (type === 'delete') return [path, { before: asText(content), after: null }];
    return [path, { patch: asText(unified_diff), ...(move_path ? { movedTo: asText(move_path) } : {}) }];
  });
}
