import { AGENT_TOOLS } from '../../common/agent-tools';
import { questionToArdix } from '../../common/ask';
import type { Person, ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { machineById } from '../machines/machine';
import { broadcastAgents } from '../rooms/info';
import type { RoomRow } from '../rooms/room';
import { type SeatRow, seatFolder, updateSeat } from '../rooms/seat';
import { addMessage } from '../runs/messages';
import { settleQuestions } from './ask-questions';

/** What somebody wrote to an agent that is meant for this server. */
interface CommandCall {
  person: Person;
  room: RoomRow;
  seat: SeatRow;
  /** The person's message. */
  messageId: string;
  /** What stands after the command's name. */
  rest: string;
}

export interface ChatCommand {
  /** Whether it can be carried out while the agent works. */
  anytime: boolean;
  /** Called before the person's message is stored: a thrown `Failure` refuses it. */
  check?(call: Omit<CommandCall, 'messageId'>): void;
  /** Called after the person's message is shown. What it throws is said below that. */
  run(call: CommandCall): void | Promise<void>;
}

/** The commands by their names. Features add theirs. */
export const chatCommands = perServer((ctx) => new Map(Object.entries(ownCommands(ctx))));

/** The command that a message begins with; null for words that are the agent's. */
export function commandIn(ctx: ServerContext, text: string): { command: ChatCommand; rest: string } | null {
  // People also ask the team memory by its name, and after a quote.
  const asked = questionToArdix(text);
  const [, name = '', rest = ''] = /^\s*\/([a-z][\w-]*)(?![\w/-]|\.\w)\s*([\s\S]*)$/i.exec(text) ?? [];
  const command = chatCommands(ctx).get(asked ? 'ask' : name.toLowerCase());
  return command ? { command, rest: asked?.question ?? rest.trim() } : null;
}

/** Whether a prompt calls a command of the agent's own tool. One that begins with a path is ordinary words. */
export const isToolCommand = (prompt: string): boolean => /^\/[\w:-]+(\s|$)/.test(prompt);

export const newConversationNote = ({ label }: Pick<SeatRow, 'label'>) =>
  `New conversation. ${label} has forgotten what was said before.`;

function ownCommands(ctx: ServerContext): Record<string, ChatCommand> {
  const { db } = ctx;
  const note = ({ room, seat }: CommandCall, content: string) =>
    addMessage(ctx, { roomId: room.id, agentId: seat.id, role: 'system', content });

  return {
    clear: {
      anytime: false,
      run(call) {
        const { id } = call.seat;
        updateSeat(db, id, { session_id: null, session_by: null, usage: null, focus: null, unheard_runs: null });
        settleQuestions(ctx, id);
        broadcastAgents(ctx, call.room.id);
        note(call, newConversationNote(call.seat));
      },
    },
    status: {
      anytime: true,
      run(call) {
        const { seat } = call;
        const machine = seat.machine_id ? machineById(db, seat.machine_id) : undefined;
        const isLocal = seat.runtime === 'local';
        const facts = {
          'Agent tool': AGENT_TOOLS[seat.backend].name,
          Model: seat.model_id === 'auto' ? 'the tool’s default' : seat.model_id,
          Machine: isLocal ? (machine?.name ?? machine?.hostname ?? 'removed') : 'this workspace’s server',
          Folder: isLocal ? seatFolder(seat) : null,
          Repository: seat.repo_url,
          Branch: seat.branch,
          'Pull request': seat.pr_url,
        };
        const lines = Object.entries(facts).flatMap(([what, value]) => (value ? `- **${what}:** ${value}` : []));
        note(call, lines.join('\n'));
      },
    },
  };
}
