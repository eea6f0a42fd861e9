import { API_BASE } from './platform';
import { apiJson, readErrorBody } from './request';
import { authHeaders } from './token';

export interface VoiceApprovalSettings {
  phoneE164: string;
  optIn: boolean;
  callingConfigured: boolean;
}

/** An accepted change may answer nothing at all: the callers load the profile again anyway. */
async function profileRequest(path: string, method: string, body?: object): Promise<object> {
  const answer = await fetch(`${API_BASE}/auth/profile${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', ...(await authHeaders()) },
    body: body && JSON.stringify(body),
  });
  const record = await readErrorBody(answer);
  if (!answer.ok) throw new Error(record.error || "Couldn't update your profile");
  return record;
}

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
