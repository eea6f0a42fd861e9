import { FileText, FolderOpen, Plus } from 'lucide-react';
import { useState } from 'react';
import { fetchDoc, fetchDocs } from '../../api/docs';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { EmptyHint } from '../../kit/empty-hint';
import { Form } from '../../kit/form';
import { PageHeader } from '../../kit/page-header';
import { SearchInput } from '../../kit/search-input';
import { Tabs } from '../../kit/tabs';
import { useResource } from '../../lib/resource';
import { useReadSearch, useRouter } from '../../navigation/router';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { ArtifactsFrame, useArtifactsWorkspace } from './artifacts-frame';
import { DocList } from './doc-list';

type Tab = 'docs' | 'files';

const POLL_MS = 5000;

export function ArtifactsScreen() {
  const { workspace, teamId, orgQuery } = useArtifactsWorkspace();
  const router = useRouter();
  const readSearch = useReadSearch();
  const [tab, setTab] = useState<Tab>(() => (readSearch().get('tab') === 'files' ? 'files' : 'docs'));
  const [search, setSearch] = useState('');
  const docs = useResource(`${workspace.scope} ${search}`, () => fetchDocs(teamId, search), { every: POLL_MS });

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
          <LeftInList kind="doc" listed={docs.data} ask={fetchDoc} />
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
    <Form className="mb-4 flex gap-2" onSubmit={() => onSearch(text.trim())}>
      <SearchInput
        label="Search docs"
        placeholder="Search docs…"
        value={text}
        onChange={setText}
        onClear={() => onSearch('')}
      />
      <Button type="submit">Search</Button>
    </Form>
  );
}
