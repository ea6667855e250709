import fs, { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { readOldProfileNote, writeOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { checkDataFolder } from './check-data-folder.ts';
import { undoCutOffExchange } from './exchange-folders.ts';
import { redeemRepairTicket } from './redeem-ticket.ts';
import { writeTicket } from './repair-ticket.ts';

const version = '1.0.0';

/** A data folder with others beside it. */
function folders() {
  const parent = tempFolder();
  const lines: string[] = [];
  const make = (name: string, schema?: number) => {
    const folder = join(parent, name);
    mkdirSync(folder);
    if (schema === undefined) return folder;
    const db = databaseAt(135, join(folder, 'ostrel.db'));
    db.run("UPDATE meta SET value = ? WHERE key = 'schema'", [String(schema)]);
    db.close();
    return folder;
  };
  const factsOf = (dataDir: string, now?: number) => ({
    dataDir,
    version,
    now,
    note: (line: string) => void lines.push(line),
  });
  return { parent, make, factsOf, lines, names: () => readdirSync(parent).sort() };
}

test('a company that this version cannot open is set aside whole, with the keys of its secrets in both places', () => {
  const { make, factsOf, lines, names } = folders();
  const dataDir = make('Tamsel', 90);
  writeFileSync(join(dataDir, 'runtime.key'), 'key');
  const lock = holdFile(join(dataDir, 'runtime.lock'));
  onTestFinished(() => lock?.close());
  expect(checkDataFolder(factsOf(dataDir))).toEqual({ kind: 'held' });
  lock?.close();

  const checked = checkDataFolder(factsOf(dataDir, 5));
  const path = join(dataDir, '..', 'Tamsel – set aside 1970-01-01 00.00');
  expect(checked).toEqual({ kind: 'moved', aside: path, note: { reason: 'older_schema', schema: 90, path, at: 5 } });
  expect([readOldProfileNote(dataDir)?.path, names()]).toEqual([path, ['Tamsel', basename(path)]]);
  expect([readdirSync(dataDir).sort(), readdirSync(path)]).toEqual([
    ['old-profile.json', 'runtime.key'],
    expect.arrayContaining(['ostrel.db', 'runtime.key']),
  ]);
  expect(lines).toEqual([`old profile set aside (older_schema, schema 90): ${basename(path)} – nothing deleted`]);
  expect(checkDataFolder(factsOf(dataDir))).toEqual({ kind: 'none' });
});

test.each([
  ['new', () => {}],
  ['damaged', (dir: string) => writeFileSync(join(dir, 'ostrel.db'), 'no data'.repeat(999))],
  ['left by an update that failed', failedUpdate],
])('nothing begins anew by itself in a folder that is %s', (_, arrange) => {
  const { make, factsOf, names } = folders();
  const dataDir = make('company');
  arrange(dataDir);
  expect([checkDataFolder(factsOf(dataDir)), names()]).toEqual([{ kind: 'none' }, ['company']]);
});

function failedUpdate(dir: string) {
  databaseAt(135, join(dir, 'ostrel.db')).close();
  const repair = { code: 'migration_failed', dataSchema: 100 };
  writeFileSync(join(dir, 'boot.json'), JSON.stringify({ version, repair }));
}

test('data under the old product name stays there, and a new company starts beside it', () => {
  const { make, factsOf } = folders();
  const [dataDir, legacy] = [make('Tamsel'), make('Orvanta', 100)];
  expect(checkDataFolder(factsOf(dataDir, 1))).toEqual({
    kind: 'moved',
    note: { reason: 'old_folder', schema: 100, path: legacy, at: 1 },
  });
  expect(checkDataFolder(factsOf(dataDir))).toEqual({ kind: 'none' });
});

test.each(['a folder', 'a link'])('a ticket starts a company in %s afresh, and another one brings it back', (place) => {
  const { parent, make, factsOf } = folders();
  const dataDir = join(parent, 'company');
  if (place === 'a link') symlinkSync(make('elsewhere', 120), dataDir, 'junction');
  else make('company', 120);
  const fresh = redeemRepairTicket(factsOf(dataDir), writeTicket(dataDir, version, {}));
  expect(fresh).toMatchObject({ kind: 'moved', note: { reason: 'start_fresh', schema: 120 } });
  writeFileSync(join(dataDir, 'newer'), '');

  const tooOld = redeemRepairTicket(factsOf(dataDir), writeTicket(dataDir, version, { restore: true, appSchema: 119 }));
  expect(tooOld).toMatchObject({ kind: 'failed', told: true });
  expect(readOldProfileNote(dataDir)?.restoreProblem).toMatch(/this Tamsel can no longer open it/);

  const back = redeemRepairTicket(factsOf(dataDir), writeTicket(dataDir, version, { restore: true, appSchema: 120 }));
  expect(back).toMatchObject({ kind: 'moved', note: { reason: 'restored' } });
  expect(readdirSync(dataDir)).toEqual(expect.arrayContaining(['old-profile.json', 'ostrel.db']));
  expect(readdirSync(back.kind === 'moved' ? back.aside : '')).toContain('newer');
});

test.each([
  ['is too old', {}, 10 * 60_000 + 1],
  ['is of another version', { version: '0.9.0' }, 0],
  ['is too long', { more: 'x'.repeat(1024) }, 0],
])('a ticket that %s moves nothing', (_, change, age) => {
  const { make, factsOf, names } = folders();
  const dataDir = make('company', 120);
  const id = writeTicket(dataDir, version, {});
  const file = join(dataDir, `repair-ticket-${id}.json`);
  const ticket = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify({ ...ticket, ...change }));
  writeOldProfileNote(dataDir, { reason: 'x', path: 'y', at: 1 });
  const redeemed = redeemRepairTicket(factsOf(dataDir, ticket.at + age), id);
  expect([redeemed, names()]).toEqual([
    { kind: 'failed', message: expect.stringMatching(/^Your data folder was not moved/) },
    ['company'],
  ]);
});

test('a start that is killed while it sets a company aside leaves it whole, and no key lying about', () => {
  const { make, factsOf, names, parent } = folders();
  for (let step = 1, finished = false; !finished; step++) {
    const dataDir = make('company', 90);
    writeFileSync(join(dataDir, 'runtime.key'), 'key');
    finished = !killedAt(step, () => checkDataFolder(factsOf(dataDir)));
    undoCutOffExchange(dataDir);
    const having = (file: string) => names().filter((name) => existsSync(join(parent, name, file)));
    const [whole] = having('ostrel.db');
    expect([names(), having('runtime.key')], `step ${step}`).toEqual([
      expect.arrayContaining(['company']),
      whole === 'company' ? [whole] : ['company', whole],
    ]);
    for (const name of names()) rmSync(join(parent, name), { recursive: true });
  }
});

/** Lets nothing more happen to any file from the given change on. Says whether it came so far. */
function killedAt(step: number, work: () => unknown): boolean {
  const changes = ['mkdirSync', 'openSync', 'writeFileSync', 'copyFileSync', 'renameSync', 'rmSync'] as const;
  const real = changes.map((name) => fs[name]);
  let count = 0;
  for (const name of changes) {
    const change = fs[name] as (...args: unknown[]) => unknown;
    const dying = (...args: unknown[]) => {
      if (++count >= step) throw new Error('Killed.');
      return change(...args);
    };
    Object.assign(fs, { [name]: dying });
  }
  syncBuiltinESMExports();
  try {
    attempt(work);
  } finally {
    changes.forEach((name, index) => void Object.assign(fs, { [name]: real[index] }));
    syncBuiltinESMExports();
  }
  return count >= step;
}
