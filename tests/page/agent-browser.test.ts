import type { BrowserContextOptions } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { screens } from './browser.ts';
import { openFirstChat } from './chat-page.ts';

const form = `<title>Old Foundry</title><body style="margin:0"><form action="/signed-in">
<input name="user" style="position:fixed;inset:0;width:100%;height:50%;font-size:60px"></form>`;

/** The runtime ends by itself, and so closes the agents' browsers. */
async function openChatWithBrowser(screen?: BrowserContextOptions) {
  const opened = await openFirstChat({ paused: true, screen });
  onTestFinished(async () => void (await opened.runtime.stop()));
  return opened;
}

test.each(screens)('$name: the person finds an agent in its browser, uses it and hands it back', async ({ screen }) => {
  const sites = await webSites((path) => (path.startsWith('/signed-in') ? '<title>Welcome</title>Welcome' : form));
  const { runtime, agentId, page } = await openChatWithBrowser(screen);
  const { name } = (await runtime.call('agents.list')).find(({ id }) => id === agentId)!;
  const button = (label: string | RegExp) => page.getByRole('button', { name: label, exact: true });
  const status = page.locator('.steer [role=status]');

  await button('Side pane').click();
  await button('Agents').click();
  await button(new RegExp(`^${name}`))
    .last()
    .click();
  await page.getByText(`${name}'s browser is not open. It opens when ${name} starts browsing.`).waitFor();
  await runtime.call('browser.takeover', { agentId, on: true, url: sites.at('1', '/sign-in') });
  await page.getByRole('img', { name: `Browser of ${name}: Old Foundry` }).waitFor();
  await page.getByText(new RegExp(` is using ${name}'s browser on .*until they hand it back`)).waitFor();
  await page.getByRole('img', { name: `Browser of ${name}: Old Foundry` }).click();
  await page.getByText('To click and type here, take over').waitFor();
  await button('Take over').last().click();
  const picture = page.getByRole('application', { name: `Browser of ${name}: Old Foundry` });
  await picture.waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  if (screen.hasTouch) expect(await smallTouchTargets(page, '.live-browser > :not(.stage)')).toEqual([]);
  const box = (await picture.locator('img').boundingBox())!;
  const at = { x: box.x + box.width / 2, y: box.y + box.height / 4 };
  await (screen.hasTouch ? page.touchscreen.tap(at.x, at.y) : page.mouse.click(at.x, at.y));
  if (screen.hasTouch) await button('Type').tap();
  await page.keyboard.type('anna');
  await page.keyboard.press('Enter');
  await expect.poll(() => sites.hits).toContain('127.0.0.1/signed-in?user=anna');
  await button('Hand back').click();
  await expect.poll(() => status.textContent()).toMatch(/^Live · /);
  await page.getByRole('img', { name: `Browser of ${name}: Welcome` }).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
});

test('whoever took over a browser reads where a download went, and is reminded of it when they close its tab', async () => {
  const file = { headers: { 'content-disposition': 'attachment' }, body: 'a,b' };
  const link = '<a href="/list.csv" style="position:fixed;inset:0">Get it</a>';
  const sites = await webSites((path) => (path === '/list.csv' ? file : link));
  const { runtime, agentId, page } = await openChatWithBrowser();
  const { name } = (await runtime.call('agents.list')).find(({ id }) => id === agentId)!;
  const button = (label: string | RegExp) => page.getByRole('button', { name: label, exact: true });
  await runtime.call('browser.takeover', { agentId, on: true, url: sites.at('1', '/') });
  await runtime.call('browser.takeover', { agentId, on: false });
  await button('Side pane').click();
  await button('Agents').click();
  await button(new RegExp(`^${name}`))
    .last()
    .click();
  await button('Take over').click();
  await button('Hand back').waitFor();
  await page.getByRole('application').click({ position: { x: 100, y: 100 } });
  const status = page.locator('.steer [role=status]');
  await expect.poll(() => status.textContent()).toMatch(/^Downloaded to /);
  expect(await status.getAttribute('class')).toBeNull();
  await button(`Close ${name}'s browser`).click();
  await page.getByText(`You still have ${name}'s browser`).waitFor();
  await button('Hand back').click();
  const holder = async () => (await runtime.call('browser.navigate', { agentId, action: 'reload' })).takeover;
  await expect.poll(holder).toBeUndefined();
});

test('whoever writes a message goes on writing it when somebody else takes over the browser beside it', async () => {
  const sites = await webSites(() => form);
  const { runtime, agentId, page, chat } = await openChatWithBrowser();
  await runtime.call('browser.takeover', { agentId, on: true, url: sites.at('1', '/sign-in') });
  await runtime.call('browser.takeover', { agentId, on: false });
  await page.getByRole('button', { name: 'Side pane' }).click();
  await page.getByRole('button', { name: 'Agents', exact: true }).click();
  await page
    .getByRole('button', { name: /^Manager/ })
    .last()
    .click();
  await page.getByRole('img', { name: /^Browser of / }).waitFor();
  await chat.field.pressSequentially('Dear ');
  await runtime.call('browser.takeover', { agentId, on: true });
  await page.getByText(/ is using .* browser/).waitFor();
  await page.keyboard.type('Ada');
  expect(await chat.field.inputValue()).toBe('Dear Ada');
});

test("a to-do leads into the agent's browser, and its answer hands it back", async () => {
  const sites = await webSites(() => form);
  const { runtime, agentId, page, link } = await openChatWithBrowser();
  const widget = { type: 'confirm', instructions: 'Sign in to the shop', url: sites.at('1', '/sign-in') };
  const task = await runtime.call('tasks.create', { title: 'Sign in to the shop', to: 'me', widget });
  const state = () => runtime.call('browser.pull', { agentId }).then((pulled) => pulled.state);
  await runtime.call('browser.takeover', { agentId, on: true, url: 'about:blank' });
  await runtime.call('browser.takeover', { agentId, on: false });
  await page.goto(`${runtime.url}/#/tasks/${task.id}`);
  await page.getByText('Sign in to the shop').first().waitFor();
  link.push('task.upserted', { ...task, createdBy: agentId });
  await page.getByRole('button', { name: 'Open browser' }).click();
  await page.getByRole('application', { name: /^Browser of / }).waitFor();
  expect(await state()).toMatchObject({ takeover: {} });
  await page.getByRole('button', { name: 'Done' }).click();
  await expect.poll(async () => (await state()).takeover).toBeUndefined();
});

test("an agent's page, its work and the members of a chat lead to its browser", async () => {
  const { runtime, agentId, page, link, chatId } = await openChatWithBrowser();
  const [name, closed] = ['Manager', page.getByText("Manager's browser is not open.")];
  await page.locator('.chat-title').click();
  await page.getByRole('button', { name: `${name} options` }).click();
  await page.getByRole('menuitem', { name: 'Browser' }).click();
  await closed.waitFor();
  await page.goto(`${runtime.url}/#/team/${agentId}`);
  const menu = page.getByRole('heading', { name }).getByRole('button');
  await menu.click();
  await page.getByRole('menuitem', { name: 'Browser' }).click();
  await closed.waitFor();
  await runtime.call('browser.takeover', { agentId, on: true, url: 'about:blank' });
  await page.getByRole('img', { name: /^Browser of / }).waitFor();
  await menu.click();
  await page.getByRole('menuitem', { name: 'Profile' }).click();
  await page.getByRole('button', { name: 'Show work' }).waitFor();

  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  await page.getByRole('button', { name: `Close ${name}'s browser` }).click();
  const run = { agentId, runId: 'run_1', startedAt: Date.now(), conversationId: chatId, chats: [chatId] };
  link.push('agent.activity', { active: [run], open: [] });
  await page.getByRole('button', { name: `Open what ${name} does` }).click();
  await page.getByRole('button', { name: 'Watch live' }).click();
  await page.getByRole('img', { name: /^Browser of / }).waitFor();
});
