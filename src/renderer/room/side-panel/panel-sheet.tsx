import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/icon-button';
import { Modal } from '../../kit/modal';
import { Segmented } from '../../kit/segmented';
import { useRoomContext } from '../context/room-context';
import { PanelBody } from './panel-body';
import { MOBILE_NAV_TABS, type PanelSectionId } from './panel-layout';
import { TeamsSwitcher } from './teams-switcher';

/** The side panel for a room that is narrow or split. */
export function PanelSheet() {
  const { agentsOpen, agentsSection, setAgentsOpen } = useRoomContext();
  return (
    <Modal
      open={agentsOpen}
      onClose={() => setAgentsOpen(false)}
      label="Agents & spaces"
      backdropLabel="Close agents"
      className="inset-x-0 bottom-0 mx-auto flex h-3/4 max-w-130 flex-col rounded-t-xl border border-b-0 bg-page"
    >
      {(close) => <SheetContent key={agentsSection} initialSection={agentsSection} onClose={close} />}
    </Modal>
  );
}

function scrollToSection(list: HTMLElement | null, id: PanelSectionId, behavior: ScrollBehavior): void {
  const section = list?.querySelector<HTMLElement>(`[data-section="${id}"]`);
  if (section) list?.scrollTo({ top: section.offsetTop, behavior });
}

function SheetContent({ initialSection, onClose }: { initialSection: PanelSectionId; onClose: () => void }) {
  const [tab, setTab] = useState(initialSection);
  const list = useRef<HTMLElement>(null);
  useEffect(() => scrollToSection(list.current, initialSection, 'instant'), [initialSection]);
  const choose = (id: PanelSectionId) => {
    setTab(id);
    scrollToSection(list.current, id, 'smooth');
  };
  return (
    <>
      <span aria-hidden className="mx-auto mt-1.5 h-1 w-9 shrink-0 rounded-full bg-control-strong" />
      <header className="flex shrink-0 items-center gap-1 px-2 pt-1 pb-2">
        <TeamsSwitcher />
        <IconButton icon={X} size="sm" label="Close" onClick={onClose} />
      </header>
      <Segmented
        label="Sections"
        options={MOBILE_NAV_TABS}
        value={tab}
        onChange={choose}
        className="mx-3 *:flex-1 *:justify-center"
      />
      <PanelBody listRef={list} />
    </>
  );
}
