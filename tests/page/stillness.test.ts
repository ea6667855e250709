import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContextOptions } from 'playwright-core';
import { expect, test } from 'vitest';
import { desktopWindow, newProfile, phoneScreen, signInAddress } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

/** What the browser tells of something that moved by itself. */
interface LayoutShift extends PerformanceEntry {
  value: number;
  sources: { node: Node | null; previousRect: DOMRect; currentRect: DOMRect }[];
}

const settingsPages = 'general models calls calendar scheduled secrets security ai apps skills devices about'.split(
  ' ',
);
const mostMoved = 0.02;
const loadedAtOnce = 6;

test.each([
  ['desktop', desktopWindow],
  ['phone', phoneScreen],
])('nothing moves while a screen loads, whichever answer comes last: %s', async (_, screen) => {
  const runtime = await launchSetUpRuntime();
  const { chatId: shortId, agentId } = await firstChat(runtime);
  const { id: longId } = await runtime.call('chats.create', { title: 'Long', agentIds: [] });
  const { id: askedId } = await runtime.call('chats.create', { title: 'Asked', agentIds: [agentId] });
  const hall = {
    type: 'choice',
    question: 'Which hall shall I book for us?',
    options: ['Foundry', 'The Dock', 'Mill'],
  };
  const say = (conversationId: string, body = 'Hello') => runtime.call('messages.send', { conversationId, body });
  await say(askedId, `${'Where we meet depends on who can come. '.repeat(12)} [[ui:${JSON.stringify(hall)}]]`);
  await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
  // Else it is news on one page until another one is opened.
  const { lastSeq } = await runtime.call('chats.get', { id: askedId });
  await runtime.call('chats.markRead', { id: askedId, seq: lastSeq });
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  for (const chatId of [shortId, shortId, ...Array(30).fill(longId)]) await say(chatId);

  const paths = [
    '/tasks',
    '/chats',
    `/chat/${shortId}`,
    `/chat/${longId}`,
    `/chat/${askedId}`,
    '/calls',
    '/team',
    '/settings',
    ...['', '/work', '/prompt'].map((page) => `/team/${agentId}${page}`),
    ...settingsPages.map((page) => `/settings/${page}`),
  ];
  const moved: Record<string, string[]> = {};
  while (paths.length > 0) {
    const loads = paths.splice(0, loadedAtOnce).map(async (path) => {
      moved[path] = await movedOnLoad(signInAddress(runtime, path), screen);
    });
    await Promise.all(loads);
  }
  expect(Object.entries(moved).filter(([, what]) => what.length > 0)).toEqual([]);
});

/** Nothing when all that moved is too little to be seen. */
async function movedOnLoad(address: string, screen: BrowserContextOptions): Promise<string[]> {
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  link.answer = ({ id }) => sleep((id % 4) * 60, undefined);
  const page = await profile.newPage();
  // On a desktop, a scrollbar takes room.
  await (await profile.newCDPSession(page)).send('Emulation.setScrollbarsHidden', { hidden: false });
  await page.goto(address);
  await page.locator('.opening-screen').waitFor({ state: 'detached' });
  const moved = await page.evaluate(async (mostMoved) => {
    const shifts: LayoutShift[] = [];
    const observer = new PerformanceObserver((list) => shifts.push(...(list.getEntries() as LayoutShift[])));
    observer.observe({ type: 'layout-shift', buffered: true });
    await new Promise((resolve) => {
      let rest = setTimeout(resolve, 600);
      const goOn = () => {
        clearTimeout(rest);
        rest = setTimeout(resolve, 600);
      };
      new MutationObserver(goOn).observe(document, { subtree: true, childList: true, characterData: true });
    });
    if (shifts.reduce((sum, { value }) => sum + value, 0) < mostMoved) return [];
    return shifts.flatMap(({ value, sources }) =>
      sources.map(({ node, previousRect, currentRect }) => {
        const name = node instanceof Element ? node.className || node.tagName : node?.textContent;
        return `${value.toFixed(3)} ${name}: ${previousRect.y} → ${currentRect.y}`;
      }),
    );
  }, mostMoved);
  await page.close();
  return moved;
}
