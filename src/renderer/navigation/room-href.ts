export const roomHref = (roomId: string): string => `/room/${encodeURIComponent(roomId)}`;
