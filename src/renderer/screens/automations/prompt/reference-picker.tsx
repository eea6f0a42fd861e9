import { BookOpen, FileText, type LucideIcon, X } from 'lucide-react';
import { useState } from 'react';
import { plainLetters } from '../../../../common/names';
import { fetchDocs } from '../../../api/docs';
import { fetchSkills } from '../../../api/skills';
import { IconButton } from '../../../kit/icon-button';
import { Input } from '../../../kit/input';
import { LongList } from '../../../kit/long-list';
import { Popover, useClosePopover } from '../../../kit/popover';
import { StatusLine } from '../../../kit/settings/status-line';
import { useResource } from '../../../lib/resource';
import { docInstruction, type Instruction, skillInstruction } from './prompt-references';

interface Entry {
  name: string;
  about?: string | null;
  instruction: Instruction;
}

type Kind = 'skill' | 'doc';

const SOURCES: Record<Kind, { title: string; icon: LucideIcon; load: (orgId?: string) => Promise<Entry[]> }> = {
  skill: {
    title: 'Skills',
    icon: BookOpen,
    load: async (org) =>
      (await fetchSkills({ org })).map((skill) => ({
        name: skill.name,
        about: skill.description,
        instruction: skillInstruction(skill),
      })),
  },
  doc: {
    title: 'Docs',
    icon: FileText,
    load: async (orgId) =>
      (await fetchDocs(orgId)).map((doc) => ({
        name: doc.title,
        about: doc.summary,
        instruction: docInstruction(doc),
      })),
  },
};

interface Props {
  kind: Kind;
  orgId?: string;
  onChoose: (instruction: Instruction) => void;
}

/** A toolbar button with its search among the workspace's skills or docs. The list is loaded at each opening. */
export function ReferencePicker(props: Props) {
  const [query, setQuery] = useState('');
  const { title, icon } = SOURCES[props.kind];
  return (
    <Popover
      role="dialog"
      label={title}
      className="relative w-80"
      trigger={<IconButton size="sm" icon={icon} label={`Add ${props.kind}`} />}
    >
      <Search {...props} query={query} onQuery={setQuery} />
    </Popover>
  );
}

function Search({ kind, orgId, onChoose, query, onQuery }: Props & { query: string; onQuery: (text: string) => void }) {
  const { title, load } = SOURCES[kind];
  const close = useClosePopover();
  const { data, error, loading } = useResource(orgId ?? '', () => load(orgId));
  const wanted = plainLetters(query.trim());
  const matches = (data ?? []).filter(({ name, about }) =>
    [name, about].some((text) => plainLetters(text ?? '').includes(wanted)),
  );
  return (
    <>
      <div className="flex flex-col gap-2 p-2">
        <div className="pr-7">
          <p className="text-ui font-medium text-ink">{title}</p>
          <p className="text-sm text-muted">The run reads it with plove_read_{kind}.</p>
        </div>
        <Input
          aria-label={`Search ${kind}s`}
          placeholder={`Search ${kind}s`}
          value={query}
          onChange={(event) => onQuery(event.target.value)}
        />
        <StatusLine error={error} />
        {!error && matches.length === 0 && (
          <p className="text-sm text-muted">{loading ? 'Loading…' : `No ${kind}s match.`}</p>
        )}
      </div>
      {matches.length > 0 && (
        <LongList
          role="group"
          aria-label={`Matching ${kind}s`}
          className="max-h-56"
          count={matches.length}
          rowHeight={(index) => (matches[index]!.about ? 44 : 32)}
          rowKey={(index) => matches[index]!.instruction.id}
        >
          {(index) => {
            const { name, about, instruction } = matches[index]!;
            return (
              <button
                type="button"
                onClick={() => {
                  close();
                  onChoose(instruction);
                }}
                className={`block w-full rounded-sm px-2 text-left -outline-offset-2 hover:bg-control ${about ? 'h-11' : 'h-8'}`}
              >
                <span className="block truncate text-ui text-ink">{name}</span>
                {about && <span className="block truncate text-sm text-muted">{about}</span>}
              </button>
            );
          }}
        </LongList>
      )}
      {/* Last in order, so that the focus starts in the search. */}
      <IconButton
        size="sm"
        icon={X}
        label={`Close ${title}`}
        tooltip=""
        onClick={close}
        className="absolute top-2 right-2"
      />
    </>
  );
}
