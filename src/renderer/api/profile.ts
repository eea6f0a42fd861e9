import { type ApiRequest, apiFetch, apiJson, readErrorBody } from './request';

export interface VoiceApprovalSettings {
  phoneE164: string;
  optIn: boolean;
  callingConfigured: boolean;
}

/** An accepted change may answer nothing at all: the callers load the profile again anyway. */
const profileRequest = async (path: string, method: ApiRequest['method'], body?: object): Promise<object> =>
  readErrorBody(
    await apiFetch(`/auth/profile${path}`, {
      method,
      body,
      json: true,
      failure: 'quiet',
      fallback: "Couldn't update your profile",
    }),
  );

export const updateProfileName = (name: string) => profileRequest('', 'PATCH', { name });
export const uploadProfilePhoto = (dataUrl: string) => profileRequest('/avatar', 'PUT', { dataUrl });
export const removeProfilePhoto = () => profileRequest('/avatar', 'DELETE');

export const fetchVoiceApprovalSettings = () =>
  apiJson<VoiceApprovalSettings>('/auth/voice-approval', { fallback: 'Failed to load call settings' });

export const updateVoiceApprovalSettings = (data: { phoneE164: string; optIn: boolean }) =>
  apiJson<VoiceApprovalSettings>('/auth/voice-approval', {
    method: 'PUT',
    body: data,
    fallback: 'Failed to save call settings',
  });
