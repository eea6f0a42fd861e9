// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import oldDrafts from '../../../../test/fixtures/old-drafts.json';
import { installDesktop } from '../../testing/desktop';

installDesktop();
/** What the server knows, by the end of the address. */
const known: Record<string, unknown> = {
  '/rooms': [{ id: 'r', name: 'Room' }],
  '/machines': { machines: [] },
  '/agent-backends': {
    backends: [{ backend: 'cursor', label: 'Cursor', ready: true, defaultModel: 'auto', models: [] }],
  },
  '/connections': { org: [{ id: 'c', provider: 'github', label: '' }], personal: [] },
  '/trigger-types': { types: [{ slug: 'PR', name: 'Pull request', config: {}, payload: {} }] },
};
/** All else it answers when the test lets it. */
let answer: ((made: unknown) => void) | undefined;
const answerLater = () => new Promise<never>((resolve) => (answer = resolve as typeof answer));
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: async (path: string, { method = 'GET' } = {}) =>
    method === 'GET' ? (known[/\/[^/]*$/.exec(path.split('?')[0]!)![0]] ?? never()) : answerLater(),
}));
vi.mock('../../room/prompt/rich-text-field', () => import('../../testing/plain-text-field'));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'mia' }, isSignedIn: true }) }));

const no = () => {};
const never = () => new Promise<never>(no);
const noList = { data: [], loading: false, error: '', reload: never } as never;

interface Form {
  load: () => Promise<(workspace: string) => ReactNode>;
  /** What leads to its fields at each opening. */
  way?: string[];
  /** What adds more fields, and is chosen by that. */
  adds?: string[];
  /** Where no control of the page's own holds a choice. */
  choose?: () => void;
  /** What sends it. */
  submit?: string;
}

const FORMS: Record<string, Form> = {
  session: {
    submit: 'Create session',
    async load() {
      const { SessionComposeModal } = await import('../../screens/dashboard/session-compose-modal');
      return (id) => <SessionComposeModal startingWorkspace={id} workspaceName="" onClose={no} />;
    },
    // Its first list is that of the workspaces.
    choose: () => fireEvent.click(screen.getByRole('radio', { name: /^Private/ })),
  },
  issue: {
    submit: 'Create issue',
    async load() {
      const { IssueComposeModal } = await import('../../screens/issues/compose/issue-compose-modal');
      return (id) => <IssueComposeModal orgId={id} workspaceName="" onClose={no} onCreated={no} />;
    },
    choose() {
      press('Todo');
      press('Draft · do not queue');
    },
  },
  'Linear import': {
    submit: 'Import',
    async load() {
      const { IssueImportLinearModal } = await import('../../screens/issues/linear-import/issue-import-linear-modal');
      return (id) => <IssueImportLinearModal orgId={id} workspaceName="" onClose={no} onImported={no} />;
    },
  },
  swarm: {
    submit: 'Launch swarm',
    async load() {
      const { SwarmComposeModal } = await import('../../screens/swarms/compose/swarm-compose-modal');
      return (id) => <SwarmComposeModal orgId={id} workspaceName="" onClose={no} onCreated={no} />;
    },
  },
  machine: {
    async load() {
      const { AddMachineDialog } = await import('../../screens/machines/add/add-machine-dialog');
      return (id) => <AddMachineDialog orgId={id} orgName={null} canAddTeam onClose={no} onChanged={no} />;
    },
    way: ['Your server or VM'],
  },
  automation: {
    submit: 'Create automation',
    async load() {
      const { AutomationCreateForm } = await import('../../screens/automations/create/automation-create-form');
      return (id) => <AutomationCreateForm scope={id} orgId={id} onCancel={no} onCreated={no} />;
    },
    way: ['Limits and tool access'],
    adds: ['Notify people', 'Post in Space as Ardix'],
  },
  skill: {
    submit: 'Create skill',
    async load() {
      const { SkillEditor } = await import('../../screens/skills/editor/skill-editor');
      return (id) => <SkillEditor org={id} />;
    },
  },
  rule: {
    submit: 'Create rule',
    async load() {
      const { EventNotificationRuleForm } = await import('../../screens/integrations/notifications/rule-form');
      return (id) => <EventNotificationRuleForm orgId={id} rooms={noList} onClose={no} onChanged={no} />;
    },
    way: ['Filters and advanced settings'],
    adds: ['Notify people', 'Post in Space as Ardix'],
  },
  agent: {
    async load() {
      const { AddAgentForm } = await import('../../room/setup/add-agent-form');
      return (id) => <AddAgentForm roomId={id} orgId="team" amHost onCreated={no} onCancel={no} />;
    },
  },
  doc: {
    submit: 'Create doc',
    async load() {
      const { DocCreateScreen } = await import('../../screens/artifacts/doc-create-screen');
      return () => <DocCreateScreen />;
    },
  },
  memory: {
    submit: 'Save memory',
    async load() {
      const { MemoryEditor } = await import('../memory/memory-editor');
      const { newPlace } = await import('../../state/drafts');
      const given = {
        create: answerLater,
        update: never,
        load: never,
        show: no,
        onClose: no,
        scopes: [],
        canManage: true,
      };
      return (id) => <MemoryEditor open place={`${newPlace('memory', id)}:`} {...given} />;
    },
  },
};

const all = <E extends HTMLElement = HTMLInputElement>(selector: string) => [...document.querySelectorAll<E>(selector)];
const press = (name: string) => {
  const buttons = all('button, [role^=menuitem]');
  fireEvent.click(buttons.find(({ textContent }) => textContent.includes(name))!);
};
const nameOf = (field: HTMLInputElement) => field.labels?.[0]?.textContent || field.ariaLabel || field.textContent;
const texts = () =>
  all('input:not([type]), input[type=time], textarea').filter((field) => !nameOf(field)!.startsWith('Search'));
/** A single word, or what the field takes for one. */
const wordFor = (field: HTMLInputElement) =>
  field.type === 'time'
    ? '10:30'
    : field.inputMode
      ? '7'
      : nameOf(field)!.includes('JSON')
        ? JSON.stringify({ label: 'Word' }, null, 2)
        : 'Word';

/** Each has a memory of its own, as windows have; the storage is shared. */
async function openWindow({ load, way = [] }: Form) {
  vi.resetModules();
  const { TabNavContext } = await import('../../api/tab-nav');
  const { writeSelectedWorkspace } = await import('../../api/workspace-scope');
  const form = await load();
  (await import('../../state/stored-drafts')).recoverDrafts();
  return async (workspace: string) => {
    const cancel = screen.queryByText('Cancel');
    if (cancel) fireEvent.click(cancel);
    cleanup();
    writeSelectedWorkspace(workspace);
    const tab = { tabId: 'tab', search: `?org=${workspace}`, navigate: no } as never;
    await act(async () => render(<TabNavContext value={tab}>{form(workspace)}</TabNavContext>));
    way.forEach(press);
  };
}

/** What stands in the form. */
const shown = () =>
  all('input:not([type=file]), textarea, select, [aria-pressed], [aria-haspopup]')
    .map((field) => {
      const isTick = /radio|checkbox/.test(field.type);
      return `${nameOf(field)}: ${isTick ? field.checked : field.value || field.ariaPressed}`;
    })
    .filter((each) => !each.startsWith('Workspace: '));

/** Another choice than the form begins with. */
function choose(): void {
  const list = all<HTMLSelectElement>('select:enabled').find(({ options }) => options.length > 1);
  const other = list && [...list.options].find(({ selected, disabled }) => !selected && !disabled);
  if (list) fireEvent.change(list, { target: { value: other!.value } });
  else fireEvent.click(all('[type=checkbox], [aria-pressed=false]')[0]!);
}

beforeEach(() => {
  vi.stubGlobal('fetch', never);
  localStorage.clear();
});
afterEach(cleanup);

test.each(Object.entries(FORMS))(
  'in a new %s one finds each typed word again with what was chosen for it, and no choice without a word',
  async (name, form) => {
    const [open, second] = [await openWindow(form), await openWindow(form)];
    const begin = async (workspace: string) => {
      await open(workspace);
      form.adds?.forEach(press);
    };
    await open('blank');
    const blank = shown();
    await begin('choice');
    (form.choose ?? choose)();
    expect(shown()).not.toEqual(blank);

    await second('text 0');
    const begun = new Map<string, string[]>([['choice', blank]]);
    for (let at = 0; at === 0 || at < texts().length; at++) {
      await begin(`text ${at}`);
      expect(shown()).not.toContain('Word');
      (form.choose ?? choose)();
      const field = texts()[at]!;
      fireEvent.change(field, { target: { value: wordFor(field) } });
      begun.set(`text ${at}`, shown());
    }
    dispatchEvent(new Event('blur'));
    for (const key of Object.keys(localStorage)) dispatchEvent(new StorageEvent('storage', { key }));
    const restarted = await openWindow(form);
    for (const [workspace, found] of begun) {
      // Whatever its other fields, the first one tells whether a window knows what was stored.
      const windows = /choice|0/.test(workspace) ? [open, second, restarted] : [restarted];
      for (const window of windows) {
        await window(workspace);
        expect(shown(), workspace).toEqual(found);
        expect(screen.queryByText('Discard') !== null, workspace).toBe(workspace !== 'choice');
        // The next Enter would throw it away.
        expect(document.activeElement?.textContent, workspace).not.toBe('Discard');
      }
    }

    // Earlier versions stored the same, some of it elsewhere.
    for (const version of Object.values<Record<string, Record<string, string[]>>>(oldDrafts)) {
      localStorage.clear();
      localStorage.setItem('plove:selectedWorkspace', 'text 0');
      const stored = Object.entries(version[name]!);
      for (const [, [place, record]] of stored) localStorage.setItem(place!, record!);
      const updated = await openWindow(form);
      for (const [workspace] of stored) {
        await updated(workspace);
        expect(shown(), workspace).toEqual(begun.get(workspace));
      }
    }
  },
);

const { agent: _inRoom, ...inWorkspace } = FORMS;
test.each(Object.entries(inWorkspace))(
  'a new %s that was begun is found in its workspace, by whichever name, and in no other',
  async (_, form) => {
    const openForm = await openWindow(form);
    const open = async (workspace: string) => {
      await openForm(workspace);
      return texts()[0]!.value;
    };
    const write = (value: string) => fireEvent.change(texts()[0]!, { target: { value } });
    expect(await open('pers_1')).toBe('');
    write('Private');
    expect(await open('team')).toBe('');
    write('Ours');
    expect([await open('personal'), await open('team')]).toEqual(['Private', 'Ours']);
    // Nothing is left of one that was given up.
    write('');
    expect([await open('team'), await open('pers_1')]).toEqual(['', 'Private']);
    dispatchEvent(new Event('blur'));
    expect(JSON.stringify({ ...localStorage })).not.toContain(':new:team');
  },
);

const MADE = {
  ...{ id: 'made', created: [{}], skipped: [], errors: [], swarm: {}, doc: {}, memory: {} },
  skill: { name: '', description: '', visibility: 'private', tags: [] },
};

test.each(Object.entries(FORMS).filter(([, { submit }]) => submit))(
  'a new %s leaves nothing for the next one, also when its writer was gone before the server answered',
  async (_, form) => {
    known['/repos'] = { repositories: [{ url: 'https://github.com/a/b', fullName: 'a/b' }] };
    onTestFinished(() => void delete known['/repos']);
    const open = await openWindow(form);
    await open('team');
    const blank = shown();
    form.adds?.forEach(press);
    (form.choose ?? choose)();
    for (const field of texts()) {
      const word = wordFor(field);
      fireEvent.change(field, { target: { value: word === 'Word' ? 'Word '.repeat(9) : word } });
    }
    answer = undefined;
    await act(async () => press(form.submit!));
    await vi.waitFor(() => expect(answer).toBeDefined());
    cleanup();
    await act(async () => answer!(MADE));
    await open('team');
    expect(shown()).toEqual(blank);
    await (await openWindow(form))('team');
    expect(shown()).toEqual(blank);
  },
);
