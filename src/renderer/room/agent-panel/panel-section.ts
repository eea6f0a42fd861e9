import { readStored, writeStored } from '../../lib/page-storage';

/** The tabs of the agent panel. */
export const SANDBOX_SECTIONS = [
  { id: 'git', label: 'Git' },
  { id: 'files', label: 'Files' },
  { id: 'terminal', label: 'Terminal' },
  { id: 'artifacts', label: 'Artifacts' },
] as const;

export type SandboxSection = (typeof SANDBOX_SECTIONS)[number]['id'];

export const isSandboxSection = (value: unknown): value is SandboxSection =>
  SANDBOX_SECTIONS.some(({ id }) => id === value);

export const SECTION_KEY = 'plove-agent-panel-section';
export const SECTION_EVENT = 'plove:agent-panel-section';

/** The tab that the panel opens on. */
export function readSection(): SandboxSection {
  const stored = readStored(SECTION_KEY);
  return isSandboxSection(stored) ? stored : 'git';
}

/** Turns every open agent panel to a tab, and those that open later. */
export function requestAgentPanelSection(section: SandboxSection): void {
  writeStored(SECTION_KEY, section);
  window.dispatchEvent(new CustomEvent(SECTION_EVENT, { detail: section }));
}
