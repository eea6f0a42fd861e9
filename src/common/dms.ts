import type { DirectMessage } from './room-events';

/** Somebody of the workspace, with what was written between them and the person. */
export interface DmConversation {
  userId: string;
  name: string;
  email: string;
  avatarUrl: string | null;
  unread: number;
  lastMessage?: DirectMessage;
}

export interface DmPage {
  /** Oldest first. */
  messages: DirectMessage[];
  hasMore: boolean;
}

export const MAX_DM_CHARS = 8000;
export const DM_TOO_LONG = 'A direct message takes 8,000 characters at most.';
