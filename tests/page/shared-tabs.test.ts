import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { StoredTab } from '../../common/records/side-tabs.ts';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { ownPcs } from '../devices/two-pcs.ts';
import { colleagueToken } from '../support/colleague.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage, phoneScreen, signInAddress } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';

const form = `<title>Shop</title><body style="margin:0"><form action="/order">
<input name="by" style="position:fixed;inset:0;width:100%;height:100%;font-size:60px"></form>`;

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** Chooses in the browser menu of the shown tab, and in the menu that follows. */
async function choose(page: Page, ...items: string[]): Promise<void> {
  await button(page, 'Browser menu').click();
  for (const name of items)
    await page.getByRole('menuitem', { name }).or(page.getByRole('menuitemcheckbox', { name })).click();
}

function putTabs(runtime: RuntimeProcess, ...tabs: StoredTab[]): void {
  writeFileSync(join(runtime.data, 'side-tabs.json'), JSON.stringify({ version: 2, spaces: { global: { tabs } } }));
}

/** Types into the page behind the live picture, and sends its form. */
async function order(page: Page, by: string): Promise<void> {
  const picture = page.getByRole('application', { name: /^Browser of .*: Shop/ });
  const { x, y } = (await picture.locator('img').boundingBox())!;
  const isTouch = await page.evaluate(() => matchMedia('(pointer: coarse)').matches);
  await (isTouch ? page.touchscreen.tap(x + 50, y + 50) : page.mouse.click(x + 50, y + 50));
  if (isTouch) await button(page, 'Type').tap();
  await page.keyboard.type(by);
  await page.keyboard.press('Enter');
}

test('an agent that browses on another PC of the person is used from here, and tabs are opened there', async () => {
  const sites = await webSites((path) => (path.startsWith('/order') ? '<title>Thanks</title>Thanks' : form));
  const [home, laptop] = await ownPcs();
  const { id: device } = (await home.call('devices.list')).find(({ self }) => !self)!;
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  await home.call('agents.update', { id: agentId, patch: { deviceId: device } });
  const agentTab = { id: `agent:${agentId}`, panel: 'agent', agentId };
  putTabs(home, { id: 'file:/srv/plan.md', panel: 'file', path: '/srv/plan.md' }, agentTab);

  const page = await openPage(home, { route: `/team/${agentId}` });
  await page.getByText('on Laptop', { exact: true }).waitFor();
  await page.getByRole('definition').getByText('Laptop', { exact: true }).waitFor();
  await home.call('browser.takeover', { agentId, on: true, url: sites.at('1') });
  expect(await laptop.call('browser.list')).toMatchObject([{ agentId }]);
  expect(await home.call('browser.list')).toMatchObject([{ agentId, pc: 'Laptop' }]);
  await button(page, 'Side pane').click();
  await button(page, 'Take over').click();
  await order(page, 'Dana');
  await expect.poll(() => sites.hits).toContain('127.0.0.1/order?by=Dana');
  expect(await button(page, 'Show window').isDisabled()).toBe(true);
  await button(page, 'Hand back').click();
  await page.getByRole('img', { name: 'Browser of Mara: Thanks' }).waitFor();

  await choose(page, 'Open on', 'Laptop');
  await page.getByText('Opened on Laptop').waitFor();
  expect((await laptop.call('tabs.get')).spaces.global).toMatchObject({ shown: agentTab.id });
  const there = await openPage(laptop);
  await button(there, 'Side pane').click();
  await there.getByRole('img', { name: 'Browser of Mara: Thanks' }).waitFor();
  await page.getByRole('tab', { name: 'plan.md' }).click();
  await choose(page, 'Open on', 'Laptop');
  const moved = { id: `file@${device}:/srv/plan.md`, panel: 'file', path: '/srv/plan.md', device };
  await expect.poll(async () => (await home.call('tabs.get')).spaces.global?.tabs[0]).toEqual(moved);
});

test("a colleague uses an agent's browser on their phone while it is shared with them", async () => {
  const sites = await webSites((path) => (path.startsWith('/order') ? '<title>Thanks</title>Thanks' : form));
  const runtime = await launchSetUpRuntime();
  const { agentId } = await firstChat(runtime);
  const { id: max } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  await runtime.call('browser.takeover', { agentId, on: true, url: sites.at('1') });
  await runtime.call('browser.takeover', { agentId, on: false });
  const entry = { id: `agent:${agentId}`, panel: 'agent', agentId };
  putTabs(runtime, entry);
  const page = await openPage(runtime);
  await button(page, 'Side pane').click();
  await choose(page, 'Share with', 'Max');
  await page.getByText('Shared with Max').waitFor();

  const phone = await (await newProfile(phoneScreen)).newPage();
  await phone.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, max) }));
  await button(phone, 'Side pane').tap();
  await button(phone, 'Take over').tap();
  await phone.getByRole('application').waitFor();
  await order(phone, 'Max');
  await expect.poll(() => sites.hits).toContain('127.0.0.1/order?by=Max');
  await button(phone, 'Hand back').tap();

  await button(page, 'Browser menu').click();
  await page.getByRole('menuitem', { name: 'Share with' }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Max', checked: true }).waitFor();
  await page.getByRole('menuitem', { name: 'Stop sharing' }).click();
  await page.getByText('Stopped sharing').waitFor();
  await phone.getByRole('application').waitFor({ state: 'detached' });
  expect(await runtime.call('pane.share', { entry })).toEqual({ ok: true, people: [] });
});
