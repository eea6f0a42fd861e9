import './zod-jitless';
import './styles.css';
import { createRoot } from 'react-dom/client';
import { IS_MAC } from './api/platform';
import { Bootstrap } from './shell/bootstrap';
import { applyStoredTheme } from './state/theme';

applyStoredTheme();
// Windows and Linux look alike.
document.documentElement.classList.add(IS_MAC ? 'platform-mac' : 'platform-win');
createRoot(document.getElementById('root')!).render(<Bootstrap />);
