import type { BrowserContextOptions } from 'playwright-core';
import { expect, test } from 'vitest';
import { anAccount } from '../../runtime/models/accounts/account.test-support.ts';
import { colleagueToken } from '../support/colleague.ts';
import { launchRuntime } from '../support/runtime.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, openPage, pressKeys, screens, signInAddress } from './browser.ts';
import { ChatPage, firstChat } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { button, choose, readablePage } from './models-page.ts';

/** The Models page of a company with one key. */
async function openModels(screen?: BrowserContextOptions) {
  const model = await testModelServer({ models: ['gpt-5', 'gpt-5-mini'] });
  const runtime = await launchRuntime({ fake: false });
  const id = await connectScriptedModel(runtime, model);
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: '/settings/models', profile });
  const row = page.locator('.account-row', { hasText: model.baseUrl });
  await row.getByText('Connected').waitFor();
  return { model, runtime, id, link, page, row };
}

test.each(screens)('keys, plans and uses can be read and hit: $name', async ({ screen }) => {
  const { page, link, model } = await openModels(screen);
  const resetsAt = Date.now() + 7_200_000;
  const window = (name: string, usedPercent: number) => ({ name, windowMinutes: 300, usedPercent, resetsAt });
  const limits = { windows: [window('5h', 28), window('weekly', 59), window('weekly-opus', 92)], readAt: Date.now() };
  const plan = anAccount({ id: 'plan', provider: 'claude', auth: 'cli', label: 'Claude Code', plan: 'max', limits });
  const usedUp = { ...limits, windows: [window('weekly', 100)] };
  const others = [
    anAccount({ id: 'other', provider: 'codex', auth: 'cli', label: 'Codex', limits }),
    anAccount({ id: 'full', provider: 'claude', auth: 'cli', label: 'Claude Code 2', plan: 'max', limits: usedUp }),
    anAccount({ id: 'next', provider: 'claude', auth: 'cli', label: 'Claude Code 3', plan: 'max', limits }),
  ];
  for (const account of [plan, ...others]) link.push('account.upserted', account);
  const usage = [plan, ...others].map((account) => ({ ...account, accountId: account.id, active: account === plan }));
  link.push('usage.updated', [{ ...usage[0], weeklyRemainingPercent: 41 }, ...usage.slice(1)]);
  await page.getByText('72% left').first().waitFor();
  await button(page, 'Advanced').click();
  await page.getByRole('combobox', { name: 'Work: model' }).waitFor();
  const voice = page.getByRole('combobox', { name: 'Voice conversation: model' });
  await expect.poll(() => voice.textContent()).toBe('Supertonic 3');
  expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);
  expect(await readablePage(page)).not.toContain(model.key);

  if (screen.hasTouch) await button(page, 'Profile menu').click();
  await page.getByLabel(/^Claude plan: 41% weekly left, 72% of the 5-hour limit left/).click();
  const card = page.getByRole('dialog', { name: 'Claude plan', exact: true });
  await card.getByText('Weekly · Opus').waitFor();
  await card.getByText('Next: Claude plan 3').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
});

test('a limit and a spent day show on the row, and the window ends by the clock', async () => {
  const { model, runtime, page, row } = await openModels();
  const second = await testModelServer({ models: ['gpt-5'] });
  const id = await connectScriptedModel(runtime, second, 'responses');
  second.respond = () => ({ status: 429, message: 'Rate limit reached. Try again in 10m' });
  await runtime.call('accounts.try', { id });
  const paused = page.locator('.account-row', { hasText: second.baseUrl });
  await paused.getByText('Paused briefly').waitFor();
  await paused.getByText(/Available again to(day|morrow)/).waitFor();

  model.respond = () => ({ status: 429, message: 'Requests per day used up. Try again in 2h' });
  await runtime.call('messages.send', { conversationId: (await firstChat(runtime)).chatId, body: 'Hello' });
  await row.getByText(/^Limit reached · resets to(day|morrow)/).waitFor();
  await row.getByText(/^Daily: used up/).waitFor();
  await page.clock.setSystemTime(Date.now() + 3 * 3_600_000);
  await button(row, 'More for Custom server').click();
  await row.getByText(/^Daily/).waitFor({ state: 'detached' });
});

test('a key that is refused only for answers says so, and is checked by an answer', async () => {
  const { model, runtime, id, page, row } = await openModels();
  model.respond = () => ({ status: 401 });
  await runtime.call('accounts.try', { id });
  await row.getByText(/^The key is missing or was rejected\. Enter a new one below/).waitFor();
  await button(row, 'Check again').click();
  await page.getByText('The API key was not accepted').waitFor();
  model.respond = () => 'Yes';
  await button(row, 'Check again').click();
  await row.getByText('Connected', { exact: true }).waitFor();
});

test('a revoked key and a stopped server say so, and come back without a reload', async () => {
  const { model, runtime, page, row } = await openModels();
  const local = await testModelServer({ keys: [] });
  const { baseUrl } = local;
  await local.close();
  await runtime.call('accounts.add', { provider: 'ollama', baseUrl });
  await page
    .getByText('Ollama is not running on this PC. Start Ollama, then this row turns Connected by itself.')
    .waitFor();
  await testModelServer({ keys: [], port: Number(new URL(baseUrl).port) });

  async function offAndOn(): Promise<void> {
    await row.getByRole('switch', { name: /^Use / }).focus();
    await pressKeys(page, 'Space');
    await row.getByText('Switched off', { exact: true }).waitFor();
    await expect.poll(() => focusedName(page)).toBe('Use Custom server');
    await pressKeys(page, 'Space');
  }
  const { keys } = model;
  model.keys = ['another'];
  await runtime.call('messages.send', { conversationId: (await firstChat(runtime)).chatId, body: 'Hello' });
  await row.getByText('The key is missing or was rejected').waitFor();
  await row.getByText('Sign-in needed').waitFor();
  model.keys = keys;
  await offAndOn();
  await row.getByText('Connected').waitFor();
  await page.locator('.account-row', { hasText: 'Ollama' }).getByText('Connected', { exact: true }).waitFor();
});

test('accounts that cannot be read are said to be unavailable', async () => {
  const { runtime } = await openModels();
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  link.refuse = ({ method }) =>
    method === 'accounts.list' ? { code: 'internal', message: 'The disk is full.' } : undefined;
  const page = await openPage(runtime, { route: '/settings/models', profile });
  await page.getByText('The disk is full.').waitFor();
  link.refuse = () => undefined;
  await page.reload();
  await page.locator('.account-row').waitFor();
  expect(await page.getByText('Unavailable').count()).toBe(0);
});

test('the search marks rows, a pick is stored, and a refused one flips back with its reason', async () => {
  const { runtime, page, link } = await openModels();
  const marked = (name: string) =>
    page.evaluate(
      (highlight) => [...(CSS.highlights.get(highlight) ?? [])].map(({ startContainer }) => startContainer.textContent),
      name,
    );
  await button(page, 'Search settings').click();
  await page.keyboard.type('choice');
  await expect.poll(() => marked('settings-search')).toContain('Model choice');
  await button(page.getByRole('navigation', { name: 'Settings' }), 'Models').waitFor();
  const first = await marked('settings-search-current');
  await pressKeys(page, 'Enter');
  expect(await marked('settings-search-current')).not.toEqual(first);

  await choose(page, 'Work: model', 'Other…');
  await page.keyboard.type('own-model\n');
  await expect.poll(async () => (await runtime.call('settings.get')).routing.work).toMatch(/:own-model$/);
  await button(page, 'Choose automatically').click();
  await expect.poll(async () => (await runtime.call('settings.get')).routing.work).toBe('auto');
  await page.getByRole('switch', { name: 'Paid use' }).click();
  await page.getByText('This key is billed per use. Allow Tamsel to use it?').waitFor();
  expect((await runtime.call('settings.get')).routing.allowPaidFallback).toBe(false);

  link.refuse = ({ method }) =>
    method === 'settings.update' ? { code: 'forbidden', message: 'Not today.' } : undefined;
  await page.getByRole('radio', { name: 'Best' }).click();
  await page.getByText('Could not save · Not today.').waitFor();
  await page.getByRole('radio', { name: 'Balanced', checked: true }).waitFor();

  await page.getByRole('searchbox').fill('zebra');
  await page.getByText('No matching settings').waitFor();
  expect(await marked('settings-search')).toEqual([]);

  await button(page, 'Set up with AI').first().click();
  await expect.poll(() => new ChatPage(page).field.inputValue()).toMatch(/^Set up \w+: connect a provider/);
});

test('a member gets neither the first run nor the Models page', async () => {
  const runtime = await launchRuntime({ fake: false });
  const { id } = await runtime.call('people.save', { name: 'Pia' });
  const page = await (await newProfile()).newPage();
  for (const route of ['/tasks', '/settings/models']) {
    await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, id) }, route));
    const shown =
      route === '/tasks'
        ? page.getByText('Nothing needs you right now.')
        : page.getByText('Settings › Models is for the owner of the organisation.');
    await shown.waitFor();
    expect(await page.getByText(/Welcome to Tamsel|Providers|No AI is connected/).count()).toBe(0);
  }
});

test('whoever adds a server on the web is asked whose it is, and can answer anew', async () => {
  const { runtime, page } = await openModels();
  await button(page, 'API key').click();
  await choose(page, 'Provider', /^Other/);
  await page.getByRole('textbox', { name: 'URL' }).fill('https://models.example.org/v1');
  await button(page, 'Add').click();
  const question = page.getByRole('dialog', { name: 'Is this your own server?' });
  await question.getByText('Yes, it is mine').click();
  await button(question, 'Save').click();
  const answer = async () => (await runtime.call('accounts.list')).find(({ baseUrl }) => /example/.test(baseUrl ?? ''));
  await expect.poll(answer).toMatchObject({ ownServer: true });

  const row = page.locator('.account-row', { hasText: 'models.example.org' });
  await row.getByText(/^Your own server/).waitFor();
  await button(row, 'More for models.example.org').click();
  await page.getByRole('menuitem', { name: 'Whose server it is' }).click();
  await question.getByText('No, somebody else runs it').click();
  await button(question, 'Save').click();
  await expect.poll(answer).toMatchObject({ ownServer: false });
});
