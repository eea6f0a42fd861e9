import { z } from 'zod';

/** The name of a model or a conversation. It becomes an argument of an agent's tool, where a "-" would begin an option. */
export const toolArgument = z
  .string()
  .trim()
  .max(200)
  .regex(/^(?!-)/, 'That name can’t begin with a hyphen.');
