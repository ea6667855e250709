import { expect, onTestFinished, test } from 'vitest';
import { fakeImap, type ImapScript } from '../imap/fake-imap.test-support.ts';
import { testMailTarget } from '../mail-target.test-support.ts';
import { ImapMailbox } from './imap-mailbox.ts';
import { findFolder } from './mail-folders.ts';
import { parseMailId } from './mail-id.ts';
import { searchDate } from './search-date.ts';

/** `answers` by the beginning of the command; the longest counts. */
async function session(answers: Record<string, string> = {}, script: ImapScript = {}) {
  const all: Record<string, string> = {
    LIST: ['INBOX', 'INBOX.Entw&APw-rfe', 'INBOX.Gesendete Objekte', 'INBOX.Papierkorb', 'Sent', 'todo: tax']
      .map((name) => `* LIST () "." "${name}"`)
      .concat('% OK')
      .join('\n'),
    SELECT: '* OK [UIDVALIDITY 7] x\n% OK',
    'UID FETCH 5 (UID FLAGS)': '* 1 FETCH (UID 5 FLAGS ())\n% OK',
    ...answers,
  };
  const startOf = (command: string) => Object.keys(all).filter((start) => command.startsWith(start));
  const on: ImapScript['on'] = (command, line) =>
    script.on?.(command, line) ?? all[startOf(command).toSorted((a, b) => b.length - a.length)[0] ?? ''];
  const fake = await fakeImap({ ...script, on });
  const mailbox = new ImapMailbox(testMailTarget(fake.server).target, { timeoutMs: 300 });
  onTestFinished(() => mailbox.close());
  await mailbox.imap();
  fake.commands.length = 0;
  return { fake, mailbox, all };
}

test('folders get their roles from usual names, when the server says none', async () => {
  const { mailbox } = await session();
  expect((await mailbox.folders()).map(({ name, use }) => [name, use])).toEqual([
    ['INBOX', 'inbox'],
    ['INBOX.Entwürfe', 'drafts'],
    ['INBOX.Gesendete Objekte', 'sent'],
    ['INBOX.Papierkorb', 'trash'],
    ['Sent', undefined],
    ['todo: tax', undefined],
  ]);
  await expect(mailbox.search('Nope', [])).rejects.toThrow('There is no folder "Nope" – call folders for the list.');

  const nested = ['Clients/Trash', 'Trash'].map((name) => `* LIST () "/" ${name}`).concat('% OK');
  expect(await (await session({ LIST: nested.join('\n') })).mailbox.special('trash')).toMatchObject({ wire: 'Trash' });
});

test('a role that the server gives stands, and agents may call a folder by it', async () => {
  const LIST =
    '* LIST (\\Sent) "/" S1\n* LIST (\\All) "/" {3}\nAl)\n* LIST (\\Noselect) "/" Junk\n* LIST () NIL sent\n% OK';
  const { mailbox } = await session({ LIST });
  const folders = await mailbox.folders();
  const found = (name: string) => findFolder(folders, name)?.wire;
  expect(['sent', 'SENT ', 's1', 'archive', 'spam', 'bin'].map(found)).toEqual([
    'sent',
    'sent',
    'S1',
    'Al)',
    undefined,
    undefined,
  ]);
  expect(await mailbox.special('sent')).toMatchObject({ wire: 'S1' });
});

test('without MOVE and UIDPLUS a message is copied, and stays marked', async () => {
  const { fake, mailbox } = await session({
    'UID COPY': '% OK [COPYUID 9 5 12] x',
    'SELECT "todo: tax"': '* OK [UIDVALIDITY 9] x\n% OK',
    'UID FETCH 12 (UID FLAGS)': '* 1 FETCH (UID 12 FLAGS ())\n% OK',
  });
  expect(await mailbox.move('INBOX/7/5', 'trash')).toMatchObject({ id: 'post:INBOX.Papierkorb/9/12' });
  expect(fake.commands.slice(3)).toEqual(['UID COPY 5 "INBOX.Papierkorb"', 'UID STORE 5 +FLAGS.SILENT (\\Deleted)']);
  expect(await mailbox.move('INBOX/7/5', 'inbox')).toMatchObject({ id: 'post:INBOX/7/5' });
  const { id } = await mailbox.move('INBOX/7/5', 'todo: tax');
  expect([id, (await mailbox.locate(id!)).folder.name]).toEqual(['post:todo: tax/9/12', 'todo: tax']);
});

/** An inbox as servers show it: what others do there is seen from the next NOOP on, or only once it is opened anew. */
async function sharedInbox({ seenAt = 'NOOP', caps = 'MOVE UIDPLUS' } = {}) {
  const [real, shown] = [new Set([5]), new Set<number>()];
  const on = (command: string) => {
    const [, uid = 0] = /^UID \S+ (\d+)/.exec(command) ?? [];
    if (command.startsWith('SELECT') || command === seenAt) {
      shown.clear();
      for (const one of real) shown.add(one);
    }
    if (command.startsWith('UID FETCH')) return shown.has(+uid) ? `* 1 FETCH (UID ${uid} FLAGS ())\n% OK` : '% OK';
    if (/^UID (MOVE|COPY)/.test(command)) return real.has(+uid) ? `% OK [COPYUID 9 ${uid} 12] x` : '% OK Nothing';
    return undefined;
  };
  return { real, ...(await session({}, { caps: `IMAP4rev1 ${caps}`, on })) };
}

test.each([['NOOP'], ['']])(
  'with "%s" a server tells what others did, and only that is said of a letter',
  async (seenAt) => {
    const { real, mailbox, fake } = await sharedInbox({ seenAt });
    await mailbox.locate('INBOX/7/5');
    real.add(6);
    expect(await mailbox.locate('INBOX/7/6')).toMatchObject({ uid: 6 });
    real.clear();
    fake.commands.length = 0;
    const gone = 'That message is gone (moved or deleted) – search again.';
    if (seenAt) await expect(mailbox.store('INBOX/7/5', '+', ['\\Seen'])).rejects.toThrow(gone);
    await expect(mailbox.move('INBOX/7/5', 'trash')).rejects.toThrow(gone);
    expect(fake.commands.filter((command) => command.includes('STORE'))).toEqual([]);
  },
);

test('a folder that was made or renamed meanwhile is found', async () => {
  const { mailbox, all } = await session();
  await mailbox.search('Sent', []);
  all.LIST = '* LIST () "/" INBOX\n* LIST () "/" New\n* LIST (\\Sent) "/" Gesendet\n% OK';
  expect(await mailbox.search('New', [])).toMatchObject({ folder: { name: 'New' } });
  all.LIST = '* LIST () "/" INBOX\n* LIST (\\Sent) "/" Posted\n% OK';
  all['SELECT "Gesendet"'] = '% NO Gone';
  expect(await mailbox.search({ role: 'sent' }, [])).toMatchObject({ folder: { name: 'Posted' } });
});

test('a copy whose original cannot be removed is told, so that nobody makes another', async () => {
  const { mailbox } = await session({ 'UID STORE': '% NO Read only' });
  await expect(mailbox.move('INBOX/7/5', 'trash')).rejects.toThrow(
    'The message is in INBOX.Papierkorb now, but also still in INBOX: The mail server said no: Read only',
  );
});

test('a folder is made inside the inbox where the server wants that', async () => {
  const { fake, mailbox } = await session({ 'CREATE "Projects': '% NO' });
  expect(await mailbox.create(' Projects/2026\r\n')).toMatchObject({ name: 'Projects.2026' });
  expect(fake.commands.filter((command) => command.startsWith('CREATE'))).toEqual([
    'CREATE "Projects.2026"',
    'CREATE "INBOX.Projects.2026"',
  ]);
  await expect(mailbox.create('')).rejects.toThrow('Give the folder a name (up to 200 characters).');
});

test('an id of a folder that was rebuilt names nothing any more', async () => {
  const { mailbox, all } = await session();
  await mailbox.locate('INBOX/7/5');
  all.SELECT = '* OK [UIDVALIDITY 8] x\n% OK';
  await mailbox.search('trash', []);
  await expect(mailbox.locate('INBOX/7/5')).rejects.toThrow(
    'This message id is out of date (the folder was rebuilt) – search again.',
  );
});

test('after a dropped connection nothing happens in the wrong folder', async () => {
  const { fake, mailbox } = await session();
  await mailbox.locate('INBOX/7/5');
  fake.line().socket.destroy();
  await expect.poll(() => mailbox.fetch([5], 'FLAGS').catch(String)).toContain('The mail connection was closed.');
  fake.commands.length = 0;
  await mailbox.store('INBOX/7/5', '+', ['\\Seen']);
  expect(fake.commands.map((command) => command.split(' ').slice(0, 2).join(' '))).toEqual([
    'LOGIN "me"',
    'CAPABILITY',
    'SELECT "INBOX"',
    'UID FETCH',
    'UID STORE',
  ]);
});

test.each([
  ['a cut literal', 'UID FETCH', '* 1 FETCH (UID 5 BODY[] {500}\nabc'],
  ['an endless literal', 'UID FETCH', '* 1 FETCH (UID 5 BODY[] {99999999}\nabc'],
])('%s ends the connection, and the question may be asked again', async (_, start, answer) => {
  const { mailbox, all } = await session({ [start]: answer });
  await mailbox.locate('INBOX/7/5');
  await expect(mailbox.fetch([5], 'BODY.PEEK[]')).rejects.toMatchObject({ name: 'McpTransportError', sent: false });
  all[start] = '* 1 FETCH (UID 5 BODY[] "abc")\n* 1 FETCH (FLAGS (\\Seen) UID 5)\n% OK';
  await mailbox.locate('INBOX/7/5');
  const message = (await mailbox.fetch([5], 'BODY.PEEK[]')).get(5);
  expect([String(message?.bytes()), message?.is('seen')]).toEqual(['abc', true]);
});

test('a mailbox that is closed while it opens leaves no connection behind', async () => {
  const fake = await fakeImap({ on: () => '' });
  const mailbox = new ImapMailbox(testMailTarget(fake.server).target);
  const opening = mailbox.imap().catch(String);
  await expect.poll(() => fake.commands).toHaveLength(1);
  await mailbox.close();
  fake.line().send('T1 OK [CAPABILITY X] in\r\n');
  expect(await opening).toContain('The mail connection was closed.');
  await expect.poll(() => fake.line().socket.destroyed).toBe(true);
});

test('ids and dates', () => {
  const place = { folder: 'Projects/2026', uidValidity: 1234, uid: 56 };
  expect(parseMailId('Projects/2026/1234/56')).toEqual(place);
  expect(parseMailId('post:Projects/2026/1234/56')).toEqual({ mailbox: 'post', ...place });
  expect(() => parseMailId('INBOX/abc/5')).toThrow(
    'That is not a message id from search (mailbox:folder/uidvalidity/uid).',
  );
  expect(['2026-10-05', '2026-10-29T23:00:00Z'].map(searchDate)).toEqual(['5-Oct-2026', '29-Oct-2026']);
  for (const unclear of ['soon', '03.04.2026', '3/4/2026', '2026-02-31', ''])
    expect(searchDate(unclear)).toBeUndefined();
});

test('a folder whose name is taken for a command stays a name', async () => {
  const { fake, mailbox } = await session({ LIST: '* LIST () "/" {19}\nx"\nT9 DELETE INBOX\n% OK' });
  await mailbox.search('x"\r\nT9 DELETE INBOX', []);
  expect(fake.commands).toContain('SELECT x" T9 DELETE INBOX');
});
