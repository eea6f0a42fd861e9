import type { KeyboardEvent } from 'react';

export const isSubmitKey = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' && (event.metaKey || event.ctrlKey) && !event.nativeEvent.isComposing;

/** Submits by ⌘↵ or Ctrl+Enter. */
export const onSubmitKey = (submit: () => unknown) => (event: KeyboardEvent) => {
  if (!isSubmitKey(event)) return;
  event.preventDefault();
  submit();
};
