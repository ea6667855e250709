import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AppCommand } from '../../desktop/start/app-command.ts';
import { CompanyActions } from '../../desktop/start/companies/company-actions.ts';
import { companyFolder, removalMark } from '../../machine/companies/companies.ts';
import { joinAs, twoPcs } from '../devices/two-pcs.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { playDesktop } from './played-desktop.ts';

/** Ann's PC, with a company of her own and that of Dana's, for which she works. Only her own runs. */
async function annsPc() {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  await expect
    .poll(async () => (await home.call('devices.list')).filter(({ status }) => status === 'online'))
    .toHaveLength(2);
  await anns.stop();
  const folder = tempFolder();
  const companies = { first: join(folder, 'first'), dir: join(folder, 'others') };
  for (const path of Object.values(companies)) mkdirSync(path);
  renameSync(anns.data, join(companies.dir, 'firm'));

  const started: (string | null)[] = [];
  const command = new AppCommand({ execPath: '' });
  const start = (company: string | null) => {
    const data = companyFolder(companies, company);
    const app = { companies, dataDir: data };
    const quit = () => void desktop.link.stop();
    const actions = { app, company, command, quit, isShown: () => false, show() {}, sweep() {} };
    const parts = { companies: new CompanyActions(actions) };
    const desktop = playDesktop({ data, env: anns.env, companies, parts });
    return desktop;
  };
  command.start = async (company) => {
    started.push(company);
    start(company);
  };
  const window = await start(null).window();
  const isMarked = () => existsSync(join(companies.dir, 'firm', removalMark));
  const annAtHome = async () => (await home.call('people.list')).find(({ name }) => name === 'Ann')?.status;
  return { home, window, started, isMarked, annAtHome };
}

test('a company that does not run is started to tell the firm that this PC leaves it', async () => {
  const { window, started, isMarked, annAtHome } = await annsPc();
  const { companies } = await window.call('companies.list', { facts: true });
  expect(companies[1]).toMatchObject({ id: 'firm', running: false, role: 'employee' });
  await window.call('companies.remove', { id: 'firm' });
  expect([started, isMarked()]).toEqual([['firm'], true]);
  await expect.poll(annAtHome).toBe('revoked');
}, 120_000);

test('where the firm cannot be reached, its person hears that, and the firm once it is back', async () => {
  const { home, window, isMarked, annAtHome } = await annsPc();
  home.child.kill('SIGSTOP');
  const leave = () => window.call('companies.remove', { id: 'firm' });
  await expect(leave()).rejects.toThrow('no PC of the firm can be reached');
  expect(isMarked()).toBe(false);
  home.child.kill('SIGCONT');
  await expect.poll(annAtHome, { timeout: 60_000 }).toBe('revoked');
  await leave();
  expect(isMarked()).toBe(true);
}, 180_000);
