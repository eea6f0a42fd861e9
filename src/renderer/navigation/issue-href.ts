export const issueHref = (id: string): string => `/issues/${encodeURIComponent(id)}`;

export const pullRequestHref = (issueId: string): string => `${issueHref(issueId)}/pr`;
