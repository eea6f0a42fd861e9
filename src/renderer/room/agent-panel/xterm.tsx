import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef } from 'react';
import { useTheme } from '../../state/theme';
import type { TerminalLine, TerminalStatus } from './terminal-line';
import { TERMINAL_THEMES } from './terminal-themes';
import type { XtermWidget } from './xterm-widget';

interface Props {
  /** Another line is another terminal. */
  line: TerminalLine;
  ref?: Ref<Pick<XtermWidget, 'focus'>>;
  hidden?: boolean;
  onStatus: (status: TerminalStatus) => void;
  onOutput?: (data: string) => void;
}

/** One terminal, on a machine or in a sandbox. The emulator loads on first use. */
export function Xterm({ line, ref, hidden = false, onStatus, onOutput }: Props) {
  const area = useRef<HTMLDivElement>(null);
  const widget = useRef<XtermWidget>(null);
  useImperativeHandle(ref, () => ({ focus: () => widget.current?.focus() }), []);
  const theme = TERMINAL_THEMES[useTheme().resolvedTheme];
  const currentTheme = useEffectEvent(() => theme);
  const report = useEffectEvent(onStatus);
  const output = useEffectEvent((data: string) => onOutput?.(data));

  useEffect(() => {
    let isGone = false;
    const start = async () => {
      const { loadFont, openXterm } = await import('./xterm-widget');
      await loadFont();
      if (isGone) return;
      widget.current = openXterm(area.current!, line, {
        theme: currentTheme(),
        onStatus: (status) => report(status),
        onOutput: (data) => output(data),
      });
    };
    start().catch((error) => {
      console.error('[terminal]', error);
      if (!isGone) report({ state: 'error', message: 'The terminal couldn’t be loaded.' });
    });
    return () => {
      isGone = true;
      widget.current?.dispose();
      widget.current = null;
    };
  }, [line]);
  useEffect(() => widget.current?.setTheme(theme), [theme]);
  useEffect(() => {
    if (!hidden) widget.current?.focus();
  }, [hidden]);

  return (
    <div hidden={hidden} className="min-h-0 min-w-0 flex-1 py-2 pl-3 [&_.xterm-viewport]:bg-transparent!">
      <div ref={area} className="relative size-full overflow-hidden" />
    </div>
  );
}
