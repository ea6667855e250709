import { expect, test } from 'vitest';
import type { ErrorData } from '../../common/errors.ts';
import { newId } from '../../common/ids.ts';
import { maxRequestBytes } from '../../common/rpc.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { ChatPage, openFirstChat, storedBodies } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

test('a line whose answer was lost is sent again and stored once', async () => {
  const { runtime, chatId, link, chat } = await openFirstChat({ paused: true });
  link.deaf = true;
  await chat.send('once');
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['once']);
  await link.cut();
  await expect.poll(() => chat.texts('.waiting')).toEqual(['once']);

  // Without the history, the page cannot learn in any other way that the line has arrived.
  link.refuse = ({ method }) => (/^(chats|messages)\.list$/.test(method) ? new Promise(() => {}) : undefined);
  link.mend();
  await expect.poll(() => chat.settled()).toEqual(['once']);
  expect(link.sent('messages.send')).toHaveLength(2);
  expect(await storedBodies(runtime, chatId)).toEqual(['once']);
});

test.each([{ reload: false }, { reload: true }])(
  'lines written while the link is down go by themselves, in order (reload: $reload)',
  async ({ reload }) => {
    const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
    const lines = ['first', 'second', 'third'];
    await link.cut();
    for (const line of lines) await chat.send(line);
    await expect.poll(() => chat.texts('.waiting')).toEqual(lines);

    if (reload) await page.reload();
    await page.getByText(/not reachable · reconnecting by itself/).waitFor();
    expect(await storedBodies(runtime, chatId)).toEqual([]);
    link.mend();
    await expect.poll(() => chat.settled()).toEqual(lines);
    expect(await storedBodies(runtime, chatId)).toEqual(lines);
    expect(await page.getByText(/not reachable/).count()).toBe(0);
  },
);

test('a line sent in the very moment of a reload is stored once and leaves no draft', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  await chat.field.fill('last words');
  await expect.poll(async () => (await runtime.call('ui.state')).drafts).toEqual({ [chatId]: 'last words' });

  const reloaded = page.waitForEvent('load');
  await chat.field.evaluate((field) => {
    // Whatever this page still asks of IndexedDB never happens.
    indexedDB.open = () => ({}) as IDBOpenDBRequest;
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    location.reload();
  });
  await reloaded;
  await expect.poll(() => chat.settled()).toEqual(['last words']);
  expect(await storedBodies(runtime, chatId)).toEqual(['last words']);
  expect(await chat.field.inputValue()).toBe('');
});

test('a refused line returns to the composer, behind what was typed meanwhile', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  link.refuse = ({ method }) => (method === 'messages.send' ? { code: 'forbidden', message: 'No.' } : undefined);
  await chat.send('alone');
  await page.getByText('Message not sent · No.').waitFor();
  expect(await chat.field.inputValue()).toBe('alone');
  expect(await chat.texts('')).toEqual([]);

  let refuse = (_: ErrorData) => {};
  link.refuse = ({ method }) => (method === 'messages.send' ? new Promise((resolve) => (refuse = resolve)) : undefined);
  await chat.send('refused');
  await expect.poll(() => link.sent('messages.send')).toHaveLength(2);
  await chat.field.fill('typed meanwhile');
  refuse({ code: 'forbidden', message: 'Not here.' });
  await page.getByText('Message not sent · Not here.').waitFor();
  expect(await chat.field.inputValue()).toBe('typed meanwhile\n\nrefused');
  expect(await storedBodies(runtime, chatId)).toEqual([]);
});

test('a line to a chat that was deleted meanwhile is still there to be copied', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  await link.cut();
  await chat.send('two pages about the trip');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['two pages about the trip']);
  await runtime.call('chats.delete', { id: chatId });
  link.mend();
  const notice = page.getByText('1 text was not sent: its chat can no longer be found');
  await notice.waitFor();
  await page.reload();
  await notice.waitFor();
  expect(await page.evaluate(() => localStorage.getItem('ot.stranded'))).toBe('["two pages about the trip"]');
});

test.each([{ away: false }, { away: true }])(
  'what is typed in a chat as somebody deletes it is still there to be copied: %j',
  async ({ away }) => {
    const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
    if (away) await link.cut();
    await chat.field.fill('two pages about the trip');
    await runtime.call('chats.delete', { id: chatId });
    link.mend();
    await page.getByText('1 text was not sent: its chat can no longer be found').waitFor();
    expect(await page.evaluate(() => localStorage.getItem('ot.stranded'))).toBe('["two pages about the trip"]');
  },
);

test('a line that is too large stays in the field, is stored nowhere and holds up no other', async () => {
  const line = 'x'.repeat(maxRequestBytes);
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  await chat.field.evaluate((field, text) => {
    // Laying out megabytes of text takes seconds, and is not what is tried here.
    document.body.hidden = true;
    Object.assign(field, { value: text }).dispatchEvent(new Event('input'));
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  }, line);
  await page.getByText(/characters too long/).waitFor({ state: 'attached' });
  expect((await page.locator('textarea').inputValue()) === line).toBe(true);
  await expect(runtime.call('ui.saveDraft', { conversationId: chatId, text: line })).rejects.toThrow();

  await page
    .locator('textarea')
    .evaluate((field) => Object.assign(field, { value: '' }).dispatchEvent(new Event('input')));
  await page.reload();
  await chat.send('next');
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['next']);
});

test('a line that the runtime is too busy for waits and goes by itself', async () => {
  const { link, chat } = await openFirstChat({ paused: true });
  link.refuse = ({ method }) => (method === 'messages.send' ? { code: 'rate_limited', message: 'Busy.' } : undefined);
  await chat.send('patient');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['patient']);
  link.refuse = () => undefined;
  await expect.poll(() => chat.settled()).toEqual(['patient']);
});

test('a draft survives a reload, with the link and without it, and reaches another browser', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  await chat.field.fill('half a');
  await page.reload();
  await expect.poll(() => chat.field.inputValue()).toBe('half a');

  await link.cut();
  await chat.field.fill('half a thought');
  await page.reload();
  link.mend();
  await expect.poll(() => chat.field.inputValue()).toBe('half a thought');

  await expect.poll(async () => (await runtime.call('ui.state')).drafts[chatId]).toBe('half a thought');
  const elsewhere = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}` }));
  await expect.poll(() => elsewhere.field.inputValue()).toBe('half a thought');
  for (const text of ['half a thought, and more', 'another one']) {
    await elsewhere.field.fill(text);
    await expect.poll(() => chat.field.inputValue()).toBe(text);
  }
});

test('what is typed beside a secret that was deleted meanwhile stays', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Secret' }).click();
  await page.getByLabel('Value 1').fill('first-hush-value');
  await page.keyboard.press('Enter');
  await chat.field.fill('Sign in');
  await expect.poll(async () => (await runtime.call('ui.state')).drafts[chatId]).toBe('Sign in');
  const [secret] = await runtime.call('secrets.list');
  await runtime.call('secrets.delete', { id: secret!.id });
  await chat.field.pressSequentially(' and pay', { delay: 150 });
  await expect.poll(async () => (await runtime.call('ui.state')).drafts[chatId]).toBe('Sign in and pay');
  expect(await chat.field.inputValue()).toBe('Sign in and pay');
});

test("a letter outlasts what another device sends, and once sent there, it leaves this one's composer", async () => {
  const { runtime, chatId, page, link, chat } = await openFirstChat({ paused: true });
  const profile = await newProfile(phoneScreen);
  const line = await FaultyLink.into(profile);
  const phone = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}`, profile }));
  const stored = async () => (await runtime.call('ui.state')).drafts[chatId];
  const sendFromPhone = () => phone.page.getByRole('button', { name: 'Send', exact: true }).tap();
  await phone.loaded();
  await line.cut();
  await chat.field.fill('Dear Ada, half a letter');
  await expect.poll(stored).toBe('Dear Ada, half a letter');

  await phone.field.fill('Yes');
  line.mend();
  await phone.page.reload();
  await expect.poll(() => phone.field.inputValue()).toBe('Yes');
  await sendFromPhone();
  await expect.poll(() => chat.settled()).toEqual(['Yes']);
  await page.reload();
  await expect.poll(() => chat.field.inputValue()).toBe('Dear Ada, half a letter');

  for (const away of [false, true]) {
    await phone.page.reload();
    await expect.poll(() => phone.field.inputValue()).toBe(await chat.field.inputValue());
    if (away) await link.cut();
    await sendFromPhone();
    await expect.poll(stored).toBeUndefined();
    link.mend();
    await expect.poll(() => chat.field.inputValue()).toBe('');
    await chat.field.fill('Another one');
    await expect.poll(stored).toBe('Another one');
  }
});

test('words that the phone sent as its line broke are not sent again by the PC; changed ones are, and so is a second "Yes"', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  const profile = await newProfile(phoneScreen);
  const line = await FaultyLink.into(profile);
  const phone = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}`, profile }));
  await phone.loaded();
  const expected: string[] = [];
  for (const { added, stored } of [
    { added: '', stored: ['Yes'] },
    { added: '', stored: ['Yes'] },
    { added: ', both', stored: ['Yes, both', 'Yes'] },
  ]) {
    await phone.field.fill('Yes');
    await expect.poll(async () => (await runtime.call('ui.state')).drafts[chatId]).toBe('Yes');
    await line.cut();
    await phone.page.getByRole('button', { name: 'Send', exact: true }).tap();
    await expect.poll(() => phone.texts('.waiting')).toEqual(['Yes']);
    await page.reload();
    await expect.poll(() => chat.field.inputValue()).toBe('Yes');
    await chat.field.press('End');
    await chat.field.pressSequentially(added);
    await chat.field.press('Enter');
    await expect.poll(() => chat.settled()).toEqual([...expected, stored[0]]);
    line.mend();
    expected.push(...stored);
    await expect.poll(() => phone.settled()).toEqual(expected);
    await expect.poll(() => chat.settled()).toEqual(expected);
    expect(await storedBodies(runtime, chatId)).toEqual(expected);
    for (const { field } of [chat, phone]) await expect.poll(() => field.inputValue()).toBe('');
  }
});

test('a line stored in the earlier form is sent as it was meant', async () => {
  const { runtime, chatId, page } = await openFirstChat({ paused: true });
  const id = newId('msg');
  const entry = { id, conversationId: chatId, at: 1, params: { body: 'old', silent: true }, draft: { text: 'old ' } };
  await page.evaluate((value) => localStorage.setItem(`ot.unwritten.chat:${value.id}`, JSON.stringify(value)), entry);
  await page.reload();
  await expect
    .poll(() => runtime.call('messages.list', { conversationId: chatId }))
    .toContainEqual(expect.objectContaining({ id, body: 'old', silent: true }));
});

test('a line that waits is taken back into the composer, also where it had arrived before the link broke', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  const takeBack = () => page.getByRole('button', { name: 'Take back' });
  link.deaf = true;
  await chat.send('arrived');
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['arrived']);
  await link.cut();
  await chat.send('never left');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['arrived', 'never left']);

  await takeBack().first().click();
  await takeBack().click();
  await expect.poll(() => chat.texts('.waiting')).toEqual([]);
  await expect.poll(() => chat.field.inputValue()).toBe('arrived\n\nnever left');
  await page.reload();
  link.mend();
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual([]);
  await expect.poll(() => chat.field.inputValue()).toBe('arrived\n\nnever left');
});
