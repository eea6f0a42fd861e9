/*
 * Gives forms two controlled fields for a memory's place: cards to pick a scope and a text field
 * for a repository's address. The caller holds both values. The cards work with string ids, so a
 * choice is turned into an id on the way in and looked up again on the way out.
 */
import type { MemoryScope } from '../../../common/memory';
import { InputField } from '../../kit/input-field';
import { RadioCards } from '../../kit/radio-cards';
import { ScopeDot } from './memory-badges';

/** A place where a memory can be written. A repository without `scopeId` is a new one. */
export interface ScopeChoice {
  scope: MemoryScope;
  scopeId?: string;
  label: string;
  hint?: string;
}

interface CardsProps {
  label: string;
  choices: readonly ScopeChoice[];
  chosen: ScopeChoice | null;
  onChange: (choice: ScopeChoice) => void;
}

/**
 * Label and hint don't count: `{ scope: 'repo', scopeId: 'r1' }` gives "repo:r1" and a choice
 * without an id gives "repo:". Two choices with the same pair would both lead to the first.
 */
export const idOf = ({ scope, scopeId = '' }: ScopeChoice) => `${scope}:${scopeId}`;

export const ScopeCards = ({ label, choices, chosen, onChange }: CardsProps) => (
  <RadioCards
    label={label}
    value={chosen && idOf(chosen)}
    onChange={(id) => onChange(choices.find((choice) => idOf(choice) === id)!)}
    options={choices.map((choice) => ({
      value: idOf(choice),
      description: choice.hint,
      label: (
        <>
          <ScopeDot scope={choice.scope} />
          <span className="truncate">{choice.label}</span>
        </>
      ),
    }))}
  />
);

export const RepositoryField = ({ value, onChange }: { value: string; onChange: (value: string) => void }) => (
  <InputField
    label="Repository"
    value={value}
    spellCheck={false}
    placeholder="https://github.com/org/repo"
    onChange={onChange}
  />
);
