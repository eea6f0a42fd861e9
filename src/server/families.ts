import { accounts } from './accounts/family';
import type { Family } from './core/app';
import { keys } from './keys/family';
import { machines } from './machines/family';
import { notices } from './notices/family';
import { pictures } from './pictures/family';
import { site } from './site/family';
import { workspaces } from './workspaces/family';

/** Everything that the server answers. */
export const families: Family[] = [pictures, accounts, workspaces, keys, notices, machines, site];
