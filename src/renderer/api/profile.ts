import type { accountEndpoints } from '../../common/api/accounts';
import { client } from './client';

const call = client<typeof accountEndpoints>();

const PROFILE = { json: true, failure: 'quiet', fallback: "Couldn't update your profile" } as const;

export const updateProfileName = (name: string) => call('PATCH /auth/profile', { body: { name }, ...PROFILE });
export const uploadProfilePhoto = (dataUrl: string) =>
  call('PUT /auth/profile/avatar', { body: { dataUrl }, ...PROFILE });
export const removeProfilePhoto = () => call('DELETE /auth/profile/avatar', PROFILE);

export const fetchVoiceApprovalSettings = () =>
  call('GET /auth/voice-approval', { fallback: 'Failed to load call settings' });

export const updateVoiceApprovalSettings = (body: { phoneE164: string; optIn: boolean }) =>
  call('PUT /auth/voice-approval', { body, fallback: 'Failed to save call settings' });
