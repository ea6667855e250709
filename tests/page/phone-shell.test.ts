import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { phoneScreen } from './browser.ts';
import { openFirstChat } from './chat-page.ts';
import { openTeamChat } from './team-chat.ts';

/** Puts a finger on the target and moves it; gives the function that lifts it. */
async function drag(target: Locator, dx: number, dy: number, fromX = 120) {
  const device = await target.page().context().newCDPSession(target.page());
  await (await target.elementHandle())?.waitForElementState('stable');
  const { y, height } = (await target.boundingBox())!;
  const at = (share: number) => [{ x: fromX + dx * share, y: y + height / 2 + dy * share }];
  const touch = (type: 'touchStart' | 'touchMove', share: number) =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints: at(share) });
  // A finger that waited for a busy page's answer would make a long press, and select a word.
  await Promise.all([touch('touchStart', 0), touch('touchMove', 0.5)]);
  await touch('touchMove', 1);
  return (type: 'touchEnd' | 'touchCancel' = 'touchEnd') =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints: [] });
}

/** The gestures' code comes after the screen: drags until it answers, and cancels each drag. */
async function gesturesReady(target: Locator, dx: number, dy: number, sign: Locator): Promise<void> {
  const answered = async () => {
    const lift = await drag(target, dx, dy);
    const count = await sign.count();
    await lift('touchCancel');
    return count;
  };
  await expect.poll(answered).toBe(1);
}

const hashOf = (page: Page) => page.evaluate(() => location.hash);

test('a swipe to the right replies, but not from the edge, not a short one and not in code that scrolls; one to the left opens the tabs', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true, screen: phoneScreen });
  for (const body of ['plain words', `\`\`\`\n${'wide '.repeat(80)}\n\`\`\``]) {
    await runtime.call('messages.send', { conversationId: chatId, body });
  }
  const line = page.locator('article', { hasText: 'plain words' }).first();
  const cancelReply = page.getByRole('button', { name: 'Cancel reply' });
  await page.locator('article pre').waitFor();
  await gesturesReady(line, 200, 0, page.locator('[data-reply-pull]'));

  for (const swipe of [() => drag(line, 100, 0, 20), () => drag(line, 50, 0), () => drag(line, 70, 50)]) {
    await (await swipe())();
  }
  await (await drag(page.locator('article pre'), 100, 0))();
  expect(await cancelReply.count()).toBe(0);

  const lift = await drag(line, 200, 0);
  await expect.poll(() => line.getAttribute('data-reply-pull')).toBe('armed');
  await lift();
  await cancelReply.waitFor();
  expect(await line.getAttribute('data-reply-pull')).toBeNull();
  await chat.field.fill('an answer');
  await page.getByRole('button', { name: 'Send', exact: true }).tap();
  const lines = () => runtime.call('messages.list', { conversationId: chatId });
  await expect
    .poll(async () => (await lines()).find(({ body }) => body === 'an answer')?.replyTo)
    .toBe(await line.getAttribute('data-message-id'));

  // The answer moves the lines, and a finger that came down on the code would scroll it.
  await page.locator('article', { hasText: 'an answer' }).waitFor();
  await cancelReply.waitFor({ state: 'detached' });
  const tabs = page.getByRole('navigation', { name: 'Open in this tab' });
  await (await drag(line, -100, 0, 250))();
  await tabs.waitFor();
  await (await drag(tabs, 100, 0))();
  await tabs.waitFor({ state: 'detached' });
});

test('a pull at the top of the list reads everything again; in a chat it does nothing', async () => {
  const { page, link, chat } = await openFirstChat({ paused: true, screen: phoneScreen });
  await page.waitForLoadState('networkidle');
  await (await drag(chat.log, 0, 100))();
  await page.getByRole('button', { name: 'Back' }).tap();
  const row = page.locator('.chat-row').first();
  await (await drag(row, 0, 40))();
  const lift = await drag(row, 0, 70);
  await page.locator('.pull-to-refresh').waitFor();
  expect(link.sent('chats.list')).toHaveLength(1);
  await lift();
  await expect.poll(() => link.sent('chats.list')).toHaveLength(2);
  await page.locator('.pull-to-refresh').waitFor({ state: 'detached' });
});

test('the browser’s back button closes a menu and a dialog, and the screen behind them stays', async () => {
  const { page, chatId, button } = await openTeamChat(phoneScreen);
  const dialog = page.getByRole('dialog');
  const here = `#/chat/${chatId}`;
  await button('Add').tap();
  await page.getByRole('menu').waitFor();
  await page.goBack();
  await page.getByRole('menu').waitFor({ state: 'detached' });
  expect(await hashOf(page)).toBe(here);

  await page.keyboard.press('Control+n');
  await dialog.waitFor();
  await page.goBack();
  await dialog.waitFor({ state: 'detached' });
  expect(await hashOf(page)).toBe(here);

  // Closed by their own buttons, they leave no dead step behind.
  await page.keyboard.press('Control+n');
  await dialog.getByRole('button', { name: 'Cancel' }).tap();
  await dialog.waitFor({ state: 'detached' });
  await button('Back').tap();
  await expect.poll(() => hashOf(page)).toBe('#/chats');

  await page.getByRole('button', { name: /^Search/ }).tap();
  await page.getByRole('searchbox').fill('Launch');
  await page.goBack();
  await page.getByRole('searchbox').waitFor({ state: 'detached' });
  expect(await hashOf(page)).toBe('#/chats');
});

test('the browser’s back button closes the details, and they leave no dead step behind', async () => {
  const { page, chatId, button } = await openTeamChat(phoneScreen);
  const details = page.getByRole('region', { name: 'Members' });
  await button('Back').tap();
  await page.locator('.chat-row', { hasText: 'Launch' }).tap();
  await page.locator('.chat-title').tap();
  await details.waitFor();
  await page.goBack();
  await details.waitFor({ state: 'detached' });
  expect(await hashOf(page)).toBe(`#/chat/${chatId}`);

  await page.locator('.chat-title').tap();
  await details.waitFor();
  await page.reload();

  // Making a chat closes the details and goes elsewhere at once.
  await page.locator('.chat-title').tap();
  await details.waitFor();
  await page.keyboard.press('Control+n');
  await page.getByRole('dialog').getByText('Bob').tap();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^(Start|Create|Open)/ })
    .tap();
  await page.getByRole('textbox', { name: 'Message Bob' }).waitFor();
  await expect.poll(() => hashOf(page)).not.toBe(`#/chat/${chatId}`);
  await page.goBack();
  await page.getByRole('textbox', { name: 'Message Launch' }).waitFor();
  await page.goBack();
  await expect.poll(() => hashOf(page)).toBe('#/chats');
});

test('what passes over a list leaves its first rows free', async () => {
  const { runtime, page } = await openFirstChat({ paused: true, screen: phoneScreen });
  await page.getByRole('button', { name: 'Back' }).tap();
  const call = { type: 'timer', label: 'Call the bank', at: new Date(Date.now() + 2000).toISOString() };
  await runtime.call('tasks.create', { title: call.label, to: 'me', widget: call });
  const notice = (await page.locator('[data-notice^=toast]', { hasText: call.label }).boundingBox())!;
  const tabs = (await page.getByRole('navigation', { name: 'Main' }).boundingBox())!;
  expect(notice.y).toBeGreaterThan(phoneScreen.viewport.height / 2);
  expect(notice.y + notice.height).toBeLessThanOrEqual(tabs.y);
});
