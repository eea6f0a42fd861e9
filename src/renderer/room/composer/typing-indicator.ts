import type { RoomAgent } from '../../../common/rooms';
import type { TypingEntry } from '../live/room-state';

/** "Ada is", "Ada and Bo are" or "Ada and 2 others are". */
export const andOthers = ([first, second, ...rest]: string[]) => {
  if (!second) return `${first} is`;
  return rest.length === 0 ? `${first} and ${second} are` : `${first} and ${rest.length + 1} others are`;
};

/** Who is writing to one agent; empty for nobody. */
export function formatTypingIndicator(names: readonly string[], agentLabel: string): string {
  const typing = names.map((name) => name.trim()).filter(Boolean);
  return typing.length === 0 ? '' : `${andOthers(typing)} typing to ${agentLabel.trim() || 'the agent'}…`;
}

/** Who is writing to any agent of the room. */
export function formatTypingIndicatorAll(
  typingByAgent: Readonly<Record<string, TypingEntry[]>>,
  agents: readonly Pick<RoomAgent, 'id' | 'label'>[],
): string {
  const entries = Object.entries(typingByAgent).flatMap(([agentId, typing]) => {
    const label = agents.find(({ id }) => id === agentId)?.label ?? 'agent';
    return typing.flatMap(({ name }) => (name.trim() ? [{ name: name.trim(), label }] : []));
  });
  const [first] = entries;
  if (!first) return '';
  if (entries.length === 1) return formatTypingIndicator([first.name], first.label);
  return `${andOthers([...new Set(entries.map(({ name }) => name))])} typing…`;
}
