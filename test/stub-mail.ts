import { type AddressInfo, createServer } from 'node:net';
import { createInterface } from 'node:readline';
import { vi } from 'vitest';

export type StubMail = Awaited<ReturnType<typeof startStubMail>>;

/** A mail server on loopback that keeps the link of each mail, knows nobody called "gone", and hangs up on "silent". */
export async function startStubMail() {
  const mails: { to: string; link: string }[] = [];
  const mailbox = createServer((socket) => {
    let to = '';
    let data: string | null = null;
    socket.write('220 mailbox\r\n');
    createInterface({ input: socket, crlfDelay: Number.POSITIVE_INFINITY })
      .on('error', () => {})
      .on('line', (line) => {
        if (data !== null) {
          if (line !== '.') data += line.endsWith('=') ? line.slice(0, -1) : `${line}\n`;
          else {
            mails.push({ to, link: data.match(/http:\S+/)![0].replaceAll('=3D', '=') });
            data = null;
            if (to.startsWith('silent')) socket.destroy();
            else socket.write('250 kept\r\n');
          }
          return;
        }
        const recipient = line.match(/^RCPT TO:<(.*)>/)?.[1];
        to = recipient ?? to;
        if (line === 'DATA') data = '';
        socket.write(
          line === 'DATA' ? '354 go on\r\n' : recipient?.startsWith('gone') ? '550 unknown\r\n' : '250 fine\r\n',
        );
      });
  });
  await new Promise<void>((listening) => mailbox.listen(0, '127.0.0.1', listening));
  return {
    smtpUrl: `smtp://127.0.0.1:${(mailbox.address() as AddressInfo).port}?ignoreTLS=true`,
    from: 'Nuvra <nuvra@example.com>',
    /** Waits for the first mail to an address. */
    linkTo: (address: string) => vi.waitUntil(() => mails.find(({ to }) => to === address)?.link),
    stop: () => void mailbox.close(),
  };
}
