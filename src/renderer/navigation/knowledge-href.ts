export const knowledgeHref = (orgId: string, tab?: string): string =>
  `/knowledge?org=${encodeURIComponent(orgId)}${tab ? `&tab=${tab}` : ''}`;
