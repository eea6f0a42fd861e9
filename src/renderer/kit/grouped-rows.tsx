import { type ReactNode, useMemo } from 'react';
import { useChoice } from '../lib/use-choice';
import { listRowHeight } from './card-row';
import { PageRows } from './page-rows';

/** Where a row stands in the card that its group makes up. */
export interface CardPlace {
  isFirst: boolean;
  isLast: boolean;
}

type Row<Item, Group> = { key: string; group: Group } & ({ count: number } | { item: Item; place: CardPlace });

const rowKey = ({ key }: { key: string }) => key;
const NONE: never[] = [];

interface Props<Item, Group extends string> {
  items: readonly Item[];
  /** This and `groupOf` stay the same functions. */
  idOf: (item: Item) => string;
  /** As they follow each other. An empty one isn't shown. */
  groups: readonly Group[];
  groupOf: (item: Item) => Group | undefined;
  foldedAtFirst?: Group[];
  heading: (group: Group, count: number, fold: { isOpen: boolean; onToggle: () => void }) => ReactNode;
  /** In pixels. Where it is given, no row has to be measured. */
  headingHeight?: number;
  drawnAtOnce?: number;
  children: (item: Item, place: CardPlace, group: Group) => ReactNode;
}

/** The list of a whole page: a heading for each group, and below it a card of its items. */
export function GroupedRows<Item, Group extends string>(props: Props<Item, Group>) {
  const { items, idOf, groups, groupOf, foldedAtFirst = NONE, heading, headingHeight, drawnAtOnce, children } = props;
  const [folded, setFolded] = useChoice('collapsed', foldedAtFirst);
  const rows = useMemo(
    () =>
      groups.flatMap((group): Row<Item, Group>[] => {
        const members = items.filter((item) => groupOf(item) === group);
        if (members.length === 0) return [];
        const shown = folded.includes(group) ? [] : members;
        const placeOf = (at: number) => ({ isFirst: at === 0, isLast: at === shown.length - 1 });
        return [
          { key: `group ${group}`, group, count: members.length },
          ...shown.map((item, at) => ({ key: idOf(item), group, item, place: placeOf(at) })),
        ];
      }),
    [items, idOf, groups, groupOf, folded],
  );
  const foldOf = (group: Group) => {
    const isOpen = !folded.includes(group);
    const onToggle = () => setFolded(isOpen ? [...folded, group] : folded.filter((other) => other !== group));
    return { isOpen, onToggle };
  };
  return (
    <PageRows
      rows={rows}
      rowKey={rowKey}
      rowHeight={listRowHeight(false)}
      exactHeight={
        headingHeight ? (row) => ('item' in row ? listRowHeight(row.place.isFirst) : headingHeight) : undefined
      }
      drawnAtOnce={drawnAtOnce}
    >
      {(row) =>
        'item' in row ? children(row.item, row.place, row.group) : heading(row.group, row.count, foldOf(row.group))
      }
    </PageRows>
  );
}
