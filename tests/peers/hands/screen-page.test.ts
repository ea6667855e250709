import { expect, test } from 'vitest';
import { playSession } from '../../desktop/services/play-session.ts';
import { seriousProblems } from '../../page/accessibility.ts';
import { newProfile, openPage, screens } from '../../page/browser.ts';
import { firstChat, launchSetUpRuntime } from '../../page/chat-page.ts';

test.each(screens)('$name: the person sees this PC’s screen and lets agents use it again', async ({ screen }) => {
  const { env, start } = await playSession();
  start('openbox');
  start('zenity', '--question', '--title=Sure?', '--text=Sure?');
  const runtime = await launchSetUpRuntime({ env: env as Record<string, string> });
  await expect.poll(() => runtime.call('security.apps')).toEqual(['zenity']);
  const route = `/chat/${(await firstChat(runtime)).chatId}`;
  const page = await openPage(runtime, { route, profile: await newProfile(screen) });
  await page.getByRole('button', { name: 'Side pane' }).click();
  await page.getByRole('button', { name: 'Screen', exact: true }).click();
  await page.getByRole('img', { name: 'Screen of this PC' }).waitFor();
  const status = page.locator('.screen-pane [role=status]');
  await expect.poll(() => status.textContent()).toMatch(/^Live · /);
  await runtime.call('computer.stop');
  await expect.poll(() => status.textContent()).toBe('Computer use is stopped.');
  expect(await seriousProblems(page)).toEqual([]);
  await page.locator('.screen-pane').getByRole('button', { name: 'Resume' }).click();
  await expect.poll(() => status.textContent()).toMatch(/^Live · /);
  expect(await runtime.call('computer.activity')).toMatchObject({ stopped: false, active: false });
});
