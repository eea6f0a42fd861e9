import { z } from 'zod';

const path = z.string().max(32_000);

/** What the check in an agent tool sends. */
export const gateRequest = z.object({
  tool: z.string().max(200),
  input: z.unknown(),
  /** The same whenever this call asks again after a lost connection. Older workers ask once. */
  questionId: z.string().min(1).max(100).optional(),
  /** By which the tool knows this call. */
  callId: z.string().max(200).optional().catch(undefined),
  /** Only the machine knows its folders and links. Older workers leave it out. */
  machine: z
    .object({
      cwd: path,
      home: path,
      paths: z.array(path).max(10_000),
      /** The real paths of what a plain `cat`, `head` or `ls` names. */
      reads: z.array(path).optional(),
      folders: z.object({ own: z.array(path).max(100), private: z.array(path).max(100) }),
    })
    .optional(),
});

export type GateRequest = z.output<typeof gateRequest>;
