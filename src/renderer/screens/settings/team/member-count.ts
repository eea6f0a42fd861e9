export const memberCount = (count: number): string => `${count} ${count === 1 ? 'member' : 'members'}`;
