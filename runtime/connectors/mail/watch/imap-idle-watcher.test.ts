import { expect, onTestFinished, test } from 'vitest';
import { fakeImap } from '../imap/fake-imap.test-support.ts';
import { ImapLoginGuard } from '../imap/login-guard.ts';
import { testMailTarget } from '../mail-target.test-support.ts';
import type { MailTarget } from '../mail-target.ts';
import { ImapIdleWatcher, type WatchPace } from './imap-idle-watcher.ts';

/** An inbox that holds what the test puts in, by UID. */
async function inbox({ caps = 'IDLE LITERAL+', on = (_: string): string | undefined => undefined } = {}) {
  const box: { validity: number; next: number; second?: number } = { validity: 7, next: 1 };
  const messages = new Map<number, string>();
  const fake = await fakeImap({
    caps,
    on(command) {
      const uids = [...messages.keys()];
      const scripted = on(command);
      if (scripted !== undefined) return scripted;
      if (command === 'EXAMINE INBOX') {
        return `* ${uids.length} EXISTS\n* OK [UIDVALIDITY ${box.validity}] x\n* OK [UIDNEXT ${box.next}] x\n% OK`;
      }
      if (command.startsWith('UID SEARCH')) {
        const found = uids.filter((uid) => command.includes('SINCE') || uid >= Number(command.split(/[ :]/)[3]));
        return `* SEARCH ${(found.length > 0 ? found : uids.slice(-1)).join(' ')}\n% OK`;
      }
      if (!command.startsWith('UID FETCH')) return undefined;
      const wanted = command.split(' ')[2]?.split(',').map(Number) ?? [];
      return [
        ...wanted.map((uid) => `* ${uids.indexOf(uid) + 1} FETCH (UID ${uid} ${messages.get(uid)})`),
        '% OK',
      ].join('\n');
    },
  });
  const put = (flags = '', header = '') => {
    const envelope = `(NIL "Mail ${box.next}" (("Ann" NIL "ann" "x.de")) NIL NIL NIL NIL NIL NIL NIL)`;
    const date = `"02-Mar-2026 09:00:${`${box.second ?? box.next}`.padStart(2, '0')} +0100"`;
    messages.set(
      box.next++,
      `FLAGS (${flags}) INTERNALDATE ${date} ENVELOPE ${envelope} BODY[HEADER.FIELDS (X)] "${header}"`,
    );
  };
  const announce = () => fake.line().send(`* ${messages.size} EXISTS\r\n`);
  const watch = (target: MailTarget, pace: WatchPace = { backoffMinMs: 20, backoffMaxMs: 20 }) => {
    const watcher = new ImapIdleWatcher(target, { timeoutMs: 2000, ...pace });
    watcher.start();
    onTestFinished(() => watcher.close());
    return watcher;
  };
  return { box, fake, put, announce, watch };
}

const report = (uid: number) => ({
  count: 1,
  from: 'Ann <ann@x.de>',
  subject: `Mail ${uid}`,
  messageIds: [`INBOX/7/${uid}`],
});

test('each mail is reported once, also one that came while nobody watched', async () => {
  const { box, fake, put, announce, watch } = await inbox();
  for (let old = 0; old < 3; old++) put();
  const { target, news, mark } = testMailTarget(fake.server);
  const first = watch(target);
  await expect.poll(() => first.state).toBe('idle');
  expect([news, mark()]).toEqual([[], { validity: 7, next: 4 }]);
  put();
  announce();
  await expect.poll(() => news).toEqual([report(4)]);
  first.close();

  put();
  put('\\Seen');
  put('', 'Precedence: bulk');
  const second = watch(target);
  await expect.poll(() => mark()?.next).toBe(8);
  expect(news).toEqual([report(4), report(5)]);
  second.close();

  // The server counts anew, after one more came in the same second as the last.
  box.validity = 8;
  box.second = 7;
  put();
  watch(target);
  await expect.poll(() => mark()).toMatchObject({ validity: 8, next: 9 });
  expect(news.slice(2)).toEqual([{ ...report(8), messageIds: ['INBOX/8/8'] }]);
});

test('of a flood the newest fifty are looked at', async () => {
  const { fake, put, watch } = await inbox();
  const { target, news } = testMailTarget(fake.server, { mark: { get: () => ({ validity: 7, next: 1 }), set() {} } });
  for (let uid = 0; uid < 80; uid++) put(uid < 30 ? '\\Seen' : '');
  watch(target);
  await expect.poll(() => news).toMatchObject([{ count: 80, subject: 'Mail 80' }]);
  expect(news[0]?.messageIds).toHaveLength(50);
});

test('mail that nobody took is reported again, and mail that cannot be looked at is not lost', async () => {
  let isCurrent = false;
  const { fake, put, watch } = await inbox({ on: (command) => (command.startsWith('UID FETCH') ? '% NO' : undefined) });
  const { target, news, mark } = testMailTarget(fake.server, {
    mark: { get: () => ({ validity: 7, next: 1 }), set() {} },
  });
  put();
  const take = target.onNewMail;
  target.onNewMail = (info) => {
    if (!isCurrent) {
      isCurrent = true;
      throw new Error('other settings');
    }
    take?.(info);
  };
  watch(target);
  await expect.poll(() => news).toEqual([{ count: 1 }]);
  expect(mark()).toBeUndefined();
});

test('a mailbox without room is told of until there is clearly some', async () => {
  const quota = { used: 94, limit: 100 };
  const on = (command: string) =>
    command === 'GETQUOTAROOT INBOX'
      ? `* QUOTAROOT INBOX "User quota"\n* QUOTA "User quota" (MESSAGE 5 1000 STORAGE ${quota.used} ${quota.limit})\n% OK`
      : undefined;
  const { fake, put, announce, watch } = await inbox({ caps: 'IDLE LITERAL+ QUOTA', on });
  const told: (string | undefined)[] = [];
  const full = { get: () => told.at(-1), set: (words?: string) => void (words !== told.at(-1) && told.push(words)) };
  const { target, news } = testMailTarget(fake.server, { full });
  const watcher = watch(target);
  await expect.poll(() => watcher.state).toBe('idle');
  for (const used of [96, 94, 100, 89]) {
    quota.used = used;
    const before = fake.commands.length;
    put();
    announce();
    await expect.poll(() => fake.commands.slice(before)).toContain('GETQUOTAROOT INBOX');
  }
  await expect
    .poll(() => told)
    .toEqual(['The mailbox is 96 % full.', 'The mailbox is 94 % full.', 'The mailbox is full.', undefined]);
  expect(news).toHaveLength(4);
});

test('a server without IDLE is asked once', async () => {
  const { fake, watch } = await inbox({ caps: 'LITERAL+' });
  const watcher = watch(testMailTarget(fake.server).target);
  await expect.poll(() => fake.commands.at(-1)).toBe('LOGOUT');
  expect(watcher.state).toBe('unsupported');
});

test.each([
  ['refuses the login', 'LOGIN', '% NO'],
  ['ends each wait at once', 'IDLE', '+ idling\n% OK'],
  ['hangs up', 'EXAMINE', '* BYE\n% NO'],
])('a server that %s is left alone for a while', async (_, start, answer) => {
  const { fake, watch } = await inbox({ on: (command) => (command.startsWith(start) ? answer : undefined) });
  const watcher = watch(testMailTarget(fake.server).target, { backoffMinMs: 60_000, backoffMaxMs: 60_000 });
  await expect.poll(() => watcher.state).toBe('waiting');
  expect(fake.commands.filter((command) => command.startsWith(start))).toHaveLength(1);
});

test('a login that stays refused is told, until nothing more is tried', async () => {
  const { fake, watch } = await inbox({ on: (command) => (command.startsWith('LOGIN') ? '% NO' : undefined) });
  const refusals: string[] = [];
  const onRefused = ({ name }: Error) => void refusals.push(name);
  watch(testMailTarget(fake.server, { series: new ImapLoginGuard(), onRefused }).target);
  await expect
    .poll(() => refusals.slice(0, 5))
    .toEqual([...Array(3).fill('ReconnectNeeded'), 'LoginsSpent', 'LoginsSpent']);
  expect(fake.commands.filter((command) => command.startsWith('LOGIN'))).toHaveLength(4);
});

test('a long silence is broken before somebody drops the connection', async () => {
  const { fake, watch } = await inbox();
  watch(testMailTarget(fake.server).target, { reidleMs: 20 });
  await expect.poll(() => fake.commands.filter((command) => command === 'IDLE').length).toBeGreaterThan(2);
  expect(fake.commands.filter((command) => command.startsWith('LOGIN'))).toHaveLength(1);
});
