import { expect, test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';
import { newProfile, openPage } from './browser.ts';
import { say, silence, speakingProfile } from './microphone.ts';
import { TasksView } from './tasks-page.ts';

async function refusedCompany() {
  const company = await talkToModel();
  await company.runtime.call('settings.update', { onboarding: { step: 'done' } });
  const page = await openPage(company.runtime, { route: '/tasks', profile: await newProfile() });
  return { ...company, page, tasks: new TasksView(page) };
}

test('a key without credit is a to-do, and the next line of the person tries it at once', async () => {
  const { runtime, chatId, model, page, tasks } = await refusedCompany();
  model.respond = () => ({ status: 402, message: 'Insufficient credits' });
  const write = (body: string) => runtime.call('messages.send', { conversationId: chatId, body });
  await write('Hello');
  const needs = tasks.section('Needs you');
  await needs.getByText(/^Top up /).waitFor();
  await page.goto(page.url().replace(/#.*/, `#/chat/${chatId}`));

  model.respond = () => 'I am here.';
  await write('Are you there?');
  await page.getByRole('region', { name: 'Messages' }).getByText('I am here.').waitFor();
  await page.goto(page.url().replace(/#.*/, '#/tasks'));
  await needs.getByText(/^Top up /).waitFor({ state: 'detached' });
});

test('a task whose turn failed says why, and when it is tried again', async () => {
  const { runtime, agentId, model, tasks } = await refusedCompany();
  model.respond = () => ({ status: 400, message: 'No.' });
  await runtime.call('tasks.create', { title: 'Sort receipts', to: agentId });
  await tasks
    .section('Asked by you')
    .getByText(/^Failed: .* · tried again /)
    .waitFor();
});

test('"Retry" names the model that was picked since, and asks it', async () => {
  const { runtime, chatId, agentId, model, page } = await refusedCompany();
  model.respond = () => ({ status: 400, message: 'No.' });
  await runtime.call('messages.send', { conversationId: chatId, body: 'Hello' });
  await page.goto(page.url().replace(/#.*/, `#/chat/${chatId}`));
  await page.getByRole('button', { name: 'Retry', exact: true }).waitFor();
  model.respond = () => 'Here.';
  // A name by which the list doesn't have it.
  await runtime.call('chats.update', { id: chatId, settings: { modelHints: { [agentId]: 'compatible:gpt-5' } } });
  await page.getByRole('button', { name: /^Retry with gpt-5$/i }).click();
  await page.getByRole('region', { name: 'Messages' }).getByText('Here.').waitFor();
});

test('a refused key leads to the field for a new one', async () => {
  const { runtime, chatId, model, page } = await refusedCompany();
  model.keys = ['another-key'];
  await runtime.call('messages.send', { conversationId: chatId, body: 'Hello' });
  await page.getByRole('button', { name: 'Enter a new key' }).click();
  const field = page.getByLabel(/^New key for /);
  await field.waitFor();
  await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
  await page.keyboard.type('another-key\n');
  await page.locator('.account-row').getByText('Connected', { exact: true }).first().waitFor();
});

test('agents that could not hear are not called, and the person reads what to do', async () => {
  const { runtime, chatId } = await talkToModel();
  await runtime.call('settings.update', { onboarding: { step: 'done' }, routing: { stt: 'off' } });
  say(silence(10));
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.getByRole('button', { name: 'Call', exact: true }).click();
  const sheet = page.getByRole('dialog');
  await sheet.getByRole('button', { name: 'Open the settings' }).waitFor();
  await sheet.getByRole('button', { name: /^Call / }).click();
  await page
    .getByText(/Speech to text is off, so no agent could hear you/)
    .first()
    .waitFor();
  expect(await runtime.call('calls.live')).toEqual({ calls: [] });
});
