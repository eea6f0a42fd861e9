// @vitest-environment jsdom

import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Skill, SkillImportPreview } from '../../../common/skills';
import { installDesktop } from '../../testing/desktop';
import { stubResizeObserver } from '../../testing/resize-observer';

// Runs before the screens are loaded by the dynamic imports below. Static imports would be
// evaluated ahead of this call.
installDesktop();
// Without a factory the module's functions become mocks, which each test can give its own answers.
vi.mock('../../api/skills');
// Never settles, so the screens run with the workspaces still loading, and the one in use comes
// from the address or from `switchTo`.
vi.mock('../../api/orgs', () => ({ fetchOrgs: () => new Promise(() => {}) }));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));
// Any file reads as the same short data URL, so the tests can pass plain objects in place of real
// files.
vi.mock('../../lib/read-file', () => ({ readAsDataUrl: async () => 'data:,zip' }));
stubResizeObserver();

/**
 * Imported after the stubs above are in place. `vi.mocked` only adds the mock types.
 */
const api = vi.mocked(await import('../../api/skills'));
const { TabNavContext } = await import('../../api/tab-nav');
const { broadcastScope } = await import('../../state/scope-handlers');
const { SkillCreateScreen } = await import('./skill-create-screen');
const { SkillDetailScreen } = await import('./skill-detail-screen');
const { SkillsScreen } = await import('./skills-screen');

/**
 * Holds just the fields that the tests need, hence the cast. The tag `Style` appears in no other
 * field, which lets a search prove that tags are looked at.
 */
const SKILL = {
  id: 's1',
  name: 'Rules',
  description: '',
  visibility: 'workspace',
  tags: ['Style'],
  fileCount: 1,
  canManage: true,
  files: [{ path: 'SKILL.md', content: 'Stored' }],
} as Skill;
const PREVIEW = {
  id: 'p1',
  name: 'Found',
  description: '',
  tags: ['a'],
  files: [],
  warnings: [],
} as unknown as SkillImportPreview;
const navigate = vi.fn();

beforeEach(() => {
  // Also removes answers left over from an earlier test, so the defaults have to be set after it.
  // `fetchOrgs` and `useAuth` are plain functions and keep their behaviour.
  vi.resetAllMocks();
  api.fetchSkill.mockResolvedValue(SKILL);
  api.fetchSkills.mockResolvedValue([SKILL]);
  api.fetchSkillCatalog.mockResolvedValue({ categories: [], publishers: [] });
});
afterEach(cleanup);

// Every answer is a settled promise, so each step ends with the screen at rest.
const step = (work: () => unknown) => act(async () => void work());
/**
 * Supplies the route that the screens read: the workspace `team` from the search and the skill
 * `s1` from the parameters. Since `navigate` is a mock, going to another page does not render it.
 */
function show(page: ReactNode) {
  const nav = { tabId: 't', pathname: '/skills', search: '?org=team', params: { id: 's1' }, navigate };
  return step(() => render(<TabNavContext value={nav as never}>{page}</TabNavContext>));
}
/**
 * A name given as a string must match in full, so `Delete` does not find `Confirm delete`.
 */
const press = (name: string, role = 'button') => step(() => fireEvent.click(screen.getByRole(role, { name })));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
/**
 * Replaces the whole value of the field and does not append to it.
 */
const type = (label: string, value: string) => step(() => fireEvent.change(field(label), { target: { value } }));
const switchTo = (org: string) => step(() => broadcastScope(org));
const alert = () => screen.queryByRole('alert')?.textContent;

/**
 * A promise that the test settles when it likes, which leaves time to act while a request is under
 * way. The executor runs at once, so `resolve` is set before `answer` can be called.
 */
function pending<T>() {
  let resolve!: (value: T) => void;
  const promise = new Promise<T>((done) => {
    resolve = done;
  });
  return { promise, answer: (value: T) => step(() => resolve(value)) };
}

// The search text has to outlive both the switch and the failed load, so it cannot belong to the
// list that was replaced.
test('another workspace shows none of the former cards, a failed load only its sentence, and the search stays', async () => {
  await show(<SkillsScreen />);
  await type('Search skills', 'style');
  expect(screen.getByRole('link', { name: /Rules/ }).getAttribute('href')).toBe('/skills/s1?org=team');
  // Fails a single load, the one caused by the switch; the retry gets the default answer again.
  api.fetchSkills.mockRejectedValueOnce(new Error('No luck.'));
  await switchTo('other');
  expect(alert()).toContain('No luck.');
  // Neither old cards nor an empty hint may show, because a failed load does not mean that there
  // are no skills.
  expect(screen.queryByText(/Rules|No skills/)).toBeNull();
  await press('Try again');
  expect(field('Search skills').value).toBe('style');
  // The id is not among the searched texts, so this matches nothing.
  await type('Search skills', 's1');
  screen.getByText('No skills match');
});

// The first switch finds the draft unchanged, so the skill loads again from `second` and the armed
// deletion is called off. After the edits, the switch to `third` must not redirect the save.
test('a changed draft stays in its workspace, an unchanged one follows the switch and is disarmed', async () => {
  await show(<SkillDetailScreen />);
  await press('Delete');
  await switchTo('second');
  expect(api.fetchSkill).toHaveBeenLastCalledWith('s1', 'second');
  expect(screen.queryByText('Confirm delete')).toBeNull();

  await type('Skill name', ' Changed ');
  await press('Edit details');
  await type('Tags', ' a,, b ,');
  await switchTo('third');
  api.updateSkill.mockRejectedValue(new Error('Refused.'));
  await press('Save');
  // Name and tags are trimmed and empty tags dropped on their way out: ` a,, b ,` becomes `a` and
  // `b`.
  expect(api.updateSkill.mock.calls).toMatchObject([['s1', 'second', { name: 'Changed', tags: ['a', 'b'] }]]);
  // After a refusal the field still holds the text as typed, blanks included.
  expect([alert(), field('Skill name').value]).toEqual(['Refused.', ' Changed ']);
});

test('whoever writes a new skill keeps the keys when its workspace changes under their hands', async () => {
  await show(<SkillCreateScreen />);
  const content = field('SKILL.md content');
  content.focus();
  await switchTo('other');
  // Compares the element itself: an editor mounted anew would have a different one, and the focus
  // would be lost.
  expect(document.activeElement).toBe(content);
});

// The first answer arrives after more has been typed and must not overwrite it. During the second
// save nothing is typed, so the stored name replaces the draft and the trailing blank disappears.
test('what is typed during a save stays; else the answer becomes the draft', async () => {
  await show(<SkillDetailScreen />);
  const save = pending<Skill>();
  api.updateSkill.mockReturnValue(save.promise);
  await type('Skill name', 'Sent ');
  await press('Save');
  await type('Skill name', 'Sent and more ');
  await save.answer({ ...SKILL, name: 'Sent' });
  expect(field('Skill name').value).toBe('Sent and more ');
  api.updateSkill.mockResolvedValue({ ...SKILL, name: 'Sent and more' });
  await press('Save');
  expect(field('Skill name').value).toBe('Sent and more');
});

// The draft was begun in `team`, so the switch before saving changes neither where it is created
// nor the address that follows.
test('what is typed while a skill is created reaches its own page, and stays there until it is discarded', async () => {
  await show(<SkillCreateScreen />);
  const save = pending<Skill>();
  api.createSkill.mockReturnValue(save.promise);
  await type('Skill name', 'Rules');
  await switchTo('other');
  await press('Create skill');
  await type('SKILL.md content', 'Typed on');
  await save.answer(SKILL);
  expect(navigate).toHaveBeenCalledWith('/skills/s1?org=team');
  // Stands in for the navigation: the create screen is unmounted and the detail screen mounted.
  // The typed text must therefore be kept outside both.
  cleanup();
  await show(<SkillDetailScreen />);
  await press('Contents · 1', 'tab');
  expect(field('SKILL.md content').value).toBe('Typed on');
  await press('Discard');
  // Discarding falls back to the content that the server returned.
  expect(field('SKILL.md content').value).toBe('Stored');
});

test('a refused path stays for another try, and removing the last file selects the one before', async () => {
  await show(<SkillCreateScreen />);
  await press('Add file');
  // The form stays open between the tries. `./SKILL.md` is the existing file once normalised, a
  // path with `..` is refused, and backslashes turn into slashes.
  for (const [path, sentence] of [
    ['./SKILL.md', 'A file with that path already exists'],
    ['a/../b.md', 'Invalid skill file path: a/../b.md'],
    ['a\\b\\c.md', undefined],
  ]) {
    await type('Path of the new file', path!);
    await press('Add');
    expect(alert()).toBe(sentence);
  }
  expect(field('a/b/c.md content').value).toBe('# a/b/c.md\n');
  // The focus moves to the new file's content, and after its removal to the file selected instead,
  // so the keyboard user is not left without a place.
  expect(document.activeElement).toBe(field('a/b/c.md content'));
  await press('Remove a/b/c.md');
  expect(field('SKILL.md content').value).toMatch(/^# New skill/);
  expect(document.activeElement).toBe(field('SKILL.md content'));
  // With one file left there is nothing to remove it with.
  expect(screen.queryByRole('button', { name: /^Remove/ })).toBeNull();
});

test('deleting takes two presses, and stays armed after a failure', async () => {
  await show(<SkillDetailScreen />);
  await press('Delete');
  expect(api.deleteSkill).not.toHaveBeenCalled();
  api.deleteSkill.mockRejectedValueOnce(new Error('Not now.'));
  await press('Confirm delete');
  expect(alert()).toBe('Not now.');
  // A single press is enough here, because the failure did not disarm the button. It leads to the
  // list of the same workspace.
  await press('Confirm delete');
  expect(navigate).toHaveBeenCalledWith('/skills?org=team');
});

// Follows one dialog through a preview, a refused import, a switch of workspace and a second
// opening, so each part relies on the state left by the one before.
test('the import dialog keeps its fields through refusals, and only its mode from one opening to the next', async () => {
  await show(<SkillsScreen />);
  await press('Import');
  await type('Repository or skill URL', 'github.com/a/b');
  const preview = pending<SkillImportPreview>();
  api.previewGithubSkillImport.mockReturnValue(preview.promise);
  await press('Preview import');
  // Escape must not close the dialog while the preview is pending; otherwise the fields filled in
  // below would not be there.
  await step(() => fireEvent.keyDown(document.activeElement!, { key: 'Escape' }));
  await preview.answer(PREVIEW);

  await type('Name', 'Mine');
  await type('Visibility', 'public');
  api.commitSkillImport.mockRejectedValue(new Error('Expired.'));
  await press('Import skill');
  // `toEqual` ignores undefined properties, so the category that was left empty need not be
  // listed.
  expect(api.commitSkillImport.mock.calls).toEqual([
    [{ previewId: 'p1', org: 'team', name: 'Mine', description: '', tags: ['a'], visibility: 'public' }],
  ]);
  expect([alert(), field('Name').value]).toEqual(['Expired.', 'Mine']);
  await press('Back');
  // The mock returns the promise that is already settled, so this preview arrives at once. It
  // starts from fresh values, which is why visibility is private again and the old error is gone.
  await press('Preview import');
  expect([alert(), field('Visibility').value]).toEqual([undefined, 'private']);
  await switchTo('other');
  // The switch drops the preview and returns to the source step, with its URL untouched.
  expect(field('Repository or skill URL').value).toBe('github.com/a/b');

  await press('Upload ZIP');
  // Name and size are all that the dialog reads from the file itself, as the reading is mocked.
  const choose = (size: number) =>
    step(() =>
      fireEvent.change(document.querySelector('[type=file]')!, { target: { files: [{ name: 'a.zip', size }] } }),
    );
  // One byte above the limit of 8,388,608 is refused, and the limit itself is accepted below.
  await choose(8 * 1024 * 1024 + 1);
  expect(alert()).toBe('That archive is too large (max 8MB).');
  await choose(8 * 1024 * 1024);
  screen.getByText('a.zip');
  await press('Cancel');
  await press('Import');
  // The dialog opens in upload mode again, but without the archive chosen before.
  screen.getByText('Choose a skill ZIP');
});

// A text area gives its value with plain line feeds, so the stored style has to be restored on
// saving, for the added line as well.
test('an edited file keeps its Windows line ends', async () => {
  api.fetchSkill.mockResolvedValue({ ...SKILL, files: [{ path: 'SKILL.md', content: 'One\r\n' }] });
  api.updateSkill.mockResolvedValue(SKILL);
  await show(<SkillDetailScreen />);
  await press('Contents · 1', 'tab');
  await type('SKILL.md content', 'One\nTwo\n');
  await press('Save');
  expect(api.updateSkill.mock.calls[0]![2].files).toEqual([{ path: 'SKILL.md', content: 'One\r\nTwo\r\n' }]);
});
