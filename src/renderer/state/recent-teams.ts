/** The rooms that this person opened last, newest first; people know rooms as teams too. */
const KEY = 'plove:recentTeams';
const MAX = 30;

export function readRecentTeams(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

function write(roomIds: string[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(roomIds.slice(0, MAX)));
  } catch {
    // The list only helps to find rooms sooner.
  }
}

export function rememberTeam(roomId: string): void {
  if (roomId) write([roomId, ...readRecentTeams().filter((id) => id !== roomId)]);
}

export const forgetTeam = (roomId: string): void => write(readRecentTeams().filter((id) => id !== roomId));
