import { expect, test } from 'vitest';
import { errorText } from '../../common/errors.ts';
import { sayYes, twoPcs } from '../devices/two-pcs.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage } from './browser.ts';
import { ChatPage, firstChat, openFirstChat, storedBodies } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

/** Ann's PC, with the chat of its first agent open in two tabs that have lost the link. */
async function cutOff() {
  const [home, laptop] = await twoPcs();
  const { chatId, agentId } = await firstChat(laptop);
  await laptop.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const first = new ChatPage(await openPage(laptop, { route: `/chat/${chatId}`, profile }));
  await first.loaded();
  const second = new ChatPage(await profile.newPage());
  await second.page.goto(first.page.url());
  await second.loaded();
  await link.cut();
  return { home, laptop, chatId, agentId, link, tabs: [first, second] as const };
}

async function join(home: RuntimeProcess, laptop: RuntimeProcess): Promise<void> {
  const { companyId = '' } = (await home.call('remote.state')).self;
  // On a busy machine, a PC may not answer in time to the first who looks for it.
  const ask = () => laptop.call('remote.connect', { code: companyId }).then(() => 'asked', errorText);
  await expect.poll(ask).toBe('asked');
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true, newPerson: { name: 'Ann' } });
  await sayYes(laptop);
}

test.each([{ closed: false }, { closed: true }])(
  'what waits in the browser follows a chat whose id moves, and reaches no other (closed meanwhile: $closed)',
  async ({ closed }) => {
    const { home, laptop, chatId, agentId, link, tabs } = await cutOff();
    const [first, second] = tabs;
    await first.send('unsent');
    await second.send('from the other tab');
    await first.field.fill('half a thought');
    const typed = 'ot.typed.text.from-you:';
    await first.page.evaluate((key) => sessionStorage.setItem(key, '{"text":"be brief","base":""}'), typed + agentId);
    if (closed) for (const { page } of tabs) await page.goto(`${laptop.url}/icon.png`);

    await join(home, laptop);
    const { chatId: moved, agentId: movedAgent } = await firstChat(laptop);
    expect(moved).not.toBe(chatId);
    link.mend();
    if (closed) for (const { page } of tabs) await page.goBack();

    for (const tab of tabs) {
      await expect.poll(() => tab.settled()).toEqual(['unsent', 'from the other tab']);
      expect(new URL(tab.page.url()).hash).toBe(`#/chat/${moved}`);
      await expect.poll(() => tab.field.inputValue()).toBe('half a thought');
    }
    const kept = await first.page.evaluate(() => Object.keys(sessionStorage));
    expect(kept.filter((key) => key.startsWith(typed))).toEqual([typed + movedAgent]);
    expect(await storedBodies(laptop, moved)).toEqual(['unsent', 'from the other tab']);
    await expect.poll(async () => (await laptop.call('ui.state')).drafts).toEqual({ [moved]: 'half a thought' });
    for (const { params } of link.sent('messages.send')) expect(params).toMatchObject({ conversationId: moved });
    expect(await storedBodies(home, chatId)).toEqual([]);
  },
);

test('an unsent line whose chat nobody can tell any more is left to the person', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  await link.cut();
  await chat.send('for whom?');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['for whom?']);
  const moves = [{ id: 'mov_later', users: [], devices: [] }];
  link.answer = ({ method }) => (method === 'system.idMoves' ? moves : undefined);
  const afresh = page.waitForEvent('load');
  link.mend();
  await afresh;
  await page.getByText('1 text was not sent: its chat can no longer be found').waitFor();
  expect(link.sent('messages.send')).toEqual([]);
  expect(await storedBodies(runtime, chatId)).toEqual([]);
});
