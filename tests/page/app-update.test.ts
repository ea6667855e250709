import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { UpdateState } from '../../common/records/update-state.ts';
import { seriousProblems } from './accessibility.ts';
import { desktopWindow, newProfile } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { button } from './models-page.ts';

declare const updater: { tell(state: object): void; asked: string[]; ready: boolean[] };

/** The desktop's window, whose updater the test plays. */
async function openWindow(width = desktopWindow.viewport.width) {
  const runtime = await launchSetUpRuntime();
  const page = await (await newProfile({ viewport: { width, height: 800 } })).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(() => {
    const asked: string[] = [];
    const ready: boolean[] = [];
    Object.assign(globalThis, { updater: { asked, ready } });
    Object.assign(globalThis.ostrel!, {
      updates: {
        state: async () => ({ status: 'idle' }),
        apply: async () => void asked.push('apply'),
        defer: async () => void asked.push('defer'),
        setReady: (is: boolean) => void ready.push(is),
      },
      onUpdate: (listener: () => void) => Object.assign(updater, { tell: listener }),
    });
  });
  await page.goto(`${runtime.url}/#/chats`);
  await expect.poll(() => page.evaluate(() => updater.tell !== undefined)).toBe(true);
  return page;
}

const tell = (page: Page, state: Omit<UpdateState, 'ok'>) => page.evaluate((state) => updater.tell(state), state);
const asked = (page: Page) => page.evaluate(() => updater.asked);

test('the window shows its app’s update, and restarts when the person or the clock says so', async () => {
  const page = await openWindow();
  await tell(page, { status: 'available', automaticInstall: true });
  await button(page, 'Update').click();
  await tell(page, { status: 'downloading', percent: 42.6 });
  await page.getByText('43%').waitFor();
  expect(await button(page, 'Downloading (43 %)').isDisabled()).toBe(true);
  await tell(page, { status: 'downloaded', availableVersion: '2.0.0', restartAt: Date.now() + 9200 });
  await page.getByText('Restarting in 10 s').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await button(page, 'Later').click();
  await tell(page, { status: 'downloaded', availableVersion: '2.0.0' });
  await button(page, 'Restart to update').click();
  await button(page, 'Restart').click();
  expect(await asked(page)).toEqual(['apply', 'defer', 'apply']);
  await tell(page, { status: 'installing' });
  await page.getByText('Installing – Tamsel opens again by itself').waitFor();
  await tell(page, { status: 'error', availableVersion: '2.0.0', failure: 'check' });
  await page.locator('.update-control').waitFor({ state: 'detached' });
});

test('a restart waits while a dialog is open, and a narrow window has the update in its header', async () => {
  const page = await openWindow(600);
  await tell(page, { status: 'error', availableVersion: '2.0.0', failure: 'download', message: 'Download failed.' });
  await button(page.getByRole('banner'), 'Download failed.').click();
  expect(await asked(page)).toEqual(['apply']);
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate(() => updater.ready)).toEqual([true, false, true]);
});
