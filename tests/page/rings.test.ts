import { expect, test } from 'vitest';
import { openPage } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { keepTrack, say, silence, speakingProfile } from './microphone.ts';

test("an agent's ring sounds in every window, until one of them takes it", async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  say(silence(1));
  const profile = await speakingProfile();
  const windows = [await openPage(runtime, { route: '/tasks', profile }), await openPage(runtime, { profile })];
  for (const page of windows) {
    await page.evaluate(keepTrack);
    await page.locator('nav').first().waitFor();
  }
  const ring = { to: 'human', why: 'The printer needs the number of guests' };
  const line = { conversationId: chatId, body: `[[tool:chat.call ${JSON.stringify(ring)}]]` };
  await runtime.call('messages.send', line);

  const text = 'Manager calls · AI voice (machine-generated) · The printer needs the number of guests';
  for (const page of windows) {
    await page.getByText(text, { exact: true }).waitFor();
    await expect.poll(() => page.evaluate('stillOpen()')).toEqual(['a graph running']);
  }
  const [first, second] = windows;
  await first?.screenshot({ path: '/tmp/ring.png' });
  await first?.getByRole('button', { name: 'Accept' }).click();
  await first?.getByRole('button', { name: 'End voice' }).waitFor();
  await expect.poll(() => second?.getByText(text).count()).toBe(0);
  await expect.poll(() => second?.evaluate('stillOpen()')).toEqual([]);
  await first?.screenshot({ path: '/tmp/ring2.png' });
  await second?.screenshot({ path: '/tmp/ring3.png' });
});
