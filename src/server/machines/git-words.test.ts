/*
 * Pins down how `failureOn` sorts the output of git into outages, refusals and everything else.
 * Outages have to come back as `RemoteAway`, refusals get a sentence of advice above git's words,
 * and other text passes through unchanged.
 */
import { expect, test } from 'vitest';
import { failureOn, RemoteAway } from './git-words';

const REMOTE = 'https://github.com/team/project.git';
const DENIED = `remote: Permission to team/project.git denied to ann.
fatal: unable to access '${REMOTE}/': The requested URL returned error: 403`;

// A `$` stands for the address of the repository. Rows without a pattern of their own use the
// default, that GitHub can't be reached.
test.each([
  [
    "Cloning into 'project'...\nfatal: unable to access '$': Could not resolve host: github.com",
    /^Desk can’t reach GitHub\./,
  ],
  ["fatal: unable to access '$': Failed to connect to github.com port 443 after 3 ms: Couldn't connect to server"],
  ["fatal: unable to access '$': OpenSSL SSL_connect: Connection reset by peer in connection to github.com:443 "],
  ['ssh: connect to host git.example.org port 22: Connection timed out', /^Desk can’t reach git\.example\.org\./],
  ["fatal: unable to access '$': The requested URL returned error: 503", /^GitHub has trouble/],
])('an outage is known by git’s words: %s', (words, sentence = /^Desk can’t reach GitHub\./) => {
  const failure = failureOn('Desk', words.replace('$', REMOTE));
  expect(failure).toBeInstanceOf(RemoteAway);
  expect(failure.message).toMatch(sentence);
  // The second line has to be git's error itself, so in the first case the "Cloning into" line
  // must have been dropped.
  expect(failure.message.split('\n')[1]).toMatch(/^(fatal|ssh): /);
});

// The patterns also check the wording: "The workspace’s server" becomes lower case within a
// sentence, and a sentence that starts with "git" gets a capital.
test.each([
  ['no right', DENIED, /^GitHub refuses this: .* signed in on the workspace’s server/],
  [
    'no sign-in',
    `fatal: could not read Username for 'https://github.com': terminal prompts disabled`,
    /^Git on the .* isn’t signed in to GitHub/,
  ],
  [
    'a certificate',
    `fatal: unable to access '${REMOTE}/': SSL certificate problem: certificate has expired`,
    /^There is no safe connection/,
  ],
  [
    'a branch that has moved',
    ' ! [rejected]        main -> main (fetch first)',
    /^The branch has commits .* Pull first/,
  ],
])('a refusal says what to do, above git’s own words: %s', (_, words, sentence) => {
  const { message } = failureOn('The workspace’s server', words);
  expect(message).toMatch(sentence);
  // Trimmed because `failureOn` trims too: the rejected push starts with a space.
  expect(message).toContain(words.trim());
});

// The npm line contains "Could not resolve host" but doesn't start with `fatal:` or `ssh:`, so it
// mustn't count as an outage. The given code has to survive as well.
test('what a hook prints of its own network, and the machine’s own sentences, stay as they are', () => {
  for (const words of ['npm error connect ECONNREFUSED: Could not resolve host', 'Nothing to commit']) {
    const failure = failureOn('Desk', words, 'machine_offline');
    expect(failure).toMatchObject({ message: words, code: 'machine_offline' });
    expect(failure).not.toBeInstanceOf(RemoteAway);
  }
});
