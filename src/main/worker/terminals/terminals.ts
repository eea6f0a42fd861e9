import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import type { IPty } from '@lydell/node-pty';
import type { MachineTerminalState } from '../../../common/worker';
import { ownEnv } from '../process';
import { OUTSIDE_ROOTS, type WorkRoots } from '../work-roots';
import { createReplyFilter, sanitizeTerminalOutput } from './terminal-input';

const MAX_SESSIONS = 8;
/** Output of this long goes out as one message, and a shell that floods is read no faster than this much at a time. */
const GATHER_MS = 8;
const MAX_GATHERED = 64 * 1024;

export interface TerminalHooks {
  emitOutput(sessionId: string, data: string): void;
  emitStatus(sessionId: string, state: MachineTerminalState, message?: string, exitCode?: number): void;
  /** Whether the connection still has much to send. A flood then waits: all else that the machine says would queue behind it. */
  isBacklogged?(): boolean;
}

export interface TerminalOptions {
  cwd?: string;
  cols?: number;
  rows?: number;
  env?: Record<string, string>;
}

interface Session {
  shell: IPty;
  replies: ReturnType<typeof createReplyFilter>;
  /** Output that waits for the next message. */
  gathered: string;
  timer: NodeJS.Timeout | null;
}

/** The shells that people have open on this machine. */
export class MachineTerminalManager {
  private readonly sessions = new Map<string, Session>();
  /** The latest open under way for each id; a close or a newer open makes an older one give up. */
  private readonly opening = new Map<string, object>();

  constructor(
    private readonly roots: WorkRoots,
    private readonly hooks: TerminalHooks,
  ) {}

  /** Starts a shell, in place of the one that runs under this id. */
  async open(sessionId: string, options: TerminalOptions = {}): Promise<void> {
    if (!sessionId || sessionId.length > 200) return;
    this.close(sessionId);
    const attempt = {};
    this.opening.set(sessionId, attempt);
    try {
      this.assertRoom();
      const cwd = this.resolveCwd(options.cwd);
      const pty = await import('@lydell/node-pty').catch(() => {
        throw new Error("Terminal support isn't installed on this machine. Update Nuvra or reinstall the CLI.");
      });
      if (this.opening.get(sessionId) !== attempt) return;
      this.assertRoom();
      const { file, args } = personalShell();
      const shell = pty.spawn(file, args, {
        name: 'xterm-256color',
        cols: size(options.cols, 80, 500),
        rows: size(options.rows, 24, 300),
        cwd,
        env: { ...ownEnv(), ...options.env, TERM: 'xterm-256color', COLORTERM: 'truecolor' },
      });
      this.follow(sessionId, shell);
      this.hooks.emitStatus(sessionId, 'open');
    } catch (error) {
      if (this.opening.get(sessionId) !== attempt) return;
      this.hooks.emitStatus(sessionId, 'error', (error as Error).message || "Couldn't start the shell.");
    } finally {
      if (this.opening.get(sessionId) === attempt) this.opening.delete(sessionId);
    }
  }

  /** What a person types, or what their page answers to a program's question. */
  input(sessionId: string, data: unknown): void {
    const session = this.sessions.get(sessionId);
    if (session && typeof data === 'string' && session.replies.accepts(data)) session.shell.write(data);
  }

  resize(sessionId: string, cols: number, rows: number): void {
    const width = Math.floor(cols);
    const height = Math.floor(rows);
    if (!(width >= 1 && width <= 999 && height >= 1 && height <= 499)) return;
    try {
      this.sessions.get(sessionId)?.shell.resize(width, height);
    } catch {
      // The shell has just ended.
    }
  }

  close(sessionId: string): void {
    this.opening.delete(sessionId);
    const session = this.sessions.get(sessionId);
    if (!session) return;
    this.sessions.delete(sessionId);
    if (session.timer) clearTimeout(session.timer);
    try {
      session.shell.kill();
    } catch {
      // It has ended by itself.
    }
  }

  disposeAll(): void {
    for (const sessionId of [...this.opening.keys(), ...this.sessions.keys()]) this.close(sessionId);
  }

  private assertRoom(): void {
    if (this.sessions.size >= MAX_SESSIONS) throw new Error('Too many open terminals on this machine.');
  }

  private resolveCwd(wanted: string | undefined): string {
    if (!wanted?.trim()) return this.roots.effective.find(isFolder) ?? homedir();
    const folder = this.roots.allowed(wanted);
    if (!folder) throw new Error(`${OUTSIDE_ROOTS}.`);
    if (!isFolder(folder)) throw new Error("That folder doesn't exist on this machine.");
    return folder;
  }

  private follow(sessionId: string, shell: IPty): void {
    const session: Session = { shell, replies: createReplyFilter(), gathered: '', timer: null };
    this.sessions.set(sessionId, session);
    const isCurrent = () => this.sessions.get(sessionId) === session;
    const send = () => {
      const data = sanitizeTerminalOutput(session.gathered);
      session.gathered = '';
      if (data) this.hooks.emitOutput(sessionId, data);
    };
    // The first output goes out at once, what follows closely in one piece.
    const flush = () => {
      send();
      session.timer = setTimeout(goOn, GATHER_MS);
    };
    const goOn = () => {
      if (this.hooks.isBacklogged?.()) return void session.timer?.refresh();
      session.timer = null;
      shell.resume();
      if (session.gathered) flush();
    };
    shell.onData((data) => {
      if (!isCurrent()) return;
      session.replies.onOutput(data);
      session.gathered += data;
      if (session.gathered.length > MAX_GATHERED) shell.pause();
      if (!session.timer) flush();
    });
    shell.onExit(({ exitCode }) => {
      if (!isCurrent()) return;
      this.sessions.delete(sessionId);
      if (session.timer) clearTimeout(session.timer);
      send();
      const message = exitCode === 0 ? 'Shell closed.' : `Shell exited (${exitCode}).`;
      this.hooks.emitStatus(sessionId, 'closed', message, exitCode);
    });
  }
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function personalShell(): { file: string; args: string[] } {
  if (process.platform !== 'win32') return { file: process.env.SHELL || '/bin/bash', args: [] };
  const file = process.env.COMSPEC || 'powershell.exe';
  return { file, args: /powershell/i.test(file) ? ['-NoLogo'] : [] };
}

function size(wanted: unknown, usual: number, most: number): number {
  return Math.min(Math.max(Math.floor(Number(wanted)) || usual, 2), most);
}
