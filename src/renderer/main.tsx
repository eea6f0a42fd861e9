import './zod-jitless';
import './styles.css';
import { LucideProvider } from 'lucide-react';
import { createRoot } from 'react-dom/client';
import { desktop, IS_MAC } from './api/platform';
import { cn } from './lib/cn';
import { hasGraphicsCard } from './lib/graphics-card';
import { stepEndlessAnimations } from './lib/slow-clock';
import { takesInput } from './lib/takes-input';
import { askHost, Bootstrap } from './shell/bootstrap';
import { showNewBuildsOnReload } from './shell/new-build';
import { applyStoredTheme } from './state/theme';

/** The first picture is the app itself, unless the host takes longer than this to answer. */
const ANSWER_MS = 400;

async function openPage(): Promise<void> {
  const asked = askHost();
  // While the host answers, an empty frame brings up what draws, and what the first screen needs anyway is made.
  const frame = new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  const ready = Promise.all([asked, frame]).then(
    ([answer]) => answer,
    () => null,
  );
  const late = new Promise<null>((done) => setTimeout(() => done(null), ANSWER_MS));
  cn('');
  // The opening logo covers the app for longer than all else takes, so it waits for nothing.
  const answer = hasGraphicsCard() ? null : await Promise.race([ready, late]);
  takesInput.set(answer !== null);
  createRoot(document.getElementById('root')!).render(
    // A lone check, plus or arrow is drawn stronger, and says so.
    <LucideProvider strokeWidth={1.75}>
      <Bootstrap asked={asked} answer={answer} />
    </LucideProvider>,
  );
}

applyStoredTheme();
stepEndlessAnimations();
// Windows and Linux look alike.
document.documentElement.classList.add(IS_MAC ? 'platform-mac' : 'platform-win');
if (desktop.launch.isDev) showNewBuildsOnReload();
void openPage();
