import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Panel } from '../../../../kit/panel';
import { RowIcon, SettingsRow } from '../../../../kit/settings/settings-row';

interface RowProps {
  title: string;
  description?: ReactNode;
  children?: ReactNode;
}

export const Group = ({ icon, title, description, children }: RowProps & { icon: LucideIcon }) => (
  <Panel className="divide-y divide-line">
    <SettingsRow
      icon={<RowIcon icon={icon} />}
      title={<h3 className="font-medium">{title}</h3>}
      description={description}
    />
    {children}
  </Panel>
);

export const Row = (props: RowProps) => (
  <SettingsRow {...props} description={<div className="pr-3 @3xl:max-w-[72ch]">{props.description}</div>} />
);

/** For what only the outside service does. */
export const NeedsOwnKey = () => (
  <span className="block text-warning-text">This needs your team's own Supermemory key.</span>
);
