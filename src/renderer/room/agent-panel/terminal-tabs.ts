import { useEffect, useState } from 'react';
import { readStoredJson, writeStored } from '../../lib/page-storage';
import { MAX_TABS } from './terminal-keys';

export interface TerminalTab {
  id: string;
  label: string;
}

const MAX_LABEL = 80;

const numbered = (n: number): TerminalTab => ({ id: `t${n}`, label: `Terminal ${n}` });
const orDefault = (tabs: TerminalTab[]) => (tabs.length > 0 ? tabs : [numbered(1)]);

function validTabs(stored: unknown, idRule: RegExp): TerminalTab[] {
  const tabs = new Map<string, TerminalTab>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    const { id, label } = entry ?? {};
    if (typeof id === 'string' && idRule.test(id) && typeof label === 'string' && !tabs.has(id)) {
      tabs.set(id, { id, label });
    }
  }
  return orDefault([...tabs.values()]);
}

export const sandboxTabs = (stored: unknown): TerminalTab[] => validTabs(stored, /^[\w-]{1,40}$/);

export const machineTabs = (stored: unknown): TerminalTab[] =>
  validTabs(stored, /^t[1-9]\d{0,3}$/)
    .slice(0, MAX_TABS)
    .map(({ id, label }) => ({ id, label: label.slice(0, MAX_LABEL) }));

export function nextTab(tabs: TerminalTab[]): TerminalTab {
  let n = tabs.length + 1;
  while (tabs.some(({ id }) => id === `t${n}`)) n += 1;
  return numbered(n);
}

export interface TerminalTabs {
  tabs: TerminalTab[];
  activeId: string;
  select: (id: string) => void;
  add: () => void;
  remove: (id: string) => void;
}

/** The tabs that are stored under `key`, for a caller that is keyed by it. */
export function useTerminalTabs(key: string, read: (stored: unknown) => TerminalTab[]): TerminalTabs {
  const [tabs, setTabs] = useState(() => read(readStoredJson(key)));
  const [chosenId, select] = useState<string>();
  useEffect(() => writeStored(key, JSON.stringify(tabs)), [key, tabs]);
  return {
    tabs,
    activeId: (tabs.find(({ id }) => id === chosenId) ?? tabs[0]!).id,
    select,
    add() {
      const tab = nextTab(tabs);
      setTabs([...tabs, tab]);
      select(tab.id);
    },
    remove: (id) => setTabs(orDefault(tabs.filter((tab) => tab.id !== id))),
  };
}
