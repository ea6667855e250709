import { expect, test } from 'vitest';
import { longDate } from '../../app/ui/tasks/calendar/dates.ts';
import { systemClock } from '../../common/time/clock.ts';
import { dayMs } from '../../common/time/durations.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { amounts, fillLists } from '../support/fill-lists.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { mouse } from './hands.ts';

test('a phone that comes through a proxy reads a long list of chats, which goes compressed', async () => {
  const runtime = await launchSetUpRuntime();
  for (let n = 1; n <= 60; n++) await runtime.call('chats.create', { title: `Branch ${n}`, agentIds: [] });
  const length = JSON.stringify(await runtime.call('chats.list')).length;
  const token = runtime.withData((db) => {
    addBrowserDevice(db, { deviceId: 'dev_phone001', name: 'Phone', at: Date.now() });
    return new DeviceTokens(db, systemClock).issueDevice('dev_phone001');
  });
  const profile = await newProfile({ ...phoneScreen, extraHTTPHeaders: { 'x-forwarded-for': '192.168.1.20' } });
  const frames: number[] = [];
  profile.on('page', (page) =>
    page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => void frames.push(payload.length))),
  );
  const page = await openPage({ url: runtime.url, token }, { route: '/chats', profile });
  await page.getByText('Branch 60').waitFor();
  expect(Math.max(...frames)).toBeLessThan(length / 2);
});

test('what a list has no room for at first comes when the person wants it', async () => {
  const runtime = await launchSetUpRuntime();
  await runtime.call('work.stop');
  const now = Date.now();
  const chat = await firstChat(runtime);
  runtime.withData((db) => fillLists(db, { ...chat, now }));
  const page = await openPage(runtime, { route: '/tasks' });
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  const shown = async (rows: string, count: number) => {
    const all = page.locator(rows);
    for (let before = 0; before < count; ) {
      await expect.poll(() => all.count()).toBeGreaterThan(before);
      before = await all.count();
      if (before < count) await mouse.press(button('Show more'));
    }
    expect([await all.count(), await button('Show more').count()]).toEqual([count, 0]);
  };

  for (const _ of [1, 2, 3]) await button('Earlier days').click();
  const weeksAgo = new Date(now - 21 * dayMs).toISOString().slice(0, 10);
  await button(new RegExp(`^${longDate(weeksAgo)}`)).click();
  await page.getByText('weeks_ago').first().waitFor();

  await page.evaluate(() => void (location.hash = '/chats'));
  await button('Search chats and people').press('Enter');
  await page.keyboard.type('zebra');
  await shown('.message-hit', amounts.hits);

  // In the palette a row stands for the button, and keeps it open.
  await page.keyboard.press('Control+k');
  await page.getByRole('combobox', { name: 'Search commands' }).fill('zebra');
  const found = page.getByRole('option', { name: /The zebra/ });
  for (const count of [20, 40]) {
    await expect.poll(() => found.count()).toBe(count);
    await mouse.press(page.getByRole('option', { name: 'Show more' }).last());
  }
  await expect.poll(() => found.count()).toBe(amounts.hits);
  await page.keyboard.press('Escape');

  await button('Side pane').click();
  await button('Media').click();
  await page.keyboard.press('Escape');
  await shown('[aria-label=Media] li', amounts.media);
});
