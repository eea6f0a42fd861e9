import './zod-jitless';
import './styles.css';
import { createRoot } from 'react-dom/client';
import { desktop, IS_MAC } from './api/platform';
import { stepEndlessAnimations } from './lib/slow-clock';
import { Bootstrap } from './shell/bootstrap';
import { showNewBuildsOnReload } from './shell/new-build';
import { applyStoredTheme } from './state/theme';

applyStoredTheme();
stepEndlessAnimations();
// Windows and Linux look alike.
document.documentElement.classList.add(IS_MAC ? 'platform-mac' : 'platform-win');
if (desktop.launch.isDev) showNewBuildsOnReload();
createRoot(document.getElementById('root')!).render(<Bootstrap />);
