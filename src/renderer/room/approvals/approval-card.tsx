import type { ToolApprovalRequest } from '../../../common/chat';
import { shorten } from '../../../common/shorten';
import { PatchView } from '../../content/code/patch-view';
import { ToolApprovalCode } from './agent-code';
import type { ToolApprovalStatus } from './approval-status';
import { DetailBox } from './detail-box';
import { ToolApproval, type ToolApprovalParameter } from './tool-approval';

const SHELL_TOOL_RE = /^(?:shell|bash|run_terminal_cmd|runterminalcmd|terminal|execute|command)(?:toolcall)?$/i;

export const isShellTool = (name: string): boolean => SHELL_TOOL_RE.test(name);

function toCardStatus({ status }: ToolApprovalRequest, deciding: boolean): ToolApprovalStatus {
  if (status === 'approved') return 'complete';
  if (status !== 'pending') return status;
  return deciding ? 'approving' : 'pending';
}

/** A text as one line of at most `max` characters. */
export const previewLine = (text: string, max = 140): string => shorten(text, max);

/** An edit tells what it would change as a patch. A command is read as it stands, whatever it begins with. */
const isPatch = ({ toolName, detail }: ToolApprovalRequest): boolean =>
  !isShellTool(toolName) && /^(?:diff --git |--- |@@ )/.test(detail);

function detailsOf(request: ToolApprovalRequest): ToolApprovalParameter[] {
  const { toolName, detail, path, route } = request;
  const rows: ToolApprovalParameter[] = [];
  if (route) {
    const value = <span className="block py-1.5 wrap-anywhere text-ink">{`${route.connector}, ${route.account}`}</span>;
    rows.push({ id: 'route', label: 'Through', value });
  }
  if (detail) {
    const isShell = isShellTool(toolName);
    rows.push({
      id: 'detail',
      label: isShell ? 'Command' : 'Details',
      value: isPatch(request) ? (
        <DetailBox>
          <PatchView patch={detail} />
        </DetailBox>
      ) : (
        <ToolApprovalCode code={detail} language={isShell ? 'bash' : 'text'} />
      ),
    });
  }
  if (path) {
    rows.push({
      id: 'path',
      label: 'Path',
      value: <span className="block py-1.5 font-mono break-all text-ink">{path}</span>,
    });
  }
  return rows;
}

function descriptionOf(request: ToolApprovalRequest): string | undefined {
  const { status, toolName, detail, path, decidedByName } = request;
  if (status !== 'pending') return decidedByName && `${status} by ${decidedByName}`;
  if (detail && !isPatch(request)) return previewLine(detail);
  return path ? `The agent wants to use ${toolName} on ${path}.` : `The agent wants to run ${toolName}.`;
}

interface Props {
  request: ToolApprovalRequest;
  canDecide: boolean;
  /** It goes through somebody else's own account, and only they may allow that for good. */
  onlyOnce?: boolean;
  /** A decision has just been sent. */
  deciding: boolean;
  agentName?: string;
  onDecide: (approved: boolean, alwaysAllow?: boolean) => void;
}

/** What an agent asks the room's people to allow. */
export function ApprovalCard({ request, canDecide, onlyOnce, deciding, agentName, onDecide }: Props) {
  const isPending = request.status === 'pending';
  return (
    <ToolApproval
      tool={request.toolName}
      title={isPending ? `Allow ${request.toolName} to run?` : request.toolName}
      description={descriptionOf(request)}
      agent={agentName}
      note={isPending && !canDecide ? 'Waiting for another editor to approve or deny.' : undefined}
      parameters={detailsOf(request)}
      status={toCardStatus(request, deciding)}
      defaultOpen={isPending}
      {...(canDecide && {
        onApprove: () => onDecide(true, false),
        ...(!onlyOnce && { onAlwaysAllow: () => onDecide(true, true) }),
        onDeny: () => onDecide(false),
      })}
    />
  );
}
