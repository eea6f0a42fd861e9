export const AGENT_LABEL_MAX = 80;

export const normalizeAgentLabel = (raw: string): string => raw.trim().slice(0, AGENT_LABEL_MAX);
