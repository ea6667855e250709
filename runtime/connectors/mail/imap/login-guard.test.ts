import { expect, test } from 'vitest';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { fakeImap } from './fake-imap.test-support.ts';
import { ImapConnection } from './imap-connection.ts';
import { ImapLoginGuard } from './login-guard.ts';

const login = { user: 'jörg', password: 'pass "word" 7' };
const plain = Buffer.from(`\0${login.user}\0${login.password}`).toString('base64');

/** `refuse` gives the answer to a login command. */
async function mailbox(refuse: (command: string) => string | undefined, caps = 'AUTH=PLAIN SASL-IR LITERAL+') {
  const fake = await fakeImap({ caps, on: (command) => (/^(AUTH|LOGIN)/.test(command) ? refuse(command) : undefined) });
  const clock = new ManualClock();
  const guard = new ImapLoginGuard(clock);
  const connection = await ImapConnection.open(fake.server);
  const attempt = (password = login.password) =>
    guard.login(connection, async () => ({ ...login, password })).catch((error: Error) => error);
  const logins = () =>
    fake.commands.filter((command) => command !== 'CAPABILITY').map((command) => command.split(' ')[0]);
  return { fake, clock, guard, attempt, logins };
}

test('after four refused logins no more are sent, until one is granted', async () => {
  const { clock, guard, attempt, logins } = await mailbox(() => '% NO [AUTHENTICATIONFAILED] Wrong password.');
  const told = 'The mail server refused the login (server: "AUTHENTICATIONFAILED Wrong password.")';
  expect([await attempt(), await attempt()]).toMatchObject([{ name: 'ReconnectNeeded', message: `${told}.` }, {}]);
  expect(logins()).toEqual(['AUTHENTICATE', 'LOGIN', 'AUTHENTICATE']);

  const stop = `${told}. Tamsel stopped after 4 refused logins so the provider does not lock the mailbox; connecting again tries once more`;
  expect([await attempt(), await attempt()]).toMatchObject(Array(2).fill({ name: 'LoginsSpent', message: `${stop}.` }));
  expect([logins().length, guard.refused]).toEqual([4, 4]);

  guard.grant();
  expect(await attempt()).toMatchObject({ message: expect.stringMatching(/ from \d\d:\d\d\.$/) });
  guard.grant();
  await attempt();
  expect(logins()).toHaveLength(5);
  clock.advance(600_000);
  guard.grant();
  await attempt();
  expect(logins()).toHaveLength(6);
});

test('a corrected password is tried at once', async () => {
  const { guard, attempt } = await mailbox((command) => (command.includes('right') ? '% OK' : '% NO'), 'LITERAL+');
  for (let tries = 0; tries < 5; tries++) await attempt();
  expect(await attempt()).toMatchObject({ name: 'LoginsSpent' });
  expect([await attempt('right'), guard.refused]).toEqual([undefined, 0]);
});

test('a method that worked is kept, and a success forgets the refusals', async () => {
  let refuses = true;
  const { guard, attempt, logins } = await mailbox((command) =>
    refuses && !command.startsWith('LOGIN') ? '% BAD' : '% OK',
  );
  expect([await attempt(), guard.refused]).toEqual([undefined, 0]);
  refuses = false;
  await attempt();
  expect(logins()).toEqual(['AUTHENTICATE', 'LOGIN', 'LOGIN']);
});

test.each([
  ['% NO [UNAVAILABLE] Later', 0, '127.0.0.1 cannot sign in right now – try again later.'],
  ['% NO [CONTACTADMIN] Blocked', 1, 'The mail server refused the login (server: "CONTACTADMIN Blocked").'],
  [
    '* OK [ALERT] Open "web" mail\n% NO x',
    1,
    `The mail server refused the login (server: "x [ALERT] Open 'web' mail").`,
  ],
  ['% NO', 2, 'The mail server refused the login – check the address and the app password.'],
])('%j counts as %i refusals', async (answer, refused, message) => {
  const { guard, attempt } = await mailbox(() => answer);
  expect(await attempt()).toMatchObject({ message });
  expect(guard.refused).toBe(refused);
});

test('a server that repeats the password does not get it into an error', async () => {
  const { attempt } = await mailbox(
    (command) => `* NO [ALERT] ${command}\n% BAD [X ${command}] Unknown: ${command.toUpperCase()}`,
  );
  for (const error of [await attempt(), await attempt()]) {
    const told = JSON.stringify([error, String(error), (error as Error).cause]);
    expect(told).not.toMatch(new RegExp(`word|${plain}`, 'i'));
  }
});

test('without an initial response the password waits to be asked for', async () => {
  const { fake, attempt } = await mailbox(
    (command) => (command === 'AUTHENTICATE PLAIN' ? '+ ' : undefined),
    'AUTH=PLAIN',
  );
  const done = attempt();
  await expect.poll(() => fake.commands.length).toBe(2);
  fake.line().send('T1 OK [CAPABILITY IDLE] in\r\n');
  expect([await done, fake.commands]).toEqual([undefined, ['AUTHENTICATE PLAIN', plain]]);
});
