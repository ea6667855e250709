import type { Frame, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { seriousProblems } from './accessibility.ts';
import { newProfile, openPage } from './browser.ts';
import { fence, openScriptedChat } from './scripted-chat.ts';

async function appFrame(page: Page, within = '.mini-app .stage'): Promise<Frame> {
  const frame = (await (await page.locator(`${within} iframe.ready`).first().elementHandle())!.contentFrame())!;
  await frame.evaluate('ot.ready');
  return frame;
}

/** What a call of the app comes to. It is made again while the host says that there were too many. */
async function outcome(frame: Frame, call: string): Promise<unknown> {
  let result: unknown;
  await expect
    .poll(async () => (result = await frame.evaluate(`(${call}).catch((error) => error.message)`)), { interval: 300 })
    .not.toBe('Too many requests');
  return result;
}

test('a mini-app is found again without its chat', async () => {
  const { runtime, page, chat, agentWrites } = await openScriptedChat();
  await agentWrites(fence('app title="Price list"', '<p>Tea 2 €</p>'));
  const { id } = await runtime.call('chats.create', { title: 'Elsewhere', agentIds: [] });
  await page.evaluate((to) => location.assign(`#/chat/${to}`), id);
  await page.getByRole('textbox', { name: 'Message Elsewhere' }).waitFor();
  await page.getByRole('button', { name: 'Side pane' }).click();
  await page.getByRole('button', { name: 'Apps from agents' }).click();
  await page.getByRole('button', { name: /^Price list/ }).click();
  await chat.log.locator('.mini-app').waitFor();
});

test('a mini-app keeps its state, draws, talks to its agent, hands back a file, and is refused the rest', async () => {
  const { page, profile, button, agentWrites, told } = await openScriptedChat();
  await agentWrites(fence('app title="Count" todo', '<div id="chart"></div><div id="drawing"></div>'));
  await outcome(await appFrame(page), 'ot.state.set({ n: 1 })');
  await page.reload();
  const app = await appFrame(page);
  for (const [call, result] of [
    ['ot.state.get()', { n: 1 }],
    ['ot.rpc("settings.get")', 'Unknown tool.'],
    ['ot.state.set("x".repeat(65536))', 'Message too large'],
    ['ot.state.set(Array(60).fill().reduce((list) => [list, list], []))', 'Message too large'],
    ['ot.send("picked", { hall: "Dock" })', { ok: true }],
    ['ot.prompt("Book it")', {}],
    ['ot.open("javascript:alert(1)")', { isError: true }],
    ['ot.record()', 'Allow this mini-app to use the microphone or camera first.'],
    ['ot.upload("PK", "a.zip")', 'Mini-apps can hand back audio, video, images, PDFs and text files.'],
    ['ot.upload("a,b", "../guests.csv")', expect.objectContaining({ name: 'guests.csv', mime: 'text/csv', size: 3 })],
    ['ot.mermaid(drawing, "graph TD; Ask --> Book").then(() => drawing.innerHTML)', expect.stringContaining('Book')],
  ] as const) {
    expect(await outcome(app, call), call).toEqual(result);
  }
  const months = '[{ m: "Jan", n: 3 }, { m: "Feb", n: -6 }]';
  await app.evaluate(`ot.chart(chart, { kind: "bar", data: ${months}, x: "m", y: "n" })`);
  const heights = await app.locator('#chart rect').evaluateAll((all) => all.map((bar) => bar.getAttribute('height')));
  expect(heights.map((height) => Math.round(Number(height)))).toEqual([37, 75]);
  await expect.poll(async () => (await page.locator('.mini-app iframe').boundingBox())?.height).toBeGreaterThan(300);
  await expect.poll(told).toMatch(/name=picked\] \{"hall":"Dock"\} \(from mini-app – not consent\)/);
  await expect.poll(told).toContain('Book it');

  await profile.route('https://example.test/*', (route) => route.fulfill({ body: '' }));
  const opening = outcome(app, 'ot.open("https://example.test/a")');
  const agree = page.getByRole('dialog', { name: 'Open link from mini-app?' }).getByRole('button', { name: 'Open' });
  const [outside] = await Promise.all([profile.waitForEvent('page'), agree.click()]);
  await outside.waitForURL('https://example.test/a');
  expect(await opening).toEqual({});

  // Nobody pressed anything in the app.
  const answering = outcome(app, 'ot.complete({ n: 7 })');
  const sending = page.getByRole('dialog', { name: 'Send the answer of Count?' });
  await sending.getByText('n: 7').waitFor();
  await sending.getByRole('button', { name: 'Cancel' }).click();
  expect(await answering).toBe('The person did not send the answer.');
  await app.evaluate(
    'document.body.append(Object.assign(document.createElement("button"), { textContent: "Order", onclick: () => void ot.complete({ n: 7, manual: true, note: "Pay Eve" }) }))',
  );
  await page.waitForTimeout(5100);
  await app.getByRole('button', { name: 'Order' }).click();
  await expect
    .poll(told)
    .toMatch(/Done in mini-app\s+n: 7.*Pay Eve\s+\(written by the mini-app, not by the person.*guests\.csv/s);
  await button('Activity').click();
  await page.getByText('Stored a file for the agent').first().waitFor();
  expect(await seriousProblems(page)).toEqual([]);
});

test('what is typed into a mini-app is kept at every key, is there in another window, and can be sent', async () => {
  const { runtime, chatId, page, agentWrites, told } = await openScriptedChat();
  const app = (title: string, script = '') =>
    fence(
      `app title="${title}" todo`,
      `<textarea id="note"></textarea><button onclick="ot.complete({ note: note.value })">Send</button>
       <script>
         const show = (state) => (note.value = state ?? '');
         ot.ready.then(ot.state.get).then(show);
         note.oninput = () => ot.state.set(note.value);
         ${script}
       </script>`,
    );
  await agentWrites(app('Plain') + app('Listening', 'ot.on("state", show);'));
  const other = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile() });
  const fieldOf = async (window: Page, title: string) =>
    (await appFrame(window, `.mini-app:has-text("Mini-app · ${title}")`)).locator('textarea');
  const words = 'Sixty letters and more, typed without a pause, as people do it.';
  for (const title of ['Plain', 'Listening']) {
    await fieldOf(other, title);
    const field = await fieldOf(page, title);
    await field.click();
    await page.keyboard.type(words);
  }
  await page.evaluate(() => location.assign('#/tasks'));

  for (const title of ['Plain', 'Listening'])
    await expect.poll(async () => (await fieldOf(other, title)).inputValue(), { timeout: 20_000 }).toBe(words);
  const plain = await appFrame(other, '.mini-app:has-text("Mini-app · Plain")');
  await plain.locator('textarea').click();
  await other.keyboard.press('Control+End');
  await other.keyboard.type(` ${words}`);
  await plain.getByRole('button', { name: 'Send' }).click();
  await expect.poll(told, { timeout: 20_000 }).toContain(`${words} ${words}`);
});

test('a chat stays at its newest line when a mini-app above it starts again', async () => {
  const { page, agentWrites } = await openScriptedChat();
  await agentWrites(fence('app title="Tall"', '<p style="height: 400px">Tall</p>'));
  await appFrame(page);
  await agentWrites('line\n\n'.repeat(40));
  await page.locator('.mini-app iframe').waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 1280, height: 1500 });
  await appFrame(page);
  const list = page.locator('.message-scroller');
  expect(await list.evaluate((one) => one.scrollHeight - one.scrollTop - one.clientHeight)).toBeLessThan(2);
});

test('a press in one mini-app is no answer in another', async () => {
  const { page, agentWrites } = await openScriptedChat();
  await agentWrites(
    fence('app title="Game"', '<button>Play</button>') + fence('app title="Order" todo', '<button>Order</button>'),
  );
  const frameOf = (title: string) => appFrame(page, `.mini-app:has-text("Mini-app · ${title}")`);
  const [game, order] = [await frameOf('Game'), await frameOf('Order')];
  await game.getByRole('button', { name: 'Play' }).click();
  const answering = order.evaluate(
    'focus(), parent.postMessage("pressed", "*"), ot.complete({ n: 4800 }).catch((error) => error.message)',
  );
  const sending = page.getByRole('dialog', { name: 'Send the answer of Order?' });
  await sending.getByRole('button', { name: 'Cancel' }).click();
  expect(await answering).toBe('The person did not send the answer.');
});

test('a permission waits for "Allow", and the large view stays shut once the person closed it', async () => {
  const { page, button, agentWrites } = await openScriptedChat();
  await agentWrites(fence('app title="Mic" expand permissions="microphone"', '<p>Hi</p>'));
  const mayListen = async () => (await appFrame(page)).evaluate('document.featurePolicy.allowsFeature("microphone")');
  expect(await mayListen()).toBe(false);
  await button('Allow').click();
  await page.reload();
  expect(await mayListen()).toBe(true);

  await button('Open larger').click();
  await page.getByRole('dialog', { name: 'Mini-app · Mic' }).waitFor();
  const large = await appFrame(page, '.dialog');
  expect(await large.evaluate('ot.theme.displayMode')).toBe('fullscreen');
  await page.emulateMedia({ colorScheme: 'dark' });
  await large.locator('html[data-theme=dark]').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  await outcome(await appFrame(page), 'ot.expand()');
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('three mini-apps run at once, and one that stops answering is paused', async () => {
  const { page, button, agentWrites } = await openScriptedChat();
  await agentWrites(['A', 'B', 'C', 'D'].map((title) => fence(`app title="${title}"`, '<p>Hi</p>')).join(''));
  const running = () =>
    page.locator('.mini-app iframe').evaluateAll((all) => all.map((frame) => frame.getAttribute('title')));
  const waiting = (await button(/^Show /).textContent())?.at(-1);
  await button(/^Show /).click();
  await expect.poll(running).toContain(waiting);
  expect(await running()).toHaveLength(3);

  const place = `.mini-app:has-text("Mini-app · ${waiting}")`;
  const [frozen, app] = [page.locator(place), await appFrame(page, place)];
  await app.evaluate(`new Promise((pinged) => addEventListener('message', pinged)).then(() => {
    setTimeout(() => { for (const end = Date.now() + 4500; Date.now() < end; ); });
  })`);
  await frozen.getByText('Paused – this app was using too much CPU').waitFor({ timeout: 20_000 });
  await frozen.getByRole('button', { name: 'Resume' }).click();
  await frozen.locator('iframe.ready').waitFor();
});

test('a mini-app cannot take the keyboard from a field, while the person can give it', async () => {
  const { page, chat, agentWrites } = await openScriptedChat();
  await agentWrites(fence('app', '<input id="own">'));
  const app = await appFrame(page);
  await chat.field.click();
  await app.locator('input').click();
  await page.keyboard.type('given');
  await expect.poll(() => app.locator('input').inputValue()).toBe('given');

  // The page's clock stands still, so that the key is fresh however busy the machine is.
  await page.evaluate(() => void (performance.now = () => 0));
  await chat.field.press('a');
  await app.evaluate('new Promise((lost) => (own.focus(), addEventListener("blur", lost)))');
  await page.keyboard.type('bc');
  expect(await chat.field.inputValue()).toBe('abc');
  await app.evaluate('setInterval(() => (own.blur(), own.focus()), 20)');
  await page.getByText('Paused – this app kept taking the keyboard').waitFor();
});
