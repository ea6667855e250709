import { expect, test } from 'vitest';
import { colleagueToken } from '../support/colleague.ts';
import { newProfile, pressKeys, signInAddress } from './browser.ts';
import { ChatPage, launchSetUpRuntime, storedBodies } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

/** In the page. */
async function readKeptKeys(): Promise<string[]> {
  const done = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const database = await done(indexedDB.open('ostrel-pwa'));
  const keys = await done(database.transaction('kv').objectStore('kv').getAllKeys());
  database.close();
  return [...keys.map(String), ...Object.keys(localStorage).filter((key) => /draft|unwritten/.test(key))];
}

/** Max, a member, has the chat "Us" open. */
async function openAsMember() {
  const runtime = await launchSetUpRuntime();
  const { id: personId } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const { id: chatId } = await runtime.call('chats.create', { title: 'Us', agentIds: [], people: [personId] });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${chatId}`));
  const chat = new ChatPage(page);
  await chat.loaded();
  return { runtime, personId, chatId, link, page, chat };
}

test('a member keeps a draft over reloads, writes while the link is down, and asks only for what they may', async () => {
  const { runtime, chatId, link, page, chat } = await openAsMember();
  await runtime.call('messages.send', { conversationId: chatId, body: 'from the owner' });
  await chat.log.getByText('from the owner').waitFor();

  await chat.field.fill('my own draft');
  for (const loads of [2, 3]) {
    await page.reload();
    await expect.poll(() => link.answered.filter((method) => method === 'ui.state')).toHaveLength(loads);
    await expect.poll(() => chat.field.inputValue()).toBe('my own draft');
  }
  await link.cut();
  await chat.field.press('Enter');
  await page.reload();
  link.mend();
  await expect.poll(() => chat.settled()).toEqual(['my own draft']);
  expect(await storedBodies(runtime, chatId)).toEqual(['from the owner', 'my own draft']);
  expect(await chat.field.inputValue()).toBe('');

  await pressKeys(page, 'Control+,', 'Control+b', 'Control+k');
  const commands = page.getByRole('listbox', { name: 'Results' }).getByRole('option');
  await commands.first().waitFor();
  expect(await commands.filter({ hasText: /agent work|Set up|Secrets|Security|Models/ }).count()).toBe(0);
  expect(await page.getByRole('button', { name: /^(Call|Join)$/ }).count()).toBe(0);
  expect(link.refusedByRuntime).toEqual([]);
});

test('a member who comes into a chat during its call sees the call, and holds what its agents do', async () => {
  const { runtime, personId, page, chat } = await openAsMember();
  const { id: mara } = await runtime.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await runtime.call('chats.create', { title: 'Launch', agentIds: [mara] });
  const owner = await runtime.connect();
  await owner.call('calls.start', { conversationId });
  await runtime.call('chats.members', { id: conversationId, add: [personId] });
  await page
    .getByRole('button', { name: /^Launch/ })
    .first()
    .click();
  await chat.loaded();

  const call = page.getByRole('region', { name: 'Call in this chat' });
  await call.getByText(/^On call/).waitFor();
  await runtime.call('messages.send', { conversationId, body: '[[hang:shell]]' });
  await page.getByRole('status', { name: 'Working now' }).getByText('Mara').waitFor();
  await call.getByRole('button', { name: 'Stop' }).click();
  await call.getByText("Mara's work is on hold").waitFor();
  await call.getByRole('button', { name: 'Continue' }).click();
  await call.getByRole('button', { name: 'Stop' }).waitFor();
});

test.each(['linked', 'offline'])(
  'a member who was removed while %s is told whom to ask, and nothing of theirs stays on screen or in the browser',
  async (how) => {
    const { runtime, personId, chatId, link, page, chat } = await openAsMember();
    const keptKeys = () => page.evaluate(readKeptKeys);
    await chat.field.fill('half a thought');
    link.answer = ({ method }) => (/^files.upload/.test(method) ? new Promise(() => {}) : undefined);
    await page.locator('.composer input[type=file]').setInputFiles('runtime/media/samples/picture.png');
    await expect.poll(keptKeys).toContainEqual(expect.stringMatching(/^upload:/));
    if (how === 'offline') {
      await link.cut();
      await chat.send('On my way');
      await chat.field.fill('half a thought');
    }
    await runtime.call('people.revoke', { id: personId });
    link.mend();
    for (const _ of [1, 2]) {
      await page.getByText('Your access to this organisation was removed.').waitFor();
      expect(await page.getByRole('log').count()).toBe(0);
      await expect.poll(keptKeys).toEqual([]);
      await page.reload();
    }
    expect(await storedBodies(runtime, chatId)).toEqual([]);
  },
);
