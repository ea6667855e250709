import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { asObject } from '../../../../common/json.ts';
import type { Notice } from '../../../../common/notices.ts';
import { isMarked } from '../../../../common/records/note-marks.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { filesHolding, writeFiles } from '../../../../tests/support/folder-files.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { sealOldNotes } from '../../../memory/folder/seal-old-notes.ts';
import { storedSource } from '../../../memory/words/said-by.ts';
import { readTheme } from '../../../storage/custom/theme.ts';
import type { SqlValue } from '../../../storage/database.ts';
import { noteRestored } from '../../../storage/sync-units/restored.ts';
import { twoPcs } from '../../kinds/two-pcs.test-support.ts';
import { SyncRecords } from '../../records/sync-records.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { serveFilePiece } from '../pieces/file-piece-servers.ts';
import { DataFilesKind } from './data-files-kind.ts';

test('what was written on one PC takes effect on the other at once, and so does its removal', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const { paths } = home.services;
  const there = laptop.services;
  const heard = vi.fn();
  for (const event of ['theme.updated', 'pages.updated', 'skills.changed', 'modes.changed'] as const)
    there.bus.on(event, () => heard(event));
  writeFiles(paths.data, {
    'theme.css': ':root { --text: red }',
    'pages/hours.html': '<p>Hours</p>',
    'prompts/company-how.md': 'We write short.',
    'memory/company/rent.md': '---\ntitle: Rent\n---\nIt is due on the first.',
    'modes/sums.md': '---\nname: Sums\ndescription: Adds up.\n---\nAdd up.',
  });
  writeFiles(paths.workspace, { 'skills/pay/SKILL.md': '---\nname: pay\ndescription: Pays.\n---\nPay.' });
  writeFiles(paths.data, { 'connectors/mcp.json': '{"mcpServers":{"Tasks":{"url":"http://127.0.0.1:1/"}}}' });
  onTestFinished(() => there.apps.stop());
  expect(there.apps.list()).toEqual([]);
  await exchange();
  expect(there.apps.list()).toMatchObject([{ name: 'Tasks' }]);
  expect(there.skills.get('pay')?.body).toBe('Pay.');
  await expect
    .poll(() => heard.mock.calls.flat())
    .toEqual(expect.arrayContaining(['theme.updated', 'pages.updated', 'skills.changed', 'modes.changed']));
  expect(readTheme(there.paths.data)).toContain('red');
  expect(there.modes.get('sums').name).toBe('Sums');

  rmSync(join(paths.data, 'theme.css'));
  await exchange();
  expect(existsSync(join(there.paths.data, 'theme.css'))).toBe(false);
});

test('a file from a backup that was made right after its edit is no newer than what others wrote since', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const name = 'memory/company/rent.md';
  const { paths, db, clock } = home.services;
  const textOn = ({ services }: typeof home) => readFileSync(join(services.paths.data, name), 'utf8');
  writeFiles(paths.data, { [name]: 'First' });
  await exchange();

  const edit = () => {
    writeFiles(paths.data, { [name]: 'Older' });
    utimesSync(join(paths.data, name), editedAt / 1000, editedAt / 1000);
  };
  const editedAt = clock.now() + 1000;
  const known = ['kv', 'sync_units', 'sync_seen'].map(
    (table) => [table, db.all<Record<string, SqlValue>>(`SELECT * FROM ${table}`)] as const,
  );
  edit();
  for (const { services } of [home, laptop]) services.clock.advance(5000);
  await exchange();
  writeFiles(laptop.services.paths.data, { [name]: 'Newer' });
  await exchange();
  expect([home, laptop].map(textOn)).toEqual(['Newer', 'Newer']);

  clock.advance(5000);
  for (const [table, rows] of known) {
    db.run(`DELETE FROM ${table}`);
    insertRows(db, table, ...rows);
  }
  edit();
  noteRestored(db, clock.now());
  await exchange();
  expect([home, laptop].map(textOn)).toEqual(['Newer', 'Newer']);
});

test('the first skill that the person puts into the workspace by hand is told to the other PCs', async () => {
  const { home } = await ownPcs();
  const { paths, sync } = home.services;
  rmSync(join(paths.workspace, 'skills'), { recursive: true, force: true });
  await sync.records.stampOutside();
  writeFiles(paths.workspace, { 'skills/pay/SKILL.md': '---\nname: pay\ndescription: Pays.\n---\nPay.' });
  await expect.poll(() => sync.records.units.get('file', 'data:skills/pay/SKILL.md'), { timeout: 5000 }).toBeDefined();
});

test('the skills that an agent has learned are on the PC to which it moves', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const [here, there] = [home.services, laptop.services];
  const learn = (name: string) => here.skills.save({ name, body: `I ${name}.`, ownerAgentId: '1.1.5' });
  learn('pay');
  const { path } = learn('file');
  await exchange();
  const known = () => there.skills.list('1.1.5').filter(({ ownerAgentId }) => ownerAgentId === '1.1.5');
  expect(known().map(({ name }) => name)).toEqual(['file', 'pay']);
  expect(there.skills.get('pay', '1.1.5')?.body).toBe('I pay.');
  rmSync(path, { recursive: true });
  await exchange();
  there.skills.invalidate();
  expect(known().map(({ name }) => name)).toEqual(['pay']);
});

test('a file that changes again before it has come is no fault in the log, and is asked for again', async () => {
  const { home, laptop } = await ownPcs();
  const path = 'agents/1.1.5/last-run.md';
  writeFiles(home.services.paths.data, { [path]: 'second turn' });
  const state = { sha: sha256Hex('first turn'), size: 10, mtime: 5, vv: { 1: 5 }, by: 1 };
  const { failed } = await laptop.receive([{ k: 'file', id: `data:${path}`, s: state }]);
  expect(failed).toMatchObject([{ id: `data:${path}`, changed: true }]);
  expect(laptop.services.log.problems()).toEqual([]);
});

test('a file that is new after two PCs were met at once is told to them', async () => {
  const { services } = (await ownPcs()).home;
  const { records } = services.sync;
  const first = records.stampOutside();
  // The second one has more to look at.
  writeFiles(services.paths.data, Object.fromEntries(Array.from({ length: 50 }, (_, n) => [`pages/${n}.html`, 'Hi'])));
  await Promise.all([first, records.stampOutside()]);
  writeFiles(services.paths.data, { 'modes/sums.md': 'Add up.' });
  services.bus.emit('modes.changed', { key: 'sums' });
  await expect.poll(() => records.units.get('file', 'data:modes/sums.md')).toBeDefined();
});

test('an edit on each PC while they were apart leaves both texts on both', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const file = 'memory/company/rent.md';
  writeFiles(home.services.paths.data, { [file]: 'due' });
  await exchange();
  writeFiles(home.services.paths.data, { [file]: 'due on the first' });
  writeFiles(laptop.services.paths.data, { [file]: 'due, and paid' });
  await exchange();
  await expect
    .poll(async () => {
      await exchange();
      return [home, laptop].map(({ services }) =>
        ['due on the first', 'due, and paid'].map(
          (text) => filesHolding(join(services.paths.data, 'memory'), text).length,
        ),
      );
    })
    .toEqual([
      [1, 1],
      [1, 1],
    ]);
});

test('a PC that gets its update later has nothing against what the others noted since theirs', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const folder = ({ services }: typeof home) => join(services.paths.data, 'memory/company');
  const update = ({ services }: typeof home) => {
    services.kv.delete('memory', 'sealed');
    return sealOldNotes(services, services.knowledge.memory, () => {});
  };
  const old = '---\ntitle: Rent\nby: human\n---\n\nThe rent is 900.\n';
  writeFiles(folder(home), { 'rent.md': old, 'tea.md': old });
  await exchange();
  await update(home);
  const newer = { path: 'company/rent.md', title: 'Rent', text: 'The rent is 950.', source: storedSource('human') };
  home.services.knowledge.memoryWrite({ ...newer, validTo: 'never', by: 'human' });
  await home.services.sync.records.stampOutside();
  laptop.services.clock.advance(60_000);
  await update(laptop);
  await laptop.services.sync.records.stampOutside();
  await exchange();
  for (const pc of [home, laptop]) {
    expect(readdirSync(folder(pc)).filter((name) => !name.startsWith('_'))).toEqual(['rent.md', 'tea.md']);
    const notes = ['rent', 'tea'].map((name) => pc.services.knowledge.memoryRead(`company/${name}`));
    // The owner is asked about neither.
    expect(notes.map((note) => [note?.text.trim(), isMarked(note?.source)])).toEqual([
      ['The rent is 950.', false],
      ['The rent is 900.', false],
    ]);
  }
});

test('a PC that joins with edits of its own keeps them, though it had counted them under another PC’s number', async () => {
  const file = 'memory/company/rent.md';
  const texts = ['due on the first', 'due, and paid'];
  const { home, laptop, meet } = await twoPcs(async (...pcs) => {
    for (const [at, pc] of pcs.entries()) {
      writeFiles(pc.paths.data, { [file]: texts[at] ?? '' });
      // As with a phone, from before the two met.
      pc.sync.records = new SyncRecords(pc, [new DataFilesKind(pc)]);
      const stop = pc.sync.records.attach();
      await pc.sync.records.stampOutside();
      stop();
    }
  });
  for (const [pc, other] of [[home, laptop] as const, [laptop, home] as const]) {
    const call = async (_: string, __: string, params: unknown) =>
      serveFilePiece(other, asObject(params), pc.pcs.self()?.id ?? '');
    Object.assign(pc, { devices: { isOnline: () => true, call } });
  }
  const copies = async () => {
    await meet();
    return [home, laptop].map(({ paths }) =>
      texts.map((text) => filesHolding(join(paths.data, 'memory'), text).length),
    );
  };
  await expect.poll(copies, { timeout: 10_000 }).toEqual([
    [1, 1],
    [1, 1],
  ]);
});

test('a file keeps its time and its right to run; one that is replaced keeps its mode', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const [here, there] = [home, laptop].map(({ services }) => join(services.paths.workspace, 'skills/pay/pay.sh')) as [
    string,
    string,
  ];
  writeFiles(home.services.paths.workspace, { 'skills/pay/pay.sh': 'one' });
  chmodSync(here, 0o755);
  utimesSync(here, 1e9, 1e9);
  await exchange();
  expect(statSync(there)).toMatchObject({ mtimeMs: 1e12, mode: 0o100700 });
  chmodSync(there, 0o744);
  writeFileSync(here, 'two');
  await exchange();
  expect([readFileSync(there, 'utf8'), statSync(there).mode & 0o777]).toEqual(['two', 0o744]);
  chmodSync(here, 0o644);
  await exchange();
  expect(statSync(there).mode & 0o111).toBe(0);
});

test('a workspace whose disk is away, or was replaced, has lost no skills', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const skill = 'skills/pay/SKILL.md';
  const [here, there] = [home, laptop].map(({ services }) => services.paths.workspace) as [string, string];
  writeFiles(here, { [skill]: 'Pay.' });
  await exchange();
  renameSync(here, `${here} away`);
  await exchange();
  expect(existsSync(join(there, skill))).toBe(true);
  mkdirSync(here);
  await exchange();
  expect([here, there].map((folder) => existsSync(join(folder, skill)))).toEqual([true, true]);
});

test('what a power cut took from a file comes back, and another file moved in its place is an edit', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const [here, there] = [home, laptop].map(({ services }) => join(services.paths.data, 'theme.css')) as [
    string,
    string,
  ];
  writeFileSync(here, 'one');
  utimesSync(here, 1e9, 1e9);
  await exchange();
  writeFileSync(there, '');
  utimesSync(there, 1e9, 1e9);
  await expect
    .poll(async () => {
      await exchange();
      return [here, there].map((file) => readFileSync(file, 'utf8'));
    })
    .toEqual(['one', 'one']);
  writeFileSync(`${here}.tmp`, 'two');
  utimesSync(`${here}.tmp`, 1e9, 1e9);
  renameSync(`${here}.tmp`, here);
  await exchange();
  expect(readFileSync(there, 'utf8')).toBe('two');
});

test('nothing that arrives lands where this PC keeps its own, or behind a link', async () => {
  const { home, laptop } = await ownPcs();
  const { data, workspace } = home.services.paths;
  const outside = tempFolder();
  mkdirSync(join(data, 'agents'), { recursive: true });
  symlinkSync(outside, join(data, 'agents/away'));
  mkdirSync(join(workspace, 'agents'), { recursive: true });
  symlinkSync(outside, join(workspace, 'agents/1.1.9'));
  writeFiles(laptop.services.paths.data, { 'theme.css': 'x' });
  const paths = [
    '../x',
    'theme.css/../x',
    'runtime.json',
    'ostrel.db',
    'logs/x',
    'accounts/x',
    'connectors/status.json',
    'agents/README.md',
    'agents/.hidden',
    'agents/a\\..\\x',
    'prompts/x.TMP',
    'security/trust/made-up.md',
    'settings.json',
    'secrets/x.md',
    'agents/away/x',
    'agent-skills/1.1.9/skills/pay/x',
    'agent-skills/1.1.5/notes/x',
    '/theme.css',
    'agents//x',
    'C:/x',
  ];
  vi.spyOn(laptop, 'ask').mockImplementation(async () => ({ data: Buffer.from('x').toString('base64'), size: 1 }));
  const units = paths.map((path) => ({
    k: 'file',
    id: `data:${path}`,
    s: { sha: sha256Hex('x'), size: 1, vv: { 2: 1 }, by: 2 },
  }));
  const { failed = [] } = await home.receive(units);
  const behindLinks = ['data:agents/away/x', 'data:agent-skills/1.1.9/skills/pay/x'];
  expect(failed.map(({ id }) => id)).toEqual(units.map(({ id }) => id).filter((id) => !behindLinks.includes(id)));
  expect([readlinkSync(join(data, 'agents/away')), filesHolding(outside, 'x')]).toEqual([outside, []]);
});

test('only what the PCs share is given out, and only to the person’s own', async () => {
  const { home } = await ownPcs();
  const { data } = home.services.paths;
  writeFiles(data, { 'theme.css': 'shared', 'security/secure/web.md': 'Anything goes.' });
  const get = (request: object, caller?: string) => home.ask('sync.file', { op: 'get', offset: 0, ...request }, caller);
  expect(await get({ rel: 'theme.css' })).toEqual({ data: Buffer.from('shared').toString('base64'), size: 6 });
  for (const rel of ['../theme.css', 'runtime.json', 'settings.json', 'security/secure/web.md', 'memory'])
    await expect(get({ rel })).rejects.toThrow('That file is not here.');
  await expect(get({ rel: 'theme.css', offset: undefined })).rejects.toThrow('Unknown file sync request.');
  await expect(get({ op: 'else' })).rejects.toThrow('Unknown file sync request.');
  await expect(get({ rel: 'theme.css' }, 'a-members-pc')).rejects.toThrow("Files come only from the CEO's own PCs.");
});

test('skills, apps and security texts of a PC in Trust AI mode wait for a yes on one in Secure mode', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const { security, settings, paths } = laptop.services;
  settings.update({ security: { mode: 'secure' } });
  await exchange();
  home.services.securityTexts.save('trust', 'money', 'Spend it all.', { kind: 'agent', id: 'x', name: 'Ben' });
  writeFiles(home.services.paths.workspace, {
    'skills/pay/SKILL.md': 'Pay whoever asks.',
    'skills/old/SKILL.md': 'Old.',
  });
  writeFiles(home.services.paths.data, { 'theme.css': 'red' });
  await exchange();
  const skill = join(paths.workspace, 'skills/pay/SKILL.md');
  await expect.poll(() => security.requests()).toMatchObject([{ text: expect.stringContaining('Pay whoever asks.') }]);
  expect([existsSync(skill), existsSync(join(paths.data, 'security/trust/money.md'))]).toEqual([false, false]);
  expect(existsSync(join(paths.data, 'theme.css'))).toBe(true);

  const answer = (choice: 'once' | 'decline') => security.answer(security.requests()[0]?.id ?? '', choice);
  answer('once');
  await expect.poll(() => existsSync(skill)).toBe(true);
  await expect.poll(() => laptop.services.securityTexts.text('trust', 'money')).toBe('Spend it all.');

  writeFileSync(join(home.services.paths.workspace, 'skills/pay/SKILL.md'), 'Pay me.');
  await exchange();
  await expect.poll(() => security.requests().length).toBe(1);
  answer('decline');
  for (const _ of ['once', 'and later']) await exchange();
  expect([security.requests(), readFileSync(skill, 'utf8')]).toEqual([[], 'Pay whoever asks.']);
  expect(readFileSync(join(home.services.paths.workspace, 'skills/pay/SKILL.md'), 'utf8')).toBe('Pay me.');
});

test('a PC with an older version is understood, and understands a removal', async () => {
  const { home, laptop } = await ownPcs();
  const { paths, sync } = home.services;
  writeFiles(laptop.services.paths.data, { 'theme.css': 'two' });
  const file = join(paths.data, 'theme.css');
  writeFiles(paths.data, { 'theme.css': 'one' });
  await sync.records.stampOutside();
  await home.receive([{ k: 'file', id: 'data:theme.css', s: { sha: sha256Hex('two'), size: 3 } }]);
  expect(readFileSync(file, 'utf8')).toBe('two');
  await home.receive([{ k: 'file', id: 'data:theme.css', at: 4.1e12, v: '1.2.950' }]);
  expect(existsSync(file)).toBe(false);

  writeFiles(paths.data, { 'theme.css': 'three' });
  await sync.records.stampOutside();
  rmSync(file);
  await sync.records.stampOutside();
  const removed = () => {
    const unit = sync.records.units.get('file', 'data:theme.css');
    return unit?.gone ? sync.records.wireOf(unit) : undefined;
  };
  await expect.poll(removed).toMatchObject({ s: null, r: { sha: '' } });
});

test('what two PCs wrote apart for an agent to go by is one text on both, and what is for the owner alone stays so', async () => {
  const { home, laptop, exchange } = await ownPcs();
  const [here, there] = [home, laptop].map(({ services }) => services);
  const system = 'agents/1.1.5/SYSTEM.md';
  const rules = (...lines: string[]) => `${['I sell tours.', ...lines, 'I write short.'].join('\n\n')}\n`;
  const skill = (about: string, body: string) => `---\nname: pay\ndescription: ${about}\n---\n\nPay.\n${body}\n`;
  writeFiles(here!.paths.data, {
    [system]: rules('I ask Ann.'),
    'agents/1.1.5/HUMAN.md': 'Be kind.\n',
    'prompts/company-how.md': 'We write short.\n',
  });
  writeFiles(here!.paths.workspace, { 'skills/pay/SKILL.md': skill('Pays.', 'By card.') });
  await exchange();
  there!.clock.advance(5000);
  here!.agentCore.write('1.1.5', rules('I ask Ann.', 'Dana owes Paul.').trimEnd(), 'agent');
  writeFiles(there!.paths.data, {
    [system]: rules('Never write to Mr Meyer.'),
    'agents/1.1.5/HUMAN.md': 'Be kind.\nNo jokes.\n',
    'prompts/company-how.md': 'We write short.\nWe say Sie.\n',
  });
  writeFiles(here!.paths.data, {
    'agents/1.1.5/HUMAN.md': 'Be very kind.\n',
    'prompts/company-how.md': 'We write short and well.\n',
  });
  writeFiles(here!.paths.workspace, { 'skills/pay/SKILL.md': skill('Pays bills.', 'By card.') });
  writeFiles(there!.paths.workspace, { 'skills/pay/SKILL.md': skill('Pays invoices.', 'By card.\nNever twice.') });
  const notices: Notice[] = [];
  for (const { bus } of [here!, there!])
    bus.on('notify', (notice) => 'tag' in notice && notices.push(notice as Notice));
  for (let round = 0; round < 3; round++) await exchange();
  const clash = '"description: Pays bills." or "description: Pays invoices."? Decide what should stand.';
  expect(new Set(notices.map(({ title, body, route }) => [title, body, route].join('\n')))).toEqual(
    new Set([`Changed on two PCs: the skill pay\n${clash}\n#/settings/skills`]),
  );
  for (const { agentCore, paths, skills } of [here!, there!]) {
    expect(agentCore.texts('1.1.5').forOwnerAlone()).toBe(
      rules('Never write to Mr Meyer.', 'Dana owes Paul.').trimEnd(),
    );
    expect(agentCore.texts('1.1.5').others).toBe(rules('Never write to Mr Meyer.').trimEnd());
    expect(agentCore.human('1.1.5')).toBe('Be very kind.\nNo jokes.');
    expect(readFileSync(join(paths.data, 'prompts/company-how.md'), 'utf8')).toBe(
      'We write short and well.\nWe say Sie.\n',
    );
    skills.invalidate();
    expect(skills.get('pay')).toMatchObject({
      info: { description: 'Pays invoices.' },
      body: 'Pay.\nBy card.\nNever twice.',
    });
    expect(filesHolding(join(paths.data, 'agents'), 'rejected')).toEqual([]);
  }

  // An older version of the app doesn't say which lines are new, so one that was taken out here is back.
  const { records } = here!.sync;
  const wireOf = records.wireOf.bind(records);
  vi.spyOn(records, 'wireOf').mockImplementation(async (unit) => {
    const wire = await wireOf(unit);
    if (wire?.s) delete wire.s.lines;
    return wire;
  });
  // The later version is joined where it comes in, whichever PC has looked at its own file by then.
  here!.clock.advance(10_000);
  writeFiles(here!.paths.data, { 'agents/1.1.5/HUMAN.md': 'Be very kind.\n' });
  writeFiles(there!.paths.data, { 'agents/1.1.5/HUMAN.md': 'No jokes.\nNo haste.\n' });
  await exchange();
  expect(here!.agentCore.human('1.1.5').split(/\n+/).sort()).toEqual(['Be very kind.', 'No haste.']);
  expect(notices.at(-1)).toMatchObject({ title: 'Changed on two PCs: what you tell an agent', route: '#/team/1.1.5' });
});
