import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { pcm16Wav } from '../../common/sound/wav.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';

test('a player goes where the same tab was wound to in another window', async () => {
  const runtime = await launchSetUpRuntime();
  const path = join(tempFolder(), 'talk.wav');
  writeFileSync(path, pcm16Wav([new Uint8Array(60 * 2 * 8000)], 8000));
  const tab = { id: `media:${path}`, panel: 'media', path };
  await runtime.call('tabs.set', { spaces: { global: { shown: tab.id, tabs: [tab] } } });
  const pages = [await openPage(runtime), await openPage(runtime)];
  // Open in one window, the pane is open in all.
  await pages[0]?.getByRole('button', { name: 'Side pane', exact: true }).click();
  const [first, second] = pages.map((page) => page.locator('audio')) as [Locator, Locator];
  const timeOf = (player: Locator) => player.evaluate((audio: HTMLAudioElement) => Math.round(audio.currentTime));
  for (const player of [first, second])
    await expect.poll(() => player.evaluate((audio: HTMLAudioElement) => audio.readyState)).toBeGreaterThan(0);

  await first.evaluate((audio: HTMLAudioElement) => void (audio.currentTime = 30));
  await expect.poll(() => timeOf(second)).toBe(30);
  const late = await openPage(runtime);
  await expect.poll(() => timeOf(late.locator('audio'))).toBe(30);
});
