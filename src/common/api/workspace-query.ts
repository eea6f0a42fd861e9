import { z } from 'zod';

/** Names a workspace in a body or a query. Absent and "personal" both mean the personal one. */
export const inWorkspace = z.object({ orgId: z.string().nullish() });
