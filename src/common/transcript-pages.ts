import type { RoomAgent, RoomInfo } from './rooms';

/**
 * All that stands in a room between two times, both included. Pages begin where their messages say so, so that most stay
 * the same whatever comes after them.
 */
export interface TranscriptPage {
  from: number;
  until: number;
  /** Changes with the messages. */
  digest: string;
}

/** The newest of a room's transcript, for whoever copies it page by page. */
export interface TranscriptPages {
  room: RoomInfo & { agents: RoomAgent[] };
  /** Oldest first. */
  pages: TranscriptPage[];
  /** Nothing older stands on the server. */
  isWhole: boolean;
}
