// @vitest-environment jsdom
// biome-ignore-all lint/correctness/noNodejsModules: tests run in Node
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { act, render } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { createStore } from '../../lib/store';
import { RoomContext, useRoomContext } from './room-context';

const Part = () => useRoomContext().roomId;

test('a part that reads one field keeps nothing else of the room as it was', async () => {
  setFlagsFromString('--expose-gc');
  const collect: () => void = runInNewContext('gc');
  const withMessages = () => ({ roomId: 'r', messages: [{ id: 'm' }] });
  const { get: getView, set, subscribe } = createStore(withMessages());
  const former = new WeakRef(getView().messages);
  render(
    <RoomContext value={{ store: { getView, subscribe }, commands: {} } as never}>
      <Part />
    </RoomContext>,
  );
  act(() => set(withMessages()));
  await vi.waitFor(() => {
    collect();
    // The list itself in a failure would be held by that.
    expect(former.deref() === undefined).toBe(true);
  });
});
