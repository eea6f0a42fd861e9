import { z } from 'zod';

/** What the person knew when they saved: a later text of somebody else isn't replaced unseen. */
export const editedFrom = { editedFrom: z.record(z.string(), z.string()).optional() };
