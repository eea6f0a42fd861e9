import { useState } from 'react';
import { failureText } from '../../../../lib/resource';

type ActionId = 'save' | 'test' | 'key' | 'token' | 'copy' | 'export' | 'migrate';

/** The buttons of the settings, which may work side by side and share one line for how the last one ended. */
export function useSettingsActions() {
  const [running, setRunning] = useState<ActionId[]>([]);
  const [message, setMessage] = useState<{ ok: boolean; text: string } | null>(null);

  /** Never rejects. A text that `work` answers is the message. */
  const act = async (id: ActionId, work: () => Promise<unknown>) => {
    setRunning((ids) => [...ids, id]);
    setMessage(null);
    try {
      const text = await work();
      if (typeof text === 'string') setMessage({ ok: true, text });
    } catch (failure) {
      setMessage({ ok: false, text: failureText(failure, 'Failed') });
    }
    setRunning((ids) => ids.toSpliced(ids.indexOf(id), 1));
  };
  return { act, message, isBusy: (id: ActionId) => running.includes(id) };
}

export type SettingsActions = ReturnType<typeof useSettingsActions>;
