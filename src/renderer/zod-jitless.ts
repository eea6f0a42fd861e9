import { config } from 'zod';

// The pages' policy allows no code made from text. Has to run before the first schema is made.
config({ jitless: true });
