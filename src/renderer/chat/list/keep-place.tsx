import { Component, type ReactNode, type RefObject } from 'react';

interface Props {
  view: RefObject<HTMLElement | null>;
  list: RefObject<HTMLElement | null>;
  /** The key of the first row; another one means that rows have come in above. */
  firstKey: string;
  children: ReactNode;
}

type Places = { row: Element; bottom: number }[];

/**
 * Keeps the reader on the same row when older ones come in above. The place is measured just before they go into the
 * page, which only a class component can do.
 */
export class KeepPlace extends Component<Props> {
  override getSnapshotBeforeUpdate(before: Props): Places | null {
    if (before.firstKey === this.props.firstKey) return null;
    const view = this.props.view.current!.getBoundingClientRect();
    const places: Places = [];
    for (const row of this.props.list.current?.children ?? []) {
      const { top, bottom } = row.getBoundingClientRect();
      if (top > view.bottom) break;
      if (bottom > view.top) places.push({ row, bottom });
    }
    return places;
  }

  override componentDidUpdate(_props: Props, _state: unknown, places: Places | null): void {
    // The first row may have become part of another one, or lost its header to the one before: its lower edge counts.
    const held = places?.find(({ row }) => row.isConnected);
    const { current: view } = this.props.view;
    if (held && view) view.scrollTop += held.row.getBoundingClientRect().bottom - held.bottom;
  }

  override render() {
    return this.props.children;
  }
}
