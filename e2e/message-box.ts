import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** A button of the box that the shell draws, out of reach for the page and its locators: where it is, and if it takes presses. */
async function boxButton(page: Page, label: string) {
  const session = await page.context().newCDPSession(page);
  try {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    const node = nodes.find(({ role, name }) => role?.value === 'button' && name?.value === label);
    if (!node) return null;
    const { model } = await session.send('DOM.getBoxModel', { backendNodeId: node.backendDOMNodeId });
    const [left, top, , , right, bottom] = model.border as [number, number, number, number, number, number];
    const isDisabled = node.properties?.some(({ name, value }) => name === 'disabled' && value.value === true) ?? false;
    return { x: (left + right) / 2, y: (top + bottom) / 2, isDisabled };
  } finally {
    await session.detach();
  }
}

/** Answers the open box as somebody who has read it. */
export async function answerBox(page: Page, label: string): Promise<void> {
  await expect.poll(async () => (await boxButton(page, label))?.isDisabled).toBe(false);
  const { x, y } = (await boxButton(page, label))!;
  await page.mouse.click(x, y);
}
