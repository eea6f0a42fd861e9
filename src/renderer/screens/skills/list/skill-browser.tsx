/*
 * Shows a workspace's skills as cards, along with the tabs, search, sorting and filters that
 * narrow them down. It holds no view state: each control reports a partial change through
 * `onChange`, and the new `view` comes back as a prop. Counts are worked out from the full list,
 * while `SkillGrid` sorts and filters the cards by itself, so typing in the search box does not
 * wait for them.
 */
import { BookOpen, X } from 'lucide-react';
import { useDeferredValue, useMemo } from 'react';
import { type Skill, type SkillCatalog, skillMatches } from '../../../../common/skills';
import { Button } from '../../../kit/button';
import { Choice } from '../../../kit/choice';
import { EmptyHint } from '../../../kit/empty-hint';
import { FilterChoices } from '../../../kit/filter-choices';
import { Label } from '../../../kit/label';
import { PageGrid } from '../../../kit/page-grid';
import { SearchInput } from '../../../kit/search-input';
import { Skeleton } from '../../../kit/skeleton';
import { Tabs } from '../../../kit/tabs';
import { PublisherMark } from '../../../widgets/skills/skill-badges';
import { CARD_HEIGHT, SkillCard } from './skill-card';
import { SKILL_SORTS, SKILL_TABS, type SkillView, skillMatchesTab, sortSkills, withCounts } from './skill-view';

interface Props {
  org: string;
  /** Null while they load. */
  skills: Skill[] | null;
  /**
   * While this is null there are no companies or categories to choose from, but the skills can
   * already show.
   */
  catalog: SkillCatalog | null;
  view: SkillView;
  onChange: (change: Partial<SkillView>) => void;
}

/** The counts are over the whole list, whatever is searched for. */
function countChoices(skills: Skill[], catalog: SkillCatalog | null) {
  // The tabs overlap: a public skill of one's own counts under both All and Mine. A skill without
  // a category counts towards the total but towards no category, so the categories may add up to
  // less than the total.
  return {
    total: skills.length,
    tabs: SKILL_TABS.map((tab) => ({ ...tab, count: skills.filter((skill) => skillMatchesTab(skill, tab.id)).length })),
    categories: withCounts(catalog?.categories ?? [], skills, ({ categoryId }) => categoryId),
    companies: withCounts(catalog?.publishers ?? [], skills, ({ publisher }) => publisher?.id).map((publisher) => ({
      ...publisher,
      mark: <PublisherMark publisher={publisher} size={20} className="-ml-1" />,
    })),
  };
}

/** The cards of a workspace's skills with everything that narrows them down. */
export function SkillBrowser({ org, skills, catalog, view, onChange }: Props) {
  // Depends on the list and the catalog but not on `view`, so typing or choosing a filter does not
  // count again. The dependency is `skills` itself, because the fallback array is a new one on
  // each render.
  const { total, tabs, categories, companies } = useMemo(() => countChoices(skills ?? [], catalog), [skills, catalog]);
  // Categories without skills are left out, except the chosen one: it must stay visible while it
  // filters the list, even if its last skill has gone.
  const listed = categories.filter(({ id, count }) => count > 0 || id === view.categoryId);
  // Shared by two pickers that are both in the tree: rows in the side column when the container is
  // wide, chips above the cards when it is narrow. Styles show one of them at a time.
  const byCategory = {
    label: 'Categories',
    chosen: view.categoryId,
    onChoose: (categoryId: string) => onChange({ categoryId }),
  };
  // Tab, search and sorting do not count as filters here, and `clearFilters` leaves them as they
  // are.
  const isFiltered = Boolean(view.categoryId || view.publisherId);
  const clearFilters = () => onChange({ categoryId: '', publisherId: '' });

  // Null skills draw placeholders, whereas an empty list goes to `SkillGrid`, which explains why
  // it is empty.
  return (
    <>
      {companies.length > 0 && (
        <section className="mb-4">
          <Label className="mb-2">Browse by company</Label>
          <FilterChoices
            label="Companies"
            look="chips"
            choices={[{ id: '', name: 'All companies', count: total }, ...companies]}
            chosen={view.publisherId}
            onChoose={(publisherId) => onChange({ publisherId })}
            className="max-h-20 overflow-y-auto"
          />
        </section>
      )}
      <Tabs label="Skills" tabs={tabs} active={view.tab} onChange={(tab) => onChange({ tab })} />
      <div className="mt-4 flex items-start gap-6">
        <aside className="sticky top-4 hidden w-44 shrink-0 @3xl:block">
          <Label className="p-2">Categories</Label>
          <FilterChoices
            {...byCategory}
            look="rows"
            choices={[{ id: '', name: 'All categories', count: total }, ...listed]}
          />
          {isFiltered && (
            <Button size="sm" variant="ghost" icon={X} className="mt-2" onClick={clearFilters}>
              Clear filters
            </Button>
          )}
        </aside>
        <div className="flex min-w-0 flex-1 flex-col gap-3">
          <div className="flex gap-2">
            <SearchInput
              label="Search skills"
              placeholder="Search skills, companies, categories"
              value={view.q}
              onChange={(q) => onChange({ q })}
            />
            {isFiltered && (
              <Button variant="ghost" className="@3xl:hidden" onClick={clearFilters}>
                Clear
              </Button>
            )}
            <Choice
              aria-label="Sort skills"
              value={view.sort}
              options={SKILL_SORTS}
              onChange={(sort) => onChange({ sort })}
              className="bg-surface"
              boxClassName="w-40 shrink-0"
            />
          </div>
          <FilterChoices
            {...byCategory}
            look="chips"
            choices={[{ id: '', name: 'All' }, ...listed]}
            className="@3xl:hidden"
          />
          {skills ? (
            <SkillGrid org={org} skills={skills} view={view} />
          ) : (
            <div className="grid grid-cols-2 gap-3">
              {[1, 2, 3, 4].map((place) => (
                <Skeleton key={place} className="h-44 rounded-lg" />
              ))}
            </div>
          )}
        </div>
      </div>
    </>
  );
}

/**
 * A component of its own so that the deferred render covers the cards alone and not the controls
 * above them.
 */
function SkillGrid({ org, skills, view: latest }: { org: string; skills: Skill[]; view: SkillView }) {
  // A typed letter shows at once; the cards follow in a render that the next letter can interrupt.
  const view = useDeferredValue(latest);
  // Sorted apart from the filtering, so a new search text only filters again. Filtering keeps the
  // order, which makes sorting first give the same result.
  const sorted = useMemo(() => sortSkills(skills, view.sort), [skills, view.sort]);
  // A skill must pass both the tab and the search with its filters.
  const shown = useMemo(
    () => sorted.filter((skill) => skillMatchesTab(skill, view.tab) && skillMatches(skill, view)),
    [sorted, view],
  );
  if (shown.length > 0) {
    return (
      <PageGrid items={shown} minWidth={250} maxColumns={2} itemHeight={CARD_HEIGHT}>
        {(skill) => <SkillCard key={skill.id} skill={skill} org={org} />}
      </PageGrid>
    );
  }
  // Reads the deferred view, so the hint fits the list that was just filtered and not a letter
  // typed since. The tab is not asked about: an empty Mine tab without search or filter gets the
  // second hint.
  return view.q || view.categoryId || view.publisherId ? (
    <EmptyHint icon={BookOpen} title="No skills match">
      Try a different search or clear the filters.
    </EmptyHint>
  ) : (
    <EmptyHint icon={BookOpen} title="No skills here yet">
      Import a skill from GitHub or create one to reuse instructions across agents.
    </EmptyHint>
  );
}
