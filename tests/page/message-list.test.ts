import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { sampleLine } from '../support/sample-line.ts';
import { phoneScreen } from './browser.ts';
import { openFirstChat, storedBodies } from './chat-page.ts';

async function post(runtime: RuntimeProcess, conversationId: string, bodies: string[]): Promise<void> {
  const client = await runtime.connect();
  for (const body of bodies) await client.call('messages.send', { conversationId, body });
}

/** The chat holds these lines of its agent, and the person has read the first ones. */
function fill(runtime: RuntimeProcess, chatId: string, agentId: string, bodies: string[], read: number): void {
  const columns = 'id, conversation_id, seq, author_id, author_kind, body, created_at';
  runtime.withData((db) => {
    for (const [index, body] of bodies.entries()) {
      const line = [`line_${index}`, chatId, index + 1, agentId, 'agent', body, Date.now()];
      db.run(`INSERT INTO messages (${columns}) VALUES (?, ?, ?, ?, ?, ?, ?)`, line);
    }
    const last = [bodies.length, Date.now(), chatId];
    db.run('UPDATE conversations SET last_seq = ?, last_message_at = ? WHERE id = ?', last);
    db.run("UPDATE members SET read_seq = ? WHERE conversation_id = ? AND member_id = 'human'", [read, chatId]);
  });
}

/** How far below the top of the list "New messages" stands. */
function newsTop(page: Page): Promise<number | undefined> {
  return page.evaluate(() => {
    const [list, mark] = ['.message-scroller', '.unread-divider'].map((name) => document.querySelector(name));
    return list && mark ? mark.getBoundingClientRect().top - list.getBoundingClientRect().top : undefined;
  });
}

function gapBelow(page: Page): Promise<number> {
  return page.locator('.message-scroller').evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight);
}

/** What the chat says on paper of the lines that it hasn't loaded. */
async function printedNote(page: Page): Promise<string> {
  await page.emulateMedia({ media: 'print' });
  const note = await page.getByRole('log').evaluate((log) => getComputedStyle(log, '::before').content);
  await page.emulateMedia({ media: 'screen' });
  return note;
}

test('paging back keeps what the person reads in its place, also while new lines arrive', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  const lines = Array.from({ length: 250 }, (_, n) => `line ${n}${' and more'.repeat(n % 40)}`);
  await post(runtime, chatId, lines);
  await page.reload();
  await expect.poll(() => chat.settled()).toEqual(lines.slice(-60));
  expect(await gapBelow(page)).toBeLessThan(1);
  expect(await printedNote(page)).toMatch(/Earlier messages are left out/);
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);

  for (let shown = 60; shown < lines.length; shown += 60) {
    let letThrough = () => {};
    const held = new Promise<undefined>((resolve) => (letThrough = () => resolve(undefined)));
    link.refuse = ({ method }) => (method === 'messages.list' ? held : undefined);
    const row = chat.log.getByText(lines.at(-shown)!, { exact: true });
    const top = async () => (await row.boundingBox())!.y;

    await page.mouse.move(800, 400);
    await page.mouse.wheel(0, -100_000);
    await page.locator('[role=log][aria-busy=true]').waitFor();
    await expect.poll(() => page.locator('.message-scroller').evaluate((list) => list.scrollTop)).toBe(0);
    const before = await top();
    await post(runtime, chatId, [`new ${shown}`]);
    await chat.log.getByText(`new ${shown}`).waitFor();
    letThrough();
    await expect.poll(async () => (await chat.settled())[0]).toBe(lines[Math.max(0, lines.length - shown - 60)]);
    expect(Math.abs((await top()) - before)).toBeLessThanOrEqual(1);
  }
  expect((await chat.settled()).slice(0, lines.length)).toEqual(lines);
  expect(await printedNote(page)).toBe('none');

  await chat.send('back to the end');
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await page.setViewportSize({ width: 900, height: 500 });
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
});

test('lines that came or went while the link was down are there when it is back', async () => {
  const { runtime, chatId, link, chat } = await openFirstChat({ paused: true });
  const { id } = await runtime.call('messages.send', { conversationId: chatId, body: 'gone' });
  await expect.poll(() => chat.settled()).toEqual(['gone']);
  await link.cut();
  await runtime.call('messages.delete', { id });
  await post(runtime, chatId, ['one', 'two']);
  link.mend();
  await expect.poll(() => chat.settled()).toEqual(['one', 'two']);
  await post(runtime, chatId, ['three']);
  await expect.poll(() => chat.settled()).toEqual(['one', 'two', 'three']);
});

test('an answer grows at the bottom without redrawing its finished parts; further up, new lines are counted', async () => {
  const { chatId, agentId, link, page, chat } = await openFirstChat({ paused: true });
  const line = (seq: number, body: string, state: 'streaming' | 'final') =>
    sampleLine(seq, { conversationId: chatId, authorId: agentId, body, state });
  const start = `\`\`\`js\nfinished\n\`\`\`\n${'More.\n\n'.repeat(30)}`;
  link.push('message.created', line(1, `${start}So **bo`, 'streaming'));
  await chat.log.locator('strong', { hasText: 'bo' }).waitFor();
  const code = await chat.log.locator('pre').elementHandle();
  link.push('message.updated', line(1, `${start}So **bold**\n\n${'End.\n\n'.repeat(30)}`, 'final'));
  await chat.log.getByText('End.').last().waitFor();
  expect(await code!.evaluate((element) => element.isConnected)).toBe(true);
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);

  await page.mouse.move(800, 400);
  await page.mouse.wheel(0, -600);
  await expect.poll(() => gapBelow(page)).toBeGreaterThan(590);
  for (const seq of [2, 3]) link.push('message.created', line(seq, 'Another.', 'final'));
  await page.getByRole('button', { name: 'Go to the newest message, 2 new below' }).click();
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
});

test('an answer keeps its row and its place when it ends, and half of one does not look finished', async () => {
  const { chatId, agentId, link, page, chat } = await openFirstChat({ paused: true });
  const answer = (seq: number, body: string, state: 'streaming' | 'final') =>
    sampleLine(seq, { conversationId: chatId, authorId: agentId, runId: 'run_1', body, state });
  const draft = answer(1, 'First.\n\nSec', 'streaming');
  link.push('message.created', draft);
  const paragraph = await chat.log.getByText('First.').elementHandle();
  link.push('message.created', sampleLine(2, { conversationId: chatId, authorId: agentId, body: 'Between' }));
  await expect.poll(() => chat.texts('')).toEqual(['First.\nSec', 'Between']);
  const place = await paragraph!.boundingBox();

  link.push('message.removed', { conversationId: chatId, id: 'm1' });
  const meta = { begunAt: draft.createdAt };
  link.push('message.created', { ...answer(3, 'First.\n\nSecond.', 'final'), meta });
  await expect.poll(() => chat.texts('')).toEqual(['First.\nSecond.', 'Between']);
  expect(await paragraph!.boundingBox()).toEqual(place);

  link.push('message.created', { ...answer(4, 'Half of', 'streaming'), runId: 'run_2' });
  await page.getByRole('img', { name: 'Still writing' }).waitFor();
  await link.cut();
  await page.getByText('Unfinished – the connection was lost').waitFor();
});

test('a quote leads to its line, pages of history away, and scrolling leads back', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  await post(
    runtime,
    chatId,
    Array.from({ length: 30 }, (_, n) => `before ${n}`),
  );
  const { id } = await runtime.call('messages.send', { conversationId: chatId, body: 'the needle' });
  await post(
    runtime,
    chatId,
    Array.from({ length: 1000 }, (_, n) => `line ${n}`),
  );
  await runtime.call('messages.send', { conversationId: chatId, body: 'about that', replyTo: id });
  await page.reload();
  await chat.log.getByRole('button', { name: 'the needle' }).click();
  const row = chat.log.locator(`[data-message-id="${id}"]`);
  await row.and(page.locator('[data-flash]')).waitFor();
  await row.and(page.locator(':not([data-flash])')).waitFor();
  expect(Math.abs((await row.boundingBox())!.y - 360)).toBeLessThan(80);

  expect(await chat.log.locator('article').count()).toBeLessThanOrEqual(400);

  const scrollDown = async () => {
    await page.locator('.message-scroller').evaluate((list) => list.scrollTo(0, list.scrollHeight));
    return chat.log.getByText('about that').count();
  };
  await expect.poll(scrollDown, { interval: 20 }).toBe(1);

  await page.reload();
  await chat.log.getByRole('button', { name: 'the needle' }).click();
  await row.waitFor();
  await runtime.call('messages.edit', { id, body: 'the pin' });
  await row.getByText('the pin').waitFor();
  await page.getByRole('button', { name: 'Go to the newest message' }).click();
  await chat.log.getByText('about that').waitFor();
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await chat.log.getByRole('button', { name: 'the pin' }).waitFor();
  await runtime.call('messages.delete', { id });
  await chat.log.getByRole('button', { name: 'Deleted message' }).waitFor();
});

test('a chat opens where its news begins, and a button leads to its end', async () => {
  const { runtime, chatId, page } = await openFirstChat({ screen: phoneScreen });
  await page.getByRole('button', { name: 'Back' }).tap();
  const question = Array.from({ length: 40 }, (_, n) => `Paragraph ${n}`).join('\n\n');
  await runtime.call('messages.send', { conversationId: chatId, body: question });
  await expect.poll(async () => (await storedBodies(runtime, chatId, 'agent')).join()).toContain('Paragraph 39');
  await page.locator('.chat-row', { hasText: 'Echo' }).tap();
  const toEnd = page.getByRole('button', { name: 'Go to the newest message' });
  await toEnd.waitFor();
  const { y } = (await page.getByText('New messages').boundingBox())!;
  expect(y).toBeGreaterThan(50);
  expect(y).toBeLessThan(100);
  await toEnd.tap();
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await toEnd.waitFor({ state: 'detached' });
});

test.each([
  { far: 'within the first page', lines: 90, read: 50 },
  { far: 'before the first page', lines: 120, read: 40 },
  { far: 'pages back', lines: 1000, read: 500 },
  { far: 'with the chat', lines: 300, read: 0 },
])('a chat whose news begins $far opens there, and what the person sends leads to its end', async (news) => {
  const { runtime, chatId, agentId, page, chat } = await openFirstChat({ paused: true });
  await page.goto('about:blank');
  const bodies = Array.from({ length: news.lines }, (_, n) => `line ${n}`);
  fill(runtime, chatId, agentId, bodies, news.read);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  await expect.poll(() => newsTop(page)).toBeCloseTo(12, -1);
  await chat.log.getByText(`line ${news.read}`, { exact: true }).waitFor();
  await page.getByRole('button', { name: /^Go to the newest message, \d+\+? new below$/ }).waitFor();
  // A screen reader scrolls without any key or pointer.
  const scrollOn = async () => {
    await page.locator('.message-scroller').evaluate(async (list) => {
      list.scrollBy(0, 300);
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    });
    return newsTop(page);
  };
  await expect.poll(scrollOn).toBeLessThan(-250);
  await chat.send('I see');
  await chat.log.getByText('I see').waitFor();
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await chat.log.getByText(bodies.at(-1)!, { exact: true }).waitFor();
});

test('news stays in view when its pictures take their room, until the person writes', async () => {
  const { runtime, chatId, agentId, page, chat } = await openFirstChat({ paused: true, screen: phoneScreen });
  await page.goto('about:blank');
  fill(runtime, chatId, agentId, [...Array.from({ length: 40 }, (_, n) => `line ${n}`), 'Look', 'here'], 40);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  const grow = (by: number) =>
    page.locator('article', { hasText: 'here' }).evaluate((row, by) => {
      row.style.paddingBottom = `${by}px`;
    }, by);
  await grow(1500);
  await expect.poll(() => newsTop(page)).toBeCloseTo(12, -1);
  expect(await gapBelow(page)).toBeGreaterThan(500);

  await grow(0);
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await chat.field.tap();
  await page.setViewportSize({ width: 390, height: 400 });
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
  await page.setViewportSize(phoneScreen.viewport);
  await expect.poll(() => gapBelow(page)).toBeLessThan(1);
});

test.each(['linked', 'cut off'])(
  'a phone that slept with a chat open, %s, shows where the news begins',
  async (how) => {
    const { runtime, chatId, agentId, link, page } = await openFirstChat({ paused: true, screen: phoneScreen });
    const show = (visible: boolean) =>
      page.evaluate((hidden) => {
        Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
      }, !visible);
    await show(false);
    if (how === 'cut off') await link.cut();
    await runtime.call('agents.update', { id: agentId, patch: { status: 'idle' } });
    const body = Array.from({ length: 40 }, (_, n) => `Paragraph ${n}`).join('\n\n');
    await runtime.call('messages.send', { conversationId: chatId, body });
    await expect.poll(async () => (await storedBodies(runtime, chatId, 'agent')).join()).toContain('Paragraph 39');
    if (how === 'linked') await page.locator('article.agent', { hasText: 'Paragraph 39' }).waitFor();
    link.mend();
    await show(true);
    await expect.poll(() => newsTop(page)).toBeCloseTo(12, -1);
    await expect.poll(async () => (await runtime.call('chats.get', { id: chatId })).unread).toBe(0);
    expect(await newsTop(page)).toBeCloseTo(12, -1);
  },
);
