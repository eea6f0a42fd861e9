/** Outside apps whose actions the server offers to the agents of a room. */

export interface InstantApp {
  id: string;
  name: string;
  logoUrl: string | null;
}

export interface InstantTool {
  slug: string;
  priceLabel?: string;
  write?: boolean;
}

export interface RoomInstantState {
  /** Whether the workspace's policy lets rooms use hosted tools. */
  enabled: boolean;
  /** The apps that are on in the room. */
  toolkits: string[];
}
