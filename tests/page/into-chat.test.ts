import { expect, test } from 'vitest';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';

test('whoever starts a chat with the mouse goes on writing in it', async () => {
  const { page, runtime } = await openFirstChat({ paused: true });
  await runtime.call('agents.create', { name: 'Ann', role: 'Writer' });
  await page.getByRole('button', { name: 'New chat' }).click();
  const picker = page.getByRole('dialog', { name: 'New chat' });
  await picker.getByRole('button', { name: /^Ann/ }).click();
  const { id } = await runtime.call('agents.create', { name: 'Bob', role: 'Printer' });
  await picker.getByRole('button', { name: /^Bob/ }).click();
  await picker.getByText('Ann, Bob').waitFor();
  await runtime.call('agents.archive', { id });
  await picker.getByText('Ann, Bob').waitFor({ state: 'detached' });
  await picker.getByLabel('Topic (optional)').fill('Orders');
  await picker.getByRole('button', { name: 'Start chat' }).click();
  await picker.waitFor({ state: 'detached' });
  await page.keyboard.type('Hello Ann, are you there?');
  expect(await page.getByRole('textbox', { name: /^Message / }).inputValue()).toBe('Hello Ann, are you there?');
  expect(await picker.count()).toBe(0);
});

test('the first search hit after a start leads to its line', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const client = await runtime.connect();
  for (let n = 0; n < 90; n++) {
    const body =
      n === 20
        ? 'The zeppelin lands at noon'
        : `line ${n}${n % 9 ? '' : '\n\n```ui\n{"type":"choice","question":"Which?","options":["A","B"]}\n```'}`;
    await client.call('messages.send', { conversationId: chatId, body });
  }
  const page = await openPage(runtime, { route: '/tasks' });
  await page.getByRole('heading', { name: 'Tasks' }).first().waitFor();
  await page.keyboard.press('Control+k');
  await page.locator('dialog input:focus').waitFor();
  await page.keyboard.type('zeppelin');
  await page
    .getByRole('dialog')
    .getByText(/zeppelin lands/)
    .click();
  const row = new ChatPage(page).log.getByText('The zeppelin lands at noon');
  await row.waitFor();
  await page.locator('article[data-flash]').waitFor();
  await page.waitForFunction(() => !document.querySelector('[data-flash]'));
  const { y, height } = (await row.boundingBox())!;
  expect(y > 0 && y + height < page.viewportSize()!.height).toBe(true);
});

test('a chat opens at its end though a diagram above takes its room late', async () => {
  const { page, runtime, chatId } = await openFirstChat({ paused: true });
  const client = await runtime.connect();
  const diagram = '```mermaid\nflowchart LR\n  A[Order] --> B[Paid]\n```';
  const bodies = ['Start', ...Array.from({ length: 6 }, (_, n) => `${n}\n\n${diagram}`), 'And what now?'];
  for (const body of bodies) await client.call('messages.send', { conversationId: chatId, body });
  await page.reload();
  await page.locator('.message-scroller .mermaid-block img').last().waitFor();
  const gap = () =>
    page.locator('.message-scroller').evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight);
  await expect.poll(gap).toBeLessThan(1);
});

test.each([
  ['a window', { viewport: { width: 1000, height: 700 } }],
  ['a phone', { viewport: { width: 390, height: 700 }, hasTouch: true, isMobile: true }],
])('what an agent asks elsewhere covers nothing in %s', async (_, screen) => {
  const { page, runtime, chatId } = await openFirstChat({ screen });
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const ann = await runtime.call('agents.create', { name: 'Ann', role: 'Writer' });
  const other = await runtime.call('chats.direct', { memberId: ann.id });
  expect(other.id).not.toBe(chatId);
  const body = `[[tool:shell.exec {"command":"touch file"}]]`;
  await runtime.call('messages.send', { conversationId: other.id, body });
  const notice = page.locator('[data-notice=security-request]');
  await notice.waitFor();
  const [asked, lines] = [(await notice.boundingBox())!, (await page.locator('.message-list').boundingBox())!];
  expect(asked.y + asked.height).toBeLessThanOrEqual(lines.y + 1);
});

test('a chat keeps its message field and the name beside a wide sidebar and an open pane', async () => {
  const { page, runtime, chat } = await openFirstChat({
    paused: true,
    screen: { viewport: { width: 1000, height: 700 } },
  });
  await runtime.call('settings.update', {
    preferences: { sidebarWidth: 420, workspaceWidth: 800 },
  });
  await page.getByRole('button', { name: 'Side pane' }).click();
  await page.getByRole('region', { name: 'Workspace' }).waitFor();
  await expect.poll(async () => (await page.locator('.chat-column').boundingBox())?.width).toBeGreaterThanOrEqual(479);
  await chat.field.fill('Hello');
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await page.getByText('Paused · answers when resumed').waitFor({ state: 'attached' });
  const isWhole = (name: Element) => {
    const text = document.createRange();
    text.selectNodeContents(name);
    return text.getBoundingClientRect().width <= name.getBoundingClientRect().width + 0.1;
  };
  expect(await page.locator('.chat-title .ellipsis').evaluate(isWhole)).toBe(true);
});
