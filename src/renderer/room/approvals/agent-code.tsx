import { cn } from '../../lib/cn';
import { DetailBox } from './detail-box';

interface Props {
  code: string;
  language?: string;
  className?: string;
}

/** Code of which every character has to be seen, so long lines wrap. */
const AgentCode = ({ code, language = 'bash', className }: Props) => (
  <pre className={cn('font-mono text-sm wrap-anywhere whitespace-pre-wrap text-ink', className)}>
    <code className={`language-${language}`}>{code}</code>
  </pre>
);

export const ToolApprovalCode = ({ code, language }: Omit<Props, 'className'>) => (
  <DetailBox className="bg-sunken px-2.5 py-1.5">
    <AgentCode code={code} language={language} />
  </DetailBox>
);
