// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const { AgentAttachments } = await import('./agent-attachments');

afterEach(cleanup);

const file = (name: string, mime: string) => ({ id: name, name, mime, size: 1, url: `https://a.example/${name}` });

test('pictures stand before other files, and what the text shows already isn’t repeated', () => {
  const [pdf, plain, encoded, fresh] = [
    file('plan.pdf', 'application/pdf'),
    file('a.png', 'image/png'),
    file('b.png', 'image/png'),
    file('c.png', 'image/png'),
  ] as const;
  const content = `![](${plain.url}) ${encodeURIComponent(encoded.url)}`;
  const { container } = render(
    <AgentAttachments roomId="r" attachments={[pdf, plain, encoded, fresh]} content={content} />,
  );
  expect([...container.querySelectorAll('img')].map(({ alt }) => alt)).toEqual(['c.png']);
  expect(container.lastElementChild!.textContent).toContain('plan.pdf');
});

test('a recording that the browser can’t play is a file to open and to save', () => {
  const { container } = render(
    <AgentAttachments roomId="r" attachments={[file('demo.mov', 'video/quicktime')]} content="" />,
  );
  fireEvent.error(container.querySelector('video')!);
  screen.getByRole('button', { name: /^Preview demo.mov/ });
});
