// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import { testMachine } from '../../testing/machine';

installDesktop();
const { MachinePicker } = await import('./machine-picker');
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const claude = [{ id: 'claude' as const, label: 'Claude Code', installed: true }];

it('starts on the room’s machine and moves on when that one can’t do the work any more', () => {
  const onChange = vi.fn();
  const studio = testMachine('studio');
  const laptop = testMachine('laptop');
  const picker = (value: string | null, machines = [laptop, studio]) => (
    <MachinePicker machines={machines} backend="codex" value={value} onChange={onChange} preferred="studio" />
  );
  const { rerender } = render(picker(null));
  expect(onChange).toHaveBeenLastCalledWith('studio');
  rerender(picker('studio'));
  rerender(picker('studio', [laptop, { ...studio, agents: claude }]));
  expect(onChange).toHaveBeenLastCalledWith('laptop');
  rerender(
    picker('laptop', [
      { ...laptop, online: false },
      { ...studio, agents: claude },
    ]),
  );
  expect(onChange).toHaveBeenLastCalledWith(null);
  expect(onChange).toHaveBeenCalledTimes(3);
});

it('tells what is in the way, and lets only usable machines be chosen', () => {
  const onChange = vi.fn();
  const machines = [
    testMachine('team', { kind: 'team', orgId: 'org_a' }),
    testMachine('studio', { agents: claude }),
    testMachine('laptop'),
    testMachine('attic', {
      agents: [{ id: 'codex', label: 'Codex', installed: true, version: '0.140.0', tooOld: 'to ask', update: 'x' }],
    }),
  ];
  render(<MachinePicker machines={machines} backend="codex" value="laptop" onChange={onChange} orgId="org_a" />);
  expect(screen.getByText(/^curl .*codex.* \| sh$/).parentElement!.textContent).toMatch(
    /^Codex isn't installed here\. Run curl/,
  );
  const radios = screen.getAllByRole<HTMLInputElement>('radio');
  expect(screen.getByText('Codex 0.140 is too old to ask for approval. Run')).toBeTruthy();
  expect(radios.map(({ disabled }) => disabled)).toEqual([true, false, false, false]);
  fireEvent.click(radios[3]!);
  expect(onChange.mock.calls).toEqual([['team']]);
  expect(localStorage.getItem('nuvra:last-machine')).toBe('team');
});
