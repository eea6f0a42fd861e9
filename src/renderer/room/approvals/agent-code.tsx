import { cn } from '../../lib/cn';

interface Props {
  code: string;
  language?: string;
  className?: string;
}

/** Code of which every character has to be seen, so long lines wrap. */
export const AgentCode = ({ code, language = 'bash', className }: Props) => (
  <pre className={cn('font-mono text-sm wrap-anywhere whitespace-pre-wrap text-ink', className)}>
    <code className={`language-${language}`}>{code}</code>
  </pre>
);

export const ToolApprovalCode = ({ code, language }: Omit<Props, 'className'>) => (
  <AgentCode
    code={code}
    language={language}
    className="max-h-80 overflow-y-auto rounded-md border border-line bg-sunken px-2.5 py-1.5"
  />
);
