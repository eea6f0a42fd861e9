const FIELDS = 'input, textarea, select, [contenteditable="true"]';

/** Whether a node stands in something that a person writes in. */
export function editableTarget(node: Node | null | undefined): boolean {
  const element = node instanceof Element ? node : node?.parentElement;
  return Boolean(element?.closest(FIELDS));
}
