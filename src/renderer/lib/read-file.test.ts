import { expect, test } from 'vitest';
import { readAsDataUrl } from './read-file';

test('a file that no request takes is refused unread', async () => {
  const film = new Blob([new Uint8Array(37 * 1024 * 1024)]);
  await expect(readAsDataUrl(film)).rejects.toThrow('That is too large to send.');
});
