import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { leftStopAt } from '../../../machine/companies/left-stop.ts';
import { runtimeLock } from '../../../machine/companies/running-company.ts';
import { writeRuntimeJson } from '../../../machine/companies/runtime-json.ts';
import { stopOtherCompanies } from '../../../machine/companies/stop-other-companies.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { AppCommand } from '../app-command.ts';
import { CompanyActions } from './company-actions.ts';
import { startPeers } from './launcher-peers.ts';
import { markRemoved } from './removal-mark.ts';
import { type SweepOptions, sweepRemoved } from './sweep-removed.ts';

/** The first company, and two others beside it. */
function thisPc(company: string | null = null) {
  const parent = tempFolder();
  const companies = { first: join(parent, 'Tamsel'), dir: join(parent, 'Tamsel Companies') };
  for (const folder of [companies.first, join(companies.dir, 'studio'), join(companies.dir, 'company-2')]) {
    mkdirSync(folder, { recursive: true });
  }
  const did: unknown[] = [];
  const command = new AppCommand({ execPath: '/tamsel' });
  vi.spyOn(command, 'start').mockImplementation(async (...start) => void did.push(start));
  const dataDir = company ? join(companies.dir, company) : companies.first;
  const note = (what: string) => () => void did.push(what);
  const actions = new CompanyActions({
    app: { companies, dataDir },
    company,
    command,
    isShown: () => true,
    show: note('show'),
    quit: note('quit'),
    sweep: note('sweep'),
    startMs: 0,
  });
  return { parent, companies, command, actions, did };
}

test('companies are opened and made, each by a process of its own', async () => {
  const { actions, companies, did } = thisPc();
  expect(await actions.open({})).toEqual({ ok: true, id: null });
  expect(await actions.open({ id: 'studio' })).toEqual({ ok: true, id: 'studio' });
  expect(await actions.open({ create: true, start: 'join' })).toEqual({ ok: true, id: 'company-3' });
  expect(existsSync(join(companies.dir, 'company-3'))).toBe(true);
  expect(did).toEqual(['show', ['studio'], ['company-3', '--start=join']]);
  for (const folder of [companies.first, join(companies.dir, 'studio')]) markRemoved(folder, '');
  for (const id of [null, 'studio', 'unknown'])
    await expect(actions.open({ id })).rejects.toMatchObject({ code: 'not_found' });
  await expect(actions.open({ id: '../up' })).rejects.toMatchObject({ code: 'bad_request' });
});

test('a company is marked before it goes, and the last one stays', async () => {
  const { actions, companies, did } = thisPc('studio');
  await actions.remove({ id: 'company-2' });
  await actions.remove({ id: 'studio' });
  await expect.poll(() => did).toEqual(['sweep', [null], 'quit']);
  await expect(actions.remove({ id: null })).rejects.toMatchObject({ code: 'conflict' });
  expect(readdirSync(companies.first)).toEqual([]);
});

test('a linked company that does not start or answer is removed only once its person knows that nobody hears of it', async () => {
  const { actions, companies, did } = thisPc();
  const remove = (id: string) => actions.remove({ id, isLinked: true });
  const now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now - dayMs);
  const refusal = 'does not start, so its other PCs cannot hear that this one leaves';
  await expect(remove('studio')).rejects.toThrow(refusal);
  clock.mockRestore();
  await expect(remove('studio')).rejects.toThrow(refusal);
  await remove('studio');
  expect(did.splice(0)).toEqual([['studio', '--background'], ['studio', '--background'], 'sweep']);

  const hanging = join(companies.dir, 'company-2');
  const lock = holdFile(runtimeLock(hanging));
  onTestFinished(() => lock?.close());
  const nobodyListens = 1;
  writeRuntimeJson(hanging, nobodyListens, 'otl_token');
  await expect(remove('company-2')).rejects.toThrow('does not answer');
  expect(did).toEqual([]);
  await remove('company-2');
  expect(did).toEqual(['sweep']);
});

test('the emergency stop also reaches a company that is only just starting, and is left to one that ends', async () => {
  const { companies } = thisPc();
  const [starting, ending] = ['studio', 'company-2'].map((id) => join(companies.dir, id)) as [string, string];
  writeFileSync(join(ending, 'ostrel.db'), '');
  const [lock, other] = [starting, ending].map((folder) => holdFile(runtimeLock(folder)));
  onTestFinished(() => lock?.close());
  const asked: unknown[] = [];
  const runtime = createServer(async (request, response) => {
    asked.push(await json(request));
    response.end(JSON.stringify({ id: 1, result: {} }));
  });
  onTestFinished(() => void runtime.close());
  const stop = stopOtherCompanies({ companies, dataDir: companies.first });
  other?.close();
  await new Promise<void>((listens) => runtime.listen(0, '127.0.0.1', listens));
  writeRuntimeJson(starting, (runtime.address() as AddressInfo).port, 'otl_token');
  await stop;
  expect(asked).toMatchObject([{ method: 'work.stop' }]);
  expect([starting, ending].map(leftStopAt)).toEqual([undefined, expect.any(Number)]);
});

test('one company that is slow to start is named, and keeps the emergency stop from no other one', async () => {
  const { companies } = thisPc();
  const slow = join(companies.dir, 'studio');
  const lock = holdFile(runtimeLock(slow));
  onTestFinished(() => lock?.close());
  writeFileSync(join(slow, 'boot.json'), JSON.stringify({ version: '1.0.0', attempts: 1, phase: 'starting' }));
  mkdirSync(runtimeLock(join(companies.dir, 'company-2')));
  let now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += 2000));
  onTestFinished(() => clock.mockRestore());
  expect(await stopOtherCompanies({ companies, dataDir: companies.first })).toMatchObject({ goOn: ['studio'] });
});

test('removed companies go to the recycle bin once nobody runs them; of the first, all but its folder', async () => {
  const { companies, parent } = thisPc();
  const bin = join(parent, 'bin');
  mkdirSync(bin);
  const [told, lines]: [string[], string[]] = [[], []];
  const studio = join(companies.dir, 'studio');
  const otherDrive = join(parent, 'drive', 'studio');
  mkdirSync(join(parent, 'drive'));
  renameSync(studio, otherDrive);
  symlinkSync(otherDrive, studio);
  let refusals = 1;
  const options: SweepOptions = {
    companies,
    company: 'company-2',
    async trash(path) {
      if (refusals-- > 0) throw new Error('busy');
      renameSync(path, join(bin, basename(path)));
    },
    dropSignInEntries: async () => {},
    notify: (title, body) => void told.push(`${title}: ${body}`),
    log: (line) => void lines.push(line),
    waitMs: 1,
  };
  writeFileSync(join(companies.first, 'ostrel.db'), '');
  markRemoved(companies.first, ' Ada & Co ');
  markRemoved(studio, '');
  const lock = holdFile(join(studio, 'runtime.lock'));
  onTestFinished(() => lock?.close());
  await sweepRemoved(options);
  const first = expect.stringMatching(/^Tamsel – removed \d{4}-\d\d-\d\d$/);
  expect([readdirSync(bin), readdirSync(companies.first)]).toEqual([[first], ['company-removed.json', 'lockfile']]);
  expect(told).toEqual([
    'Company removed: Ada & Co is in the recycle bin.',
    'Company not removed: studio did not end, so its folder stays here. It goes to the recycle bin at the next start.',
  ]);
  lock?.close();
  await sweepRemoved(options);
  expect([readdirSync(bin), lines.at(-1)]).toEqual([[first, 'studio'], 'company studio moved to the recycle bin']);
  expect(listCompanies({ companies, dataDir: '' }).map(({ id }) => id)).toEqual(['company-2']);
});

test('a company that is removed while another one leaves goes as well', async () => {
  const { companies } = thisPc();
  const gone: string[] = [];
  markRemoved(join(companies.dir, 'studio'), '');
  await sweepRemoved({
    companies,
    company: null,
    async trash(path) {
      gone.push(basename(path));
      markRemoved(join(companies.dir, 'company-2'), '');
      rmSync(path, { recursive: true });
    },
    dropSignInEntries: async () => {},
    notify() {},
    log() {},
    waitMs: 1,
  });
  expect(gone).toEqual(['studio', 'company-2']);
});

test('one start by Windows starts the other companies that open at sign-in, once', async () => {
  const { companies, command, did } = thisPc();
  const settings = '{ "preferences": { "openAtLogin": true, /* yes */ } }';
  for (const id of ['studio', 'company-2']) writeFileSync(join(companies.dir, id, 'settings.json'), settings);
  writeFileSync(join(companies.dir, 'company-2', 'run-state.json'), '{"state":"running","at":7}');
  await startPeers({ companies, company: null, command, bootAt: 7 });
  expect(did).toEqual([['studio', '--background', '--launcher', '--launcher-peer']]);
});
