import { ChartColumn, FileText, GitPullRequest, ListTodo, type LucideIcon } from 'lucide-react';

/** What an empty chat with an agent suggests. */
export const STARTER_PROMPTS: readonly { label: string; icon: LucideIcon; prompt: string }[] = [
  {
    label: 'Auto-review new PRs',
    icon: GitPullRequest,
    prompt:
      'Create an automation that reviews every new pull request when it opens — flag risky changes, missing tests, and post a concise review summary.',
  },
  {
    label: 'Create issues from this repo',
    icon: ListTodo,
    prompt:
      'Scan this repo for bugs, TODOs, and risky code, then create Nuvra issues for the most important ones with file references and repro steps.',
  },
  {
    label: 'Bottlenecks report',
    icon: ChartColumn,
    prompt:
      'Pull my Langfuse logs, Sentry bugs, and Grafana metrics, then prepare a bottlenecks report with the top issues and where to focus.',
  },
  {
    label: 'Draft a weekly update',
    icon: FileText,
    prompt: 'Summarize what my team shipped this week from recent sessions and draft a short weekly update.',
  },
];
