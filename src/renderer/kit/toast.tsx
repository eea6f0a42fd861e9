import { CircleAlert, CircleCheck, Info, X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { cn } from '../lib/cn';
import { useLayerHost } from '../lib/layers';
import { createStore, useStore } from '../lib/store';

const TONES = {
  info: { icon: Info, look: 'text-accent' },
  success: { icon: CircleCheck, look: 'text-success' },
  danger: { icon: CircleAlert, look: 'text-danger' },
};

interface Toast {
  id: number;
  tone: keyof typeof TONES;
  text: string;
}

const SHOWN_MS = 5000;
const MAX_TOASTS = 3;

const toasts = createStore<readonly Toast[]>([]);
let lastId = 0;

const drop = (id: number) => toasts.set(toasts.get().filter((toast) => toast.id !== id));

/** Says in passing that something happened. What a person has to act on belongs beside the thing itself. */
export function showToast(text: string, tone: Toast['tone'] = 'info'): void {
  const id = ++lastId;
  toasts.set([...toasts.get(), { id, tone, text }].slice(-MAX_TOASTS));
  setTimeout(() => drop(id), SHOWN_MS);
}

/** For what happens to a person who may be elsewhere and would miss it: it waits until they look at the window. */
export function showToastOnceSeen(text: string): void {
  if (document.hasFocus()) showToast(text);
  else window.addEventListener('focus', () => showToast(text), { once: true });
}

/** The window's toasts, drawn once by its frame. */
export function Toasts() {
  const shown = useStore(toasts, (all) => all);
  const host = useLayerHost();
  return createPortal(
    <div
      role="status"
      className="pointer-events-none fixed inset-x-0 bottom-6 z-(--z-toast) flex flex-col items-center gap-2 px-4"
    >
      {shown.map(({ id, tone, text }) => {
        const { icon: Icon, look } = TONES[tone];
        return (
          <div
            key={id}
            className="pointer-events-auto flex max-w-105 animate-rise items-center gap-2 rounded-lg border border-line bg-raised py-2.5 pr-2 pl-3.5 shadow-pop"
          >
            <Icon size={16} className={cn('shrink-0', look)} />
            <span className="min-w-0 break-words">{text}</span>
            <button
              type="button"
              aria-label="Dismiss"
              onClick={() => drop(id)}
              className="inline-flex size-7 shrink-0 items-center justify-center rounded-md text-muted hover:bg-control hover:text-ink"
            >
              <X size={14} strokeWidth={2} />
            </button>
          </div>
        );
      })}
    </div>,
    host,
  );
}
