import { homedir } from 'node:os';
import { join } from 'node:path';

/** The private folder of this app in the person's home; it may not exist yet. */
export const getConfigDir = () => join(homedir(), '.config', 'plove');
