import type { Space } from '../../../common/room-events';
import { readStored, writeStored } from '../../lib/page-storage';

/** The space that every room has. Posts that name no space belong to it. */
export const GENERAL_SPACE_ID = 'general';

export const GENERAL: Space = {
  id: GENERAL_SPACE_ID,
  name: 'general',
  isDefault: true,
  createdAt: 0,
  ambientVorn: false,
};

/** A room's spaces until they are known. */
export const GENERAL_ONLY: readonly Space[] = [GENERAL];

/** What a typed name becomes; "" when nothing of it can stay. */
export const normalizeSpaceName = (raw: string): string =>
  raw
    .trim()
    .toLowerCase()
    .replace(/^#+/, '')
    .replace(/[^a-z0-9_\-\s]/g, '')
    .replace(/[\s_]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40);

const activeKey = (roomId: string) => `plove-active-space:${roomId}`;

/** The space that was last chosen in the room. */
export const readActive = (roomId: string): string => readStored(activeKey(roomId)) || GENERAL_SPACE_ID;
export const writeActive = (roomId: string, spaceId: string): void => writeStored(activeKey(roomId), spaceId);
