import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openPage } from './browser.ts';
import { firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { keepTrack, say, silence, speakingProfile } from './microphone.ts';
import { PhoneApp } from './phone-app.ts';

/** The next opening of the microphone fails. */
const refuseOnce = `{
  const { mediaDevices } = navigator;
  const open = mediaDevices.getUserMedia;
  mediaDevices.getUserMedia = async () => {
    mediaDevices.getUserMedia = open;
    throw new DOMException('Permission denied', 'NotAllowedError');
  };
}`;

const pad = (hour: number) => String(hour % 24).padStart(2, '0');

test("an agent's ring sounds in every window, until one of them takes it", async () => {
  const runtime = await launchSetUpRuntime();
  // At night it would only show.
  const hour = new Date().getUTCHours();
  const quietHours = { from: `${pad(hour + 6)}:00`, to: `${pad(hour + 7)}:00` };
  await runtime.call('settings.update', { notifications: { quietHours } });
  const { chatId } = await firstChat(runtime);
  say(silence(1));
  const profile = await speakingProfile();
  // Nothing has downloaded the models that hear when somebody has finished.
  await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
  const windows = [await openPage(runtime, { route: '/tasks', profile }), await openPage(runtime, { profile })];
  for (const page of windows) {
    await page.evaluate(keepTrack);
    await page.locator('nav').first().waitFor();
  }
  const ring = { to: 'human', why: 'The printer needs the number of guests' };
  const line = { conversationId: chatId, body: `[[tool:chat.call ${JSON.stringify(ring)}]]` };
  await runtime.call('messages.send', line);

  const card = (page: Page) => page.getByRole('alertdialog', { name: 'Manager calls' });
  for (const page of windows) {
    await card(page).getByText(ring.why).waitFor();
    await expect.poll(() => page.evaluate('stillOpen()')).toEqual(['a graph running']);
  }
  const [first, second] = windows as [Page, Page];
  await first.evaluate(refuseOnce);
  const accept = card(first).getByRole('button', { name: 'Accept' });
  await accept.click();
  await first.getByText('Access was not allowed.').first().waitFor();
  // It still rings. A button that has only just come back under a resting mouse takes no press.
  await first.mouse.move(0, 0);
  await accept.click();
  await first.getByRole('button', { name: 'End voice' }).waitFor();
  // Nothing turns speech into text here, and the person learns it before they speak.
  await first
    .getByText(/so no agent could hear you/)
    .first()
    .waitFor();
  await card(second).waitFor({ state: 'detached' });
  await expect.poll(() => second.evaluate('stillOpen()')).toEqual([]);

  await second.getByText(/^Call on /).waitFor();
});

test('a person who calls does not get the picture of an agent of the same name', async () => {
  const { runtime, page, link, agentId, chatId } = await openFirstChat();
  await runtime.call('agents.update', { id: agentId, patch: { avatar: { kind: 'emoji', value: '🦊' } } });
  await page.getByText('🦊').first().waitFor();
  const ring = { conversationId: chatId, state: 'ringing', agentName: 'Manager', until: Date.now() + 60_000 };
  const card = page.getByRole('alertdialog', { name: 'Manager calls' });
  for (const calledBy of ['agent', 'person']) {
    link.push('calls.live', { calls: [{ ...ring, callId: calledBy, rowId: calledBy, calledBy }] });
    await expect.poll(() => card.getByText('🦊').count()).toBe(calledBy === 'agent' ? 1 : 0);
  }
});

test('who accepts a call on the phone itself is told when it has ended meanwhile', async () => {
  const phone = await PhoneApp.open(await launchSetUpRuntime());
  await expect.poll(async () => (await phone.posted('call.accepted')).length).toBe(1);
  await phone.page.clock.install();
  await phone.tell({ t: 'call.accepted', callId: 'over' });
  await phone.page.clock.runFor(15_000);
  await phone.page.getByText('Call not taken').waitFor();
});

test('a chat counts as never called only once all calls are listed', async () => {
  const { page, link } = await openFirstChat();
  const call = { conversationId: 'other', title: 'Other', startedAt: 1, endedAt: 2, state: 'ended', agents: ['Ava'] };
  let count = 100;
  link.answer = ({ method }) =>
    method === 'calls.recent'
      ? { calls: Array.from({ length: count }, (_, n) => ({ ...call, callId: `c${n}`, itemId: `m${n}` })) }
      : undefined;
  await page.evaluate(() => (location.hash = '#/calls'));
  await page.getByRole('region', { name: 'Not called lately' }).waitFor();
  count = 99;
  await page.reload();
  await page.getByRole('region', { name: 'Not called yet' }).waitFor();
});

test('what was missed while the link was down counts as missed once it is back', async () => {
  const { runtime, chatId, page, link } = await openFirstChat();
  await expect.poll(() => link.answered).toContain('calls.recent');
  await link.cut();
  const live = async () => (await runtime.call('calls.live')).calls.length;
  await runtime.call('messages.send', { conversationId: chatId, body: '[[tool:chat.call {"why":"The printer"}]]' });
  await expect.poll(live).toBe(1);
  await runtime.call('work.stop');
  await expect.poll(live).toBe(0);
  link.mend();
  await page.getByRole('button', { name: 'Calls, 1' }).waitFor();
});
