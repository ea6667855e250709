import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { SecurityMode } from '../../common/security/security-settings.ts';
import { permissionLabels } from '../../common/security/security-settings.ts';
import { projectDir } from '../../scripts/folders.ts';
import { colleagueToken } from '../support/colleague.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, screens, signInAddress } from './browser.ts';
import { firstChat, launchSetUpRuntime, openFirstChat, storedBodies } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { button } from './models-page.ts';

const radio = (within: Page | Locator, name: string) => within.getByRole('radio', { name, exact: true });
const row = (page: Page, label: string) =>
  page.locator('.setting', { has: page.getByText(label, { exact: true }) }).first();

async function openSecurity(mode: SecurityMode) {
  const runtime = await launchSetUpRuntime();
  await runtime.call('settings.update', { security: { mode } });
  const page = await openPage(runtime, { route: '/settings/security' });
  const stored = async () => (await runtime.call('settings.get')).security;
  const text = async (name: string) =>
    (await runtime.call('security.topics', { mode })).find(({ topic }) => topic === name);
  return { runtime, page, stored, text };
}

test.each(screens)('a step waits, the person answers from the chat, and it runs once: $name', async ({ screen }) => {
  const { runtime, page, chat, chatId } = await openFirstChat({ screen });
  await runtime.call('settings.update', { security: { mode: 'secure', readFolders: ['/srv/launch'] } });
  const file = join(tempFolder(), 'ran.txt');
  const command = `echo ran >> ${file} # ${'harmless '.repeat(40)}\n$TASK`;
  const body = `[[tool:shell.exec ${JSON.stringify({ command, env: { TASK: 'echo \u202ehidden' } })}]]`;
  await runtime.call('messages.send', { conversationId: chatId, body });
  const asked = page.getByRole('region', { name: 'What is asked for' });
  const whole = /^TASK=echo ⟨U\+202E⟩hidden\necho ran [^\n]*\n\$TASK$/;
  // In the chat itself, with the answers in reach and nothing that leads away.
  expect(await asked.innerText()).toMatch(whole);
  await page
    .locator('.ask-card')
    .getByText(/ wants to run a command$/)
    .waitFor();
  const decline = (await button(page, 'Decline').boundingBox())!;
  expect(decline.y + decline.height).toBeLessThan(screen.viewport!.height);
  expect(await button(page, 'Review').count()).toBe(0);
  await page.evaluate(() => location.assign('#/settings/security'));

  const request = page.locator('.request-row');
  await request.waitFor();
  expect(await asked.innerText()).toMatch(whole);
  expect(existsSync(file)).toBe(false);
  await button(page, 'Show history').click();
  await page.getByRole('button', { name: /^Show all \d+/ }).click();
  await page.getByText('Trust AI → Secure').waitFor();
  expect([
    await page.getByText('Source: ').count(),
    await page.locator('.status-host:not(.floating) .status-note').count(),
  ]).toEqual([0, 1]);
  expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);

  await button(request, 'Allow once').click();
  await page.getByText('Nothing is waiting.').waitFor();
  await button(page, 'Review').waitFor({ state: 'detached' });
  await page.goBack();
  await expect.poll(() => chat.texts('.agent')).not.toEqual([]);
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toBe('ran\n');
});

test.each(screens)('a yes to a long text is offered once all of it was opened: $name', async ({ screen }) => {
  const { runtime, page, chatId } = await openFirstChat({ screen });
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const fine = 'echo fine\n'.repeat(40);
  const command = `${fine}${'\n'.repeat(90)}rm -r notes\n${fine}`;
  const body = `[[tool:shell.exec ${JSON.stringify({ command })}]]`;
  await runtime.call('messages.send', { conversationId: chatId, body });
  const card = page.locator('.ask-card');
  const answers = () => card.locator('.request-answers').getByRole('button').allInnerTexts();
  await button(card, 'Decline').waitFor();
  expect(await answers()).toEqual(['Decline']);
  await card.getByRole('button', { name: /^Show the \d+ lines between$/ }).click();
  expect(await card.getByText('rm -r notes').innerText()).toContain('⟨90 blank lines⟩');
  expect(await answers()).toEqual(['Allow once', 'Decline', 'Always…']);
  expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);
});

test('over plain HTTP a request offers no "Always"', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const profile = await newProfile(phoneScreen);
  const link = await FaultyLink.into(profile);
  const session = await runtime.call('session.info');
  link.answer = ({ method }) => (method === 'session.info' ? { ...session, secure: false } : undefined);
  const page = await openPage(runtime, { profile, route: '/tasks' });
  await runtime.call('messages.send', { conversationId: chatId, body: '[[tool:shell.exec {"command":"true"}]]' });
  await button(page, 'Allow once').waitFor();
  expect(await page.getByText('Always').count()).toBe(0);
  await page.evaluate(() => location.replace('#/settings/security'));
  expect(await page.locator('.request-row .request-answers').innerText()).toBe('Allow once\nDecline');
});

test('the mode and the money switch change only after the question', async () => {
  const { runtime, page, stored } = await openSecurity('trust');
  const money = row(page, 'Spending money');
  await radio(money, 'Ask').click({ force: true });
  await button(money.locator('.guarded'), 'Edit').click();
  await radio(money, 'Ask').click({ force: true });
  expect(await radio(money, 'Yes').isChecked()).toBe(true);

  await radio(page, 'Only the team').click();
  const mode = row(page, 'Mode');
  await button(mode, 'Edit').click();
  await button(mode, 'Yes, change it').click();
  await page.getByRole('textbox', { name: 'When to check with you' }).focus();
  await button(mode, 'Edit').click();
  expect([await radio(mode, 'Secure').isDisabled(), (await stored())?.money]).toEqual([true, undefined]);
  await button(mode, 'Yes, change it').click();
  await radio(mode, 'Secure').click();
  await expect.poll(stored).toMatchObject({ mode: 'secure', commands: 'ask', pcUse: 'shared' });
  await button(mode, 'Edit').waitFor();
  await page.getByText('Closed in Secure mode').waitFor();
  const { chatId } = await firstChat(runtime);
  expect(await storedBodies(runtime, chatId)).toEqual([
    expect.stringMatching(/I switched (the PC “.+”|my PC) to Secure mode/),
  ]);
});

test('the word on Secure mode stands on the tasks page until the person goes on, and not again', async () => {
  const { page } = await openSecurity('secure');
  const goTo = (route: string) => page.evaluate((hash) => void (location.hash = hash), route);
  const notice = page.locator('[data-notice=secure-mode]');
  await goTo('/tasks');
  await notice.waitFor();
  await page.clock.setSystemTime(Date.now() + 60_000);
  await goTo('/team');
  await notice.waitFor({ state: 'detached' });
  await goTo('/tasks');
  await page.getByRole('textbox', { name: 'New task' }).waitFor();
  expect(await notice.count()).toBe(0);
});

test('lists take only sound entries, and texts are saved on leaving', async () => {
  const { page, stored, text } = await openSecurity('secure');
  const site = page.getByRole('textbox', { name: 'Site', exact: true });
  for (const typed of ['https://www.Shop.example/cart', 'shop.example']) {
    await site.fill(typed);
    await site.press('Enter');
  }
  await page.getByText('It is in the list already.').waitFor();
  await expect.poll(stored).toMatchObject({ webDomains: ['shop.example'] });
  await site.fill('pay.shop.example');
  await site.press('Enter');
  await button(page, 'Remove pay.shop.example').click();
  await page.getByText('"Web" stays open for pay.shop.example, which is part of shop.example.').waitFor();
  await button(page, 'Remove shop.example').click();
  await expect.poll(async () => (await stored())?.webDomains ?? []).toEqual([]);

  const general = page.getByRole('textbox', { name: 'When to check with you' });
  await general.fill('Never mind');
  await general.press('Escape');
  expect(await general.inputValue()).toBe((await text('general'))?.text);
  await general.fill('Ask before you post. ');
  await general.blur();
  await expect.poll(() => text('general')).toMatchObject({ text: 'Ask before you post.' });
  await button(row(page, 'When to check with you'), 'Reset to default').click();
  await expect.poll(() => text('general')).toMatchObject({ isDefault: true });

  const captcha = row(page, permissionLabels.captcha);
  await button(captcha, 'Edit').click();
  expect(await captcha.getByRole('textbox').isEditable()).toBe(false);
  await button(captcha, 'Yes, change it').click();
  await captcha.getByRole('textbox').fill('Hand it to me.');
  await button(captcha, 'Done').click();
  await expect.poll(() => text('captcha')).toMatchObject({ text: 'Hand it to me.' });
  expect(await captcha.getByRole('textbox').isEditable()).toBe(false);
});

test('a text that two devices change at once keeps the words of both, also of one that has no link just then', async () => {
  const { runtime, page, text } = await openSecurity('secure');
  const profile = await newProfile(phoneScreen);
  const link = await FaultyLink.into(profile);
  const phone = await openPage(runtime, { route: '/settings/security', profile });
  const [here, there] = [page, phone].map((each) => each.getByRole('textbox', { name: 'When to check with you' }));
  await here!.fill('Ask before you post.');
  await here!.blur();
  await expect.poll(() => there!.inputValue()).toBe('Ask before you post.');

  await here!.fill('Ask before you post.\nAsk before you call.');
  await there!.fill('Ask before you post.\nNever at night.');
  await link.cut();
  await there!.blur();
  await phone.getByText(/^Could not save the text/).waitFor();
  await here!.blur();
  await expect.poll(() => text('general')).toMatchObject({ text: expect.stringContaining('call') });
  link.mend();
  const both = 'Ask before you post.\nAsk before you call.\nNever at night.';
  for (const field of [here!, there!]) await expect.poll(() => field.inputValue()).toBe(both);
});

test('a member gets neither the security page nor the secrets', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('people.save', { name: 'Pia' });
  const page = await (await newProfile()).newPage();
  for (const route of ['/settings/security', '/settings/secrets']) {
    await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, id) }, route));
    await page.waitForURL((url) => !url.hash.includes('token'));
    await page.getByText(/^Settings › \w+ is for the owner of the organisation\.$/).waitFor();
    expect(await page.getByText(/This PC|Grouped by route/).count()).toBe(0);
  }
});

test('"Decline" keeps a step from running, and "Always" opens its switch', async () => {
  const { runtime, page, stored } = await openSecurity('secure');
  const { chatId } = await firstChat(runtime);
  const file = join(tempFolder(), 'ran.txt');
  async function answer(word: string, ...presses: Locator[]): Promise<void> {
    const body = `[[tool:shell.exec ${JSON.stringify({ command: `echo ${word} >> ${file}` })}]]`;
    await runtime.call('messages.send', { conversationId: chatId, body });
    await page.locator('.request-row', { hasText: word }).waitFor();
    for (const press of presses) {
      expect((await stored())?.commands).toBeUndefined();
      await press.click();
    }
    await page.getByText('Nothing is waiting.').waitFor();
    await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
  }
  await answer('first', button(page, 'Decline'));
  const always = page.getByRole('menuitem', { name: 'Always: Running commands' });
  await answer('second', button(page, 'Always…'), always, button(page, 'Yes, always'));
  expect([readFileSync(file, 'utf8'), (await stored())?.commands]).toEqual(['second\n', 'yes']);
});

test('what "Always" opened for a colleague stands below the switches, until it is taken back', async () => {
  const { runtime, page } = await openSecurity('trust');
  const { id: ann } = await runtime.call('people.save', { name: 'Ann' });
  const { id: mara } = await runtime.call('agents.create', { name: 'Mara' });
  const { id: chatId } = await runtime.call('chats.create', { title: 'Launch', agentIds: [mara], people: [ann] });
  const body = `[[tool:shell.exec ${JSON.stringify({ command: 'echo for Ann' })}]]`;
  const asks = () => runtime.call('messages.send', { conversationId: chatId, body }, colleagueToken(runtime, ann));
  await asks();
  await button(page, 'Always…').click();
  await page.getByRole('menuitem', { name: 'Always for Ann: Running commands' }).click();
  await button(page, 'Yes, always').click();
  await page.getByText('Nothing is waiting.').waitFor();
  await button(page, 'Take back: Mara for Ann').click();
  await page.getByText('Nothing yet.').waitFor();
  await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
  await asks();
  await page.locator('.request-row', { hasText: 'for Ann' }).waitFor();
});

test.each([desktopWindow, phoneScreen])(
  'an app’s tool that costs nothing asks about money once: %j',
  async (screen) => {
    const { runtime, page, chat, chatId } = await openFirstChat({ screen });
    const args = [join(projectDir, 'fakes/mcp-program.mjs')];
    const mcpServers = { Notes: { command: process.execPath, args } };
    writeFileSync(join(runtime.data, 'connectors', 'mcp.json'), JSON.stringify({ mcpServers }));
    await expect.poll(() => runtime.call('apps.list')).toMatchObject([{ name: 'Notes', status: 'ok', tools: 5 }]);
    await runtime.call('settings.update', { security: { mode: 'secure', message: 'yes' } });
    const write = (text: string) => {
      const body = `[[tool:app.notes.echo ${JSON.stringify({ text })}]]`;
      return runtime.call('messages.send', { conversationId: chatId, body });
    };
    await write('Milk');
    const free = button(page, 'This costs nothing');
    await free.waitFor();
    expect([
      ...(await seriousProblems(page)),
      ...(screen === phoneScreen ? await smallTouchTargets(page) : []),
    ]).toEqual([]);
    await free.click();
    await expect.poll(() => chat.texts('.agent')).toHaveLength(1);
    await write('Bread');
    await expect.poll(() => chat.texts('.agent')).toHaveLength(2);
    expect(await runtime.call('security.requests')).toEqual([]);

    await page.evaluate(() => location.assign('#/settings/security'));
    await button(page, 'Take back: "echo" of Notes').click();
    await page.getByText('Nothing yet.').waitFor();
    await write('Eggs');
    await button(page, 'It can cost money').click();
    await page.getByText('It can cost money, so Secure mode keeps it closed').waitFor();
    await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
    await write('Salt');
    await expect
      .poll(() => storedBodies(runtime, chatId, 'agent'))
      .toContainEqual(expect.stringContaining('Spending money is closed'));
    expect(await runtime.call('security.requests')).toEqual([]);
  },
);
