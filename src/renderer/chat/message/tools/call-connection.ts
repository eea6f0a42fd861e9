import { createContext, use } from 'react';
import { useIntegrationLogos } from '../../../state/integration-logos';
import type { ToolCallEntry } from './tool-call-entry';

/** The id of the workspace that the calls were made in. */
export const CallsWorkspace = createContext<string | null>(null);

/** The name and logo of the connection that an outside call reached, where the workspace still has it. */
export const useCallConnection = ({ tool_category, tool_name }: ToolCallEntry) =>
  useIntegrationLogos(use(CallsWorkspace)).get(tool_category === 'custom' ? tool_name : tool_category);
