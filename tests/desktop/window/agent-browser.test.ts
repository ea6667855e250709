import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { webSites } from '../../../runtime/browser/browser.test-support.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

test("an agent's browser is live in the window, and its own window comes onto the screen and goes", async () => {
  const sites = await webSites(() => '<title>Old Foundry</title><h1>Old Foundry');
  const screen = await playScreen();
  const app = await playApp(screen.display);
  await app.call('settings.update', { onboarding: { step: 'done' } });
  const [{ id: agentId } = { id: '' }] = await app.call('agents.list');
  const tab = { id: `agent:${agentId}`, panel: 'agent', agentId };
  writeFileSync(join(app.data, 'side-tabs.json'), JSON.stringify({ version: 2, spaces: { global: { tabs: [tab] } } }));
  await app.sees('pressed', '[aria-label="Side pane"]');
  // It takes the keyboard from nobody who is typing meanwhile.
  const typedInto = new Set<string | undefined>();
  const typing = setInterval(() => typedInto.add(attempt(() => screen.hands('getwindowfocus'))), 50);
  const { tab: page } = await app.call('browser.takeover', { agentId, on: true, url: sites.at('1') });
  const mouse = { kind: 'mouse', x: 9, y: 9, width: 99, height: 99, button: 'left' } as const;
  for (const type of ['down', 'up'] as const)
    await app.call('browser.input', { agentId, tab: page, input: { ...mouse, type } });
  await delay(500);
  clearInterval(typing);
  expect([...typedInto]).toHaveLength(1);
  await app.call('browser.takeover', { agentId, on: false });
  await app.sees('shows', 'img[alt*="Old Foundry"]');

  const window = () => attempt(() => screen.hands('search', '--onlyvisible', '--name', '^Old Foundry'));
  expect(window()).toBeUndefined();
  await app.sees('pressed', '.steer [title^="Bring the window"]');
  await expect.poll(window).toBeDefined();
  await app.sees('pressed', '.steer [title^="Put the window back"]');
  await expect.poll(window).toBeUndefined();
});
