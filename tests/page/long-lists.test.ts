import { expect, test } from 'vitest';
import { systemClock } from '../../common/time/clock.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';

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
