import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { CompanyView } from '../../common/records/company.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { button } from './models-page.ts';

const first: CompanyView = { id: null, label: 'Ada & Co', folder: '/data/first', current: true, role: 'owner' };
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

/** The desktop's window on a PC with these companies. The test plays what the desktop does with them. */
async function openWindow(companies: CompanyView[]) {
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
    if (method === 'companies.export') return { path: '/chosen/backup/Ada', bytes: 1, secrets: 1 };
    return /^companies\./.test(method) ? { ok: true, id: null } : undefined;
  };
  const asked = (method: string) => link.sent(method).map(({ params }) => params);
  await page.goto(`${runtime.url}/#/settings/general`);
  return { page, asked };
}

function item(page: Page, name: string | RegExp) {
  return page.getByRole('menuitem', { name });
}

test('the profile menu leads to each company of the PC, and to a new one', async () => {
  const { page, asked } = await openWindow([first, firm, idle]);
  const openMenu = () => button(page, 'Profile menu').click();
  await openMenu();
  await page.screenshot({ path: '/tmp/dp/menu.png' });
  expect(await seriousProblems(page)).toEqual([]);
  await item(page, /^Unnamed company Employee · Ada · Running/).click();
  await page.screenshot({ path: '/tmp/dp/company.png' });
  expect(await seriousProblems(page)).toEqual([]);
  await item(page, /^Leave This PC leaves, the firm keeps it/).click();
  await page.screenshot({ path: '/tmp/dp/leave.png' });
  await page.getByText(/and the PCs it is linked with drop this one\. The firm keeps the company\./).waitFor();
  await button(page, 'Leave').click();
  await expect.poll(() => asked('companies.remove')).toEqual([{ id: 'company-2' }]);
  await openMenu();
  await item(page, 'Add a company').click();
  await page.screenshot({ path: '/tmp/dp/add.png' });
});

test('settings', async () => {
  const { page } = await openWindow([first, firm, idle]);
  await page.getByText('Ada & Co').first().scrollIntoViewIfNeeded();
  await page.screenshot({ path: '/tmp/dp/settings.png' });
  await button(page, 'Delete').last().click();
  await page.screenshot({ path: '/tmp/dp/delete.png' });
  await button(page, 'Export first…').isVisible();
  await button(page, 'Continue').click();
  await page.screenshot({ path: '/tmp/dp/delete2.png' });
});
