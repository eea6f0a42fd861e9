import { SHORTCUTS } from '../../../common/shortcuts';
import { IS_MAC } from '../../api/platform';
import { Dialog } from '../../kit/dialog';
import { formatAccelerator } from '../../kit/format-accelerator';
import { Label } from '../../kit/label';

const GROUPS = [
  {
    title: 'General',
    actions: ['command-palette', 'new-session', 'find', 'toggle-sidebar', 'open-settings', 'show-shortcuts'],
  },
  { title: 'Navigation', actions: ['go-back', 'go-forward', 'reload-tab'] },
  { title: 'Windows', actions: ['new-window', 'close-tab'] },
].map(({ title, actions }) => ({
  title,
  shortcuts: actions.map((action) => SHORTCUTS.find((shortcut) => shortcut.action === action)!),
}));

/** The window's most useful keys on one card. */
export function ShortcutsDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  return (
    <Dialog open={open} onClose={onClose} title="Keyboard shortcuts" className="max-h-[80vh] w-[min(620px,92vw)]">
      <div className="gap-x-10 sm:columns-2">
        {GROUPS.map(({ title, shortcuts }) => (
          <section key={title} className="mb-5 break-inside-avoid">
            <Label className="mb-1">{title}</Label>
            {shortcuts.map(({ action, label, accelerator }) => (
              <div key={action} className="flex h-8 items-center justify-between gap-3 text-secondary">
                <span className="truncate">{label}</span>
                <span className="flex shrink-0 gap-1">
                  {formatAccelerator(accelerator).map((cap) => (
                    <kbd
                      key={cap}
                      className="inline-flex h-5 min-w-5 items-center justify-center rounded-sm border border-line bg-control px-1.5 font-sans text-2xs text-secondary"
                    >
                      {cap}
                    </kbd>
                  ))}
                </span>
              </div>
            ))}
          </section>
        ))}
      </div>
      <p className="border-t border-line pt-3 text-sm text-muted">
        Links: click opens here, {IS_MAC ? '⌘' : 'Ctrl'}-click opens a new window.
        <span className="block">
          In pages, {IS_MAC ? '⌘' : 'Ctrl'}-click opens a tab behind this one. Ctrl+Tab turns to it.
        </span>
        <span className="block">Shift+Esc leaves a terminal.</span>
      </p>
    </Dialog>
  );
}
