import type { spaceEndpoints } from '../../common/api/spaces';
import { client } from './client';

const call = client<typeof spaceEndpoints>();

export const fetchSpaces = async (roomId: string) =>
  (await call('GET /rooms/:roomId/spaces', { params: { roomId }, fallback: 'Failed to load spaces' })).spaces;

export const createSpace = (roomId: string, name: string) =>
  call('POST /rooms/:roomId/spaces', {
    once: true,
    params: { roomId },
    body: { name },
    fallback: 'Failed to create space',
  }).then(({ space }) => space);

const patchSpace = async (
  roomId: string,
  spaceId: string,
  body: { name?: string; ambientVorn?: boolean },
  fallback: string,
) => (await call('PATCH /rooms/:roomId/spaces/:spaceId', { params: { roomId, spaceId }, body, fallback })).space;

export const renameSpace = (roomId: string, spaceId: string, name: string) =>
  patchSpace(roomId, spaceId, { name }, 'Failed to rename space');

export const setSpaceAmbientVorn = (roomId: string, spaceId: string, ambientVorn: boolean) =>
  patchSpace(roomId, spaceId, { ambientVorn }, 'Failed to update space');

export const archiveSpace = (roomId: string, spaceId: string) =>
  call('DELETE /rooms/:roomId/spaces/:spaceId', { params: { roomId, spaceId }, fallback: 'Failed to remove space' });
