import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { colleagueToken } from '../support/colleague.ts';
import { sampleLine } from '../support/sample-line.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, pressKeys, screens, signInAddress } from './browser.ts';
import { firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { openTeamChat } from './team-chat.ts';

test('members: add, make lead, remove, and an outside agent with its token', async () => {
  const { page, runtime, button, item, stored, anna, bob } = await openTeamChat();
  const members = async () => (await stored()).members.filter(({ leftAt, kind }) => !leftAt && kind !== 'human');
  await page.locator('.chat-title').press('Enter');
  await button('Add member').press('Enter');
  await page.keyboard.type('bob\n');
  await button('Bob options').click();
  await item('Make lead').click();
  await expect.poll(async () => (await members()).find(({ role }) => role === 'lead')?.memberId).toBe(bob);
  await button('Ann options').click();
  await item('Remove from chat').click();
  await button('Remove').click();
  await expect.poll(async () => (await members()).map(({ memberId }) => memberId)).toEqual([anna, bob]);

  await button('Connect external agent').click();
  await page.getByLabel('Name', { exact: true }).fill('Robot');
  await page.keyboard.press('Enter');
  expect(await page.getByLabel('Token for Robot').inputValue()).not.toBe('');
  await page.getByText(`connects to ws://localhost:${new URL(runtime.url).port}/ws`).waitFor();
  await button('Done').click();
  await page.getByRole('heading', { name: '3 members' }).waitFor();
});

test('a new chat is put under another, archived, brought back and deleted', async () => {
  const { page, button, item } = await openTeamChat();
  const row = page.locator('.chat-row', { hasText: 'Press' });
  const choose = async (name: string) => {
    await row.click({ button: 'right' });
    await item(name).click();
  };
  await button('New chat').press('Enter');
  await page.locator('.new-chat input:focus').waitFor();
  await page.keyboard.type('bob\n');
  await page.getByLabel('Topic (optional)').fill('Press');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Press' }).first().waitFor();

  await choose('Put under…');
  await item('Launch').click();
  await button('Show 1 sub-chat').waitFor();
  await choose('Archive');
  await button('Archive').click();
  await page.waitForURL(/#\/tasks/);
  await page
    .getByRole('navigation')
    .getByLabel(/^Chats/)
    .click();
  await button('Archived · 1').click();
  await choose('Unarchive');
  await button('Show 1 sub-chat').waitFor();
  await choose('Delete');
  await button('Delete').click();
  await row.waitFor({ state: 'detached' });
});

test('a search of the list leads to a line far back; a long list is drawn as it is scrolled', async () => {
  const { page, runtime, button, bob } = await openTeamChat();
  const { id: conversationId } = await runtime.call('chats.create', {
    title: 'Venue',
    agentIds: [bob],
    firstMessage: 'The foundry has room',
  });
  for (let count = 0; count < 80; count++) {
    await runtime.call('messages.send', { conversationId, body: `Line ${count}` });
    await runtime.call('chats.create', { title: `Chat ${count}`, agentIds: [bob] });
  }
  await page.reload();
  await page.getByText('Chat 79').waitFor();
  expect(await page.locator('.chat-row').count()).toBeLessThan(40);
  await page.locator('.chat-row').last().scrollIntoViewIfNeeded();
  await page.getByText('Chat 0').waitFor();

  await button('Search chats and people').press('Enter');
  await page.keyboard.type('foundry');
  await page.locator('.message-hit', { hasText: 'Venue' }).press('Enter');
  await page.locator('article[data-flash]', { hasText: 'The foundry has room' }).waitFor();
});

test('a task keeps room for its chat beside its details and the side pane', async () => {
  const { page, runtime, ann, button } = await openTeamChat({ viewport: { width: 1000, height: 700 } });
  const { id } = await runtime.call('tasks.create', { title: 'Book the hall', to: ann });
  await page.goto(`${runtime.url}/#/tasks/${id}`);
  await page.locator('.chat-header', { hasText: 'Book the hall' }).waitFor();
  await button('Side pane').click();
  await page.locator('.chat-title').click();
  await page.locator('.frame-header > .panel').waitFor();
  expect((await page.locator('.chat-column').boundingBox())?.width).toBeGreaterThan(300);
});

test('a task’s room says what it is about, takes a part, and points at its open question', async () => {
  const { page, runtime, ann, button } = await openTeamChat();
  const task = { title: 'Book the hall', doneWhen: 'It is paid', to: ann };
  const { id } = await runtime.call('tasks.create', task);
  await runtime.call('chats.thread', { taskId: id });
  await page.goto(`${runtime.url}/#/chat/${id}`);
  const field = page.getByLabel('Write in this task…');
  await page.getByRole('log').getByText('It is paid').waitFor();
  await field.fill('/task Call the caterer');
  await field.press('Enter');
  await page.getByText(/✓ Part → .*Call the caterer/).waitFor();
  await page.locator('.chat-header', { hasText: 'Book the hall' }).getByText('Ann · Open').waitFor();

  await runtime.call('agents.update', { id: ann, patch: { status: 'idle' } });
  await field.fill(
    '@Ann [[ui:{"type":"choice","todo":true,"question":"Which hall shall I book?","why":"Both are free on 12 March, and I book the one you pick.","options":["Dock","Foundry"]}]]',
  );
  await field.press('Enter');
  await button('Waits for your answer').click();
  await page.locator('article[data-flash]').waitFor();
  await expect.poll(() => button('Dock').count()).toBe(1);
});

test('many who work in a chat take one line, with one button for all', async () => {
  const { page, link, runtime, chatId, agentId } = await openFirstChat({ paused: true });
  const runs = ['Ann', 'Ben', 'Cleo', 'Dana'].map(async (name) => {
    const { id } = await runtime.call('agents.create', { name, role: 'Writer' });
    return { agentId: id, runId: `run_${name}`, startedAt: Date.now(), chats: [chatId], note: 'files.read' };
  });
  const active = await Promise.all(runs);
  link.push('agent.activity', { active, open: [] });
  await page.getByText('4 at work · Ann, Ben, Cleo, Dana').waitFor();
  await page.getByRole('button', { name: 'Stop all' }).click();
  await expect.poll(() => link.sent('messages.stop')).toHaveLength(1);
  expect(await page.getByRole('button', { name: /^Stop/ }).count()).toBe(1);
  const parts = [1, 2, 3].map((idx) => {
    const split = { id: `spl_${idx}`, groupId: 'group', idx, title: 'City', of: 3 };
    return { ...active[0]!, runId: `part_${idx}`, split };
  });
  link.push('agent.activity', { active: [active[0]!, ...parts], open: [] });
  await page.getByText('Ann · Works on 3 parts at once').waitFor();
  const waiting = { agentId, runId: 'run_1', startedAt: Date.now(), chats: [chatId], note: 'shell.exec', waitsOn: 'x' };
  link.push('agent.activity', { active: [waiting], open: [] });
  await page.getByRole('status', { name: 'Working now' }).getByText('Waits for you').waitFor();
});

test('a chat says why the person’s line has no answer yet', async () => {
  const { page, link, runtime, chatId, agentId, chat } = await openFirstChat();
  const ann = await runtime.call('agents.create', { name: 'Ann', role: 'Writer' });
  const orders = await runtime.call('chats.create', { title: 'Orders', agentIds: [agentId, ann.id] });
  await runtime.call('agents.update', { id: ann.id, patch: { status: 'paused' } });
  const hear = (body: string, mention: string) =>
    runtime.call('messages.send', { conversationId: orders.id, body, mentions: [mention] });
  await hear('[[hang:shell]]', agentId);
  await chat.send('Are you there?');
  await page.getByText('Busy with “Orders” · answers as soon as it can').waitFor();
  const heard = { [chatId]: Date.now() };
  const reader = { agentId, runId: 'run_1', startedAt: Date.now(), conversationId: orders.id, heard };
  link.push('agent.activity', { active: [reader], open: [] });
  await page.getByText('Has read it, busy with “Orders” · answers as soon as it can').waitFor();
  const atWork = { agentId, runId: 'run_1', startedAt: 0, chats: [chatId] };
  link.push('agent.activity', { active: [atWork], open: [] });
  await page.getByTitle('It is read at the next step').waitFor();
  link.push('agent.activity', { active: [{ ...atWork, heard }], open: [] });
  await page.getByTitle('It is read at the next step').waitFor({ state: 'detached' });
  const held = { cause: 'crowded', why: '', taskIds: [], count: 2 };
  link.push('agent.activity', { active: [], open: [{ agentId, open: 1, held }] });
  await page.getByText('Waits: 2 agents are at work · answers when one is done').waitFor();
  link.push('work.state', { stopped: true, at: Date.now() });
  await page.getByText('All agent work is stopped · answers once it is resumed').waitFor();
  link.push('work.state', { stopped: false, at: Date.now() });

  await runtime.call('messages.stop', { conversationId: orders.id });
  await hear('What do you say?', ann.id);
  await page.evaluate((id) => location.assign(`#/chat/${id}`), orders.id);
  await page.getByText('Ann · Paused · answers when resumed').waitFor();
  await runtime.call('agents.update', { id: ann.id, patch: { status: 'idle' } });
  await page.getByText('Ann · Paused').waitFor({ state: 'detached' });
  expect(chatId).not.toBe(orders.id);
});

test('an empty chat without an AI leads to where one is connected', async () => {
  const runtime = await launchSetUpRuntime({ fake: false });
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}` });
  await page.getByRole('button', { name: 'Connect an AI' }).click();
  await page.getByRole('heading', { name: 'Providers' }).waitFor();
});

test('a key that a row hides does not show in the list either', async () => {
  const { page, link, chatId: conversationId, agentId } = await openFirstChat({ paused: true });
  const body = `Key: sk-proj-${'a1B2'.repeat(10)}`;
  link.push('message.created', sampleLine(100, { conversationId, authorId: agentId, body }));
  expect(await page.locator('.chat-row', { hasText: 'Key: ' }).textContent()).not.toContain('a1B2');
});

test('a member is offered only what they may do, and can leave', async () => {
  const { runtime, ann, anna } = await openTeamChat();
  await runtime.call('settings.update', { profile: { name: 'Dana' } });
  const { id: personId } = await runtime.call('people.save', {
    name: 'Max',
    scopes: { spaces: 'all', startChats: false, assignAgents: false },
  });
  const { id } = await runtime.call('chats.create', { title: 'Us', agentIds: [ann, anna], people: [personId] });
  const page = await (await newProfile()).newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${id}`));
  await page.locator('.chat-title').click();
  await page.getByRole('region', { name: 'Members' }).waitFor();
  expect(await page.getByRole('button', { name: /^(New chat|Auto|Connect external agent)$/ }).allInnerTexts()).toEqual(
    [],
  );
  await page.getByRole('button', { name: 'Search chats and people' }).click();
  await page.keyboard.type('Dana');
  const found = page.getByRole('region', { name: 'People' });
  await found.getByRole('button', { name: 'Dana' }).waitFor();
  expect(await found.getByRole('button', { name: 'Message' }).count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Anna options' }).click();
  await expect.poll(() => page.getByRole('menuitem').allTextContents()).toEqual(['Open agent']);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Chat menu' }).click();
  await expect.poll(() => page.getByRole('menuitem').allTextContents()).toEqual(['Chat details', 'Leave']);
  await page.getByRole('menuitem', { name: 'Leave' }).click();
  await page.getByRole('button', { name: 'Leave' }).click();
  await page.waitForURL(/#\/tasks/);
  expect(
    (await runtime.call('chats.get', { id })).members.find(({ memberId, leftAt }) => memberId === personId && !leftAt),
  ).toBeUndefined();
});

test.each(screens)('the frame can be read and reached: $name', async ({ screen }) => {
  const { page, chat, button, item, runtime, chatId } = await openTeamChat(screen);
  const press = (target: Locator) => (screen.hasTouch ? target.tap() : target.click());
  const check = async (shown: string) => {
    await page.locator(shown).first().waitFor();
    expect.soft(await seriousProblems(page), shown).toEqual([]);
    if (screen.hasTouch) expect.soft(await smallTouchTargets(page, shown), shown).toEqual([]);
  };
  await runtime.call('messages.send', { conversationId: chatId, body: 'Who writes the press page?' });
  await chat.field.fill('Morning @');
  await check('.suggestion-list');
  await press(page.getByRole('option', { name: /Anna/ }));
  await press(button('Auto'));
  await check('.model-menu');
  await pressKeys(page, 'Escape');
  await press(button('Add'));
  await check('.menu');
  await press(item('Schedule…'));
  await check('.schedule-bar');
  await press(page.getByRole('radio', { name: 'Repeat' }));
  await check('.composer');
  await press(button('Schedule'));
  await chat.field.waitFor();
  await press(page.locator('.chat-title'));
  await page.locator('.details-row.schedule').waitFor();
  await check('.chat-details');
  await page.getByRole('searchbox').fill('press');
  await press(page.locator('.message-hit'));
  await page.locator('article[data-flash]').waitFor();
  if (screen.hasTouch) await press(button('Back'));
  await press(button('New chat'));
  await check('.new-chat');
  await pressKeys(page, 'Escape');
  await press(button('Search chats and people'));
  await page.keyboard.type('writ');
  await page.locator('.chat-list .message-hit').waitFor();
  await check('.chat-list');
});
