import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { CompanyView } from '../../common/records/company.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { button } from './models-page.ts';

const own: CompanyView = { id: null, label: 'Ada & Co', folder: '/data/first', current: true, role: 'owner' };
const firm: CompanyView = {
  id: 'company-2',
  label: 'company-2',
  folder: '/companies/company-2',
  current: false,
  running: true,
  role: 'employee',
  title: 'Employee · Ada',
};
const idle: CompanyView = {
  id: 'bakery',
  label: 'Bakery',
  folder: '/companies/bakery',
  current: false,
  running: false,
};

/** The desktop's window on a PC with these companies. What the desktop does with them is played. */
async function openWindow(companies: CompanyView[], route = '/settings/general') {
  const runtime = await launchSetUpRuntime();
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(() => {
    Object.assign(globalThis.ostrel!, { files: { pickFolder: async (purpose: string) => `/chosen/${purpose}` } });
  });
  link.answer = ({ method }) => {
    if (method === 'companies.list') return { companies };
    if (method === 'companies.export') return { path: '/chosen/backup/Ada', bytes: 1, secrets: 1, leftOut: '/work' };
    return /^companies\./.test(method) ? { ok: true, id: null } : undefined;
  };
  const asked = (method: string) => link.sent(method).map(({ params }) => params);
  await page.goto(`${runtime.url}/#${route}`);
  return { runtime, link, page, asked };
}

const item = (page: Page, name: string | RegExp): Locator => page.getByRole('menuitem', { name });

test('the profile menu leads to each company of the PC, and to a new one', async () => {
  const { page, asked } = await openWindow([own, firm, idle]);
  const openMenu = () => button(page, 'Profile menu').click();
  await openMenu();
  await item(page, /^Bakery Not running/).click();
  expect(await item(page, /^Export…/).isDisabled()).toBe(true);
  await item(page, /^Open In a window/).click();
  await expect.poll(() => asked('companies.open')).toEqual([{ id: 'bakery' }]);

  await openMenu();
  await item(page, /^Unnamed company Employee · Ada · Running/).click();
  expect(await seriousProblems(page)).toEqual([]);
  await item(page, /^Leave This PC leaves, the firm keeps it/).click();
  const question = page.getByRole('dialog', { name: 'Leave company-2?' });
  await question.getByText('the PCs it is linked with drop this one. The firm keeps the company.').waitFor();
  await button(question, 'Leave').click();
  await expect.poll(() => asked('companies.remove')).toEqual([{ id: 'company-2' }]);

  await openMenu();
  await item(page, 'Add a company').click();
  await item(page, /^Join an existing company/).click();
  await expect.poll(() => asked('companies.open').at(-1)).toEqual({ create: true, start: 'join' });
});

test('a company is deleted only by its name, and may be exported before', async () => {
  const { page, link, asked } = await openWindow([own, idle]);
  await button(page, 'Delete').first().click();
  const dialog = page.getByRole('dialog', { name: 'Delete Ada & Co?' });
  await dialog.getByText('; its workspace folder in your user folder stays.').waitFor();
  await button(dialog, 'Export first…').click();
  await page
    .getByText('/chosen/backup/Ada – without the agents’ files in /work. secrets.csv holds 1 secret readable')
    .waitFor();
  expect(asked('companies.export')).toEqual([{ id: null, dir: '/chosen/backup' }]);

  await button(dialog, 'Continue').click();
  expect(await seriousProblems(page)).toEqual([]);
  await page.keyboard.type('Ada');
  await page.keyboard.press('Enter');
  expect(await button(dialog, 'Delete').isDisabled()).toBe(true);
  await page.keyboard.type(' & co ');
  link.refuse = ({ method }) =>
    method === 'companies.remove' ? { code: 'unavailable', message: 'Not now.' } : undefined;
  await page.keyboard.press('Enter');
  await page.getByText('Not now.').waitFor();
  link.refuse = () => undefined;
  await button(dialog, 'Delete').click();
  await dialog.waitFor({ state: 'detached' });
  expect(asked('companies.remove')).toEqual([{ id: null }, { id: null }]);
});

test('the only company stays, and one that was made to join another begins with that', async () => {
  const { runtime, page } = await openWindow([{ ...own, start: 'join' }]);
  await page.getByText('Open in this window · the only company on this PC').waitFor();
  expect(await button(page, 'Delete').isDisabled()).toBe(true);
  await runtime.call('settings.update', { onboarding: { step: 'tour' } });
  await page.evaluate(() => void (location.hash = '#/tasks'));
  await page.getByRole('heading', { name: 'Connect to an existing company' }).waitFor();
});

test('a company that was joined again elsewhere on this PC stands in its menu once, and is entered where it lies', async () => {
  const closed = { ...idle, id: 'old', label: 'Ada & Co', closed: 'replaced' } as const;
  const left = { ...idle, closed: 'removed' } as const;
  const { page, link, asked } = await openWindow([{ ...own, start: 'join' }, closed, left], '/settings/devices');
  await button(page, 'Profile menu').click();
  await item(page, /^Bakery This PC was removed · Not running/).waitFor();
  expect(await item(page, /^Ada & Co/).count()).toBe(1);
  await page.keyboard.press('Escape');

  const details = { leftCompany: 'bakery' };
  link.refuse = ({ method }) =>
    method === 'remote.connect' ? { code: 'conflict', message: 'This PC has Bakery already.', details } : undefined;
  await page.getByLabel('Company ID or My ID').fill('125002758');
  await button(page, 'Join').click();
  await page.getByText('This PC has Bakery already.').waitFor();
  await button(page, 'Open it').click();
  await expect.poll(() => asked('companies.open')).toEqual([{ id: 'bakery' }]);
  expect(asked('companies.remove')).toEqual([]);

  await page.evaluate(() => void (location.hash = '#/settings/general'));
  await page.getByText('Closed copy from before this PC joined again').waitFor();
});
