import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import { bubbleAddress } from '../../desktop/bubble/bubble-requests.ts';
import type { BubbleWork } from '../../desktop/bubble/model/bubble-work.ts';
import type { Recording } from '../../desktop/bubble/model/recording.ts';
import { servedBubble } from '../../desktop/bubble/served-bubble.test-support.ts';
import { distDir } from '../../scripts/folders.ts';
import { say, speakingProfile, voice } from './microphone.ts';

const thumb = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';

/** The bubble's page with a company that understands how long somebody spoke. */
async function openBubble(heard: Promise<unknown> = Promise.resolve()) {
  const sent: { text: string; shots: unknown[] }[] = [];
  const script = readFileSync(join(distDir, 'desktop', 'page', 'bubble-page.js'), 'utf8');
  const work = {
    hear: async (sound: Recording) => {
      await heard;
      return `${Math.round(sound.bytes / 32_000)} seconds of talk`;
    },
    addTask: async ({ text, shots }: { text: string; shots: unknown[] }) => {
      sent.push({ text, shots });
      return {};
    },
  } as unknown as BubbleWork;
  const shot = async () => ({ data: new Uint8Array(1), mime: 'image/png', thumb });
  const { bar, requests } = servedBubble({
    work,
    shot,
    script,
    kept: { x: 600, y: 400, look: 'dot', toldOfShot: true },
  });
  const profile = await speakingProfile({ viewport: { width: 336, height: 128 }, permissions: ['microphone'] });
  const page = await profile.newPage();
  await page.route(`${new URL(bubbleAddress).origin}/**`, async (route) => {
    const request = route.request();
    const body = request.postDataBuffer() ?? undefined;
    const {
      status,
      headers,
      body: answer,
    } = await requests.serve({ method: request.method(), url: request.url(), headers: request.headers(), body });
    await route.fulfill({ status, headers, body: String(answer ?? '') });
  });
  await page.goto(bubbleAddress);
  return { page, bar, sent };
}

test('what is said and typed becomes one to-do, with the last words and a picture of the screen', async () => {
  const { page, sent } = await openBubble();
  say(voice(3));
  await page.getByRole('button', { name: 'To-do' }).click();
  const field = page.getByRole('textbox', { name: 'What should be done?' });
  await page.getByText('For Studio').waitFor();
  await field.fill('Order bread:');
  await page.getByAltText('Screenshot 1').waitFor();
  await page.getByRole('button', { name: 'Dictate' }).click();
  await page.waitForTimeout(3000);
  await page.getByRole('button', { name: 'Send as a task' }).click();
  await expect
    .poll(() => sent)
    .toEqual([{ text: expect.stringMatching(/^Order bread: [34] seconds of talk$/), shots: [expect.anything()] }]);
  await page.locator('#dot').waitFor();

  await page.getByRole('button', { name: 'To-do' }).click();
  await page.getByRole('button', { name: 'Dictate' }).click();
  await page.getByRole('button', { name: 'Cancel dictation' }).click();
  expect(await field.inputValue()).toBe('');
});

test('while a dictation is being heard one can type and say more, and closing the panel closes the microphone', async () => {
  const heard = deferred<void>();
  const { page, bar } = await openBubble(heard.promise);
  say(voice(3));
  await page.getByRole('button', { name: 'To-do' }).click();
  const dictate = page.getByRole('button', { name: 'Dictate' });
  await dictate.click();
  await page.waitForTimeout(2000);
  await dictate.click();
  await page.getByText('Listening back…').waitFor();
  await page.getByRole('textbox').pressSequentially('Bread:');
  await dictate.click();
  await page.waitForTimeout(2000);
  await bar.toggle();
  await page.evaluate((view) => (globalThis as unknown as { render(view: unknown): void }).render(view), bar.view());
  heard.resolve();
  await expect.poll(() => bar.view().text).toMatch(/^Bread: [23] seconds of talk [23] seconds of talk$/);
});

test('held, the bubble takes a word without opening', async () => {
  const { page, sent } = await openBubble();
  say(voice(3));
  await page.locator('#dot').hover();
  await page.mouse.down();
  await page.locator('#dot.recording').waitFor();
  await page.waitForTimeout(2000);
  await page.mouse.up();
  await expect
    .poll(() => sent)
    .toEqual([{ text: expect.stringMatching(/^[23] seconds of talk$/), shots: [expect.anything()] }]);
  expect(await page.locator('#panel').isVisible()).toBe(false);
});

test('held without a microphone, it says why it opens', async () => {
  const { page } = await openBubble();
  await page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('none'));
  });
  await page.locator('#dot').hover();
  await page.mouse.down();
  await page.locator('#dot.recording').waitFor();
  await page.mouse.up();
  await page.getByText('No microphone.').waitFor();
});
