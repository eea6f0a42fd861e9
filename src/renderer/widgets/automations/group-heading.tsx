import { Label } from '../../kit/label';

/** Over a card of automations or rules, in line with the titles in it. */
export const GroupHeading = ({ label, count }: { label: string; count: number }) => (
  <Label className="px-4 pb-2">
    {label} <span className="ml-1 text-faint tabular-nums">{count}</span>
  </Label>
);
