import { ChevronRight } from 'lucide-react';
import { workspaceCode } from '../../state/workspace-labels';

/** The title of a dialog that makes something in a workspace: the workspace's short code, then what is made. */
export function ComposeTitle({ workspaceName, children }: { workspaceName: string; children: string }) {
  const code = workspaceCode(workspaceName || 'Workspace');
  return (
    <span className="flex items-center gap-1.5">
      <span className="flex size-6 items-center justify-center rounded-full bg-control text-2xs text-secondary">
        {[...code][0]}
      </span>
      <span className="text-ui text-muted">{code}</span>
      <ChevronRight size={14} strokeWidth={2} className="text-faint" />
      {children}
    </span>
  );
}
