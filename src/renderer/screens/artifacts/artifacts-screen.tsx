import { FileText, FolderOpen, Plus, Search, X } from 'lucide-react';
import { useState } from 'react';
import { fetchDocs } from '../../api/docs';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { EmptyHint } from '../../kit/empty-hint';
import { IconButton } from '../../kit/icon-button';
import { Input } from '../../kit/input';
import { PageHeader } from '../../kit/page-header';
import { Tabs } from '../../kit/tabs';
import { useResource } from '../../lib/resource';
import { useReadSearch, useRouter } from '../../navigation/router';
import { ArtifactsFrame, useArtifactsWorkspace } from './artifacts-frame';
import { DocList } from './doc-list';

type Tab = 'docs' | 'files';

export function ArtifactsScreen() {
  const { workspace, teamId, orgQuery } = useArtifactsWorkspace();
  const router = useRouter();
  const readSearch = useReadSearch();
  const [tab, setTab] = useState<Tab>(() => (readSearch().get('tab') === 'files' ? 'files' : 'docs'));
  const [search, setSearch] = useState('');
  const docs = useResource(`${workspace.scope} ${search}`, () => fetchDocs(teamId, search));

  const chooseTab = (next: Tab) => {
    setTab(next);
    const query = readSearch();
    query.set('tab', next);
    router.replace(`/artifacts?${query}`);
  };

  return (
    <ArtifactsFrame workspace={workspace}>
      <PageHeader
        title="Artifacts"
        description="Docs and files your team and agents create."
        actions={
          tab === 'docs' && (
            <ButtonLink href={`/artifacts/new${orgQuery}`} variant="primary" icon={Plus}>
              New doc
            </ButtonLink>
          )
        }
      />
      <div className="mb-4">
        <Tabs
          active={tab}
          onChange={chooseTab}
          tabs={[
            { id: 'docs', label: 'Docs', icon: FileText, count: docs.data?.length },
            { id: 'files', label: 'Files', icon: FolderOpen },
          ]}
        />
      </div>
      {tab === 'docs' ? (
        <>
          <SearchRow initial={search} onSearch={(text) => (text === search ? void docs.reload() : setSearch(text))} />
          <DocList docs={docs} isSearch={search !== ''} />
        </>
      ) : (
        <EmptyHint icon={FolderOpen} title="Files live in a room">
          Open a room and use its Artifacts panel to browse files agents produced.
        </EmptyHint>
      )}
    </ArtifactsFrame>
  );
}

/** Typing alone doesn't search. */
function SearchRow({ initial, onSearch }: { initial: string; onSearch: (text: string) => void }) {
  const [text, setText] = useState(initial);
  return (
    <form
      className="mb-4 flex gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        onSearch(text.trim());
      }}
    >
      <div className="relative flex-1">
        <Search size={14} strokeWidth={1.75} aria-hidden className="absolute top-2.25 left-2.5 text-muted" />
        <Input
          value={text}
          placeholder="Search docs…"
          aria-label="Search docs"
          onChange={(event) => setText(event.target.value)}
          className="px-8"
        />
        {text && (
          <IconButton
            icon={X}
            label="Clear search"
            size="sm"
            className="absolute top-0.5 right-0.5"
            onClick={() => {
              setText('');
              onSearch('');
            }}
          />
        )}
      </div>
      <Button type="submit">Search</Button>
    </form>
  );
}
