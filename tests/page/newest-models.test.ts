import { test } from 'vitest';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { openPage } from './browser.ts';
import { openScriptedChat } from './scripted-chat.ts';

test('the menu of models offers what a server got a moment ago, and Settings names what a key may not use', async () => {
  const { runtime, page, model, say, runsAre } = await openScriptedChat();
  const near = await testModelServer({ models: ['llama3.1'], keys: [] });
  await connectScriptedModel(runtime, near, 'ollama');
  near.shelf.models = ['llama3.1', 'qwen3'];
  await page.locator('.model-chip').click();
  await page.getByRole('radio', { name: /^qwen3/ }).waitFor();
  await page.keyboard.press('Escape');

  model.withheld = ['gpt-5'];
  near.respond = () => 'From the PC.';
  await say('Hello');
  await runsAre('done');
  await page.locator('.model-chip').click();
  await page.getByRole('radio', { name: /^GPT-5.*Refused by its service/ }).waitFor();

  const empty = await testModelServer({ models: [], keys: [] });
  await runtime.call('accounts.add', { provider: 'lmstudio', baseUrl: empty.baseUrl });
  const settings = await openPage(runtime, { route: '/settings/models' });
  const row = settings.locator('.account-row', { hasText: model.baseUrl });
  await row.getByText(/^GPT-5: its server no longer has it/).waitFor();
  await settings.getByText('It runs, but has no model yet. Download or load one there.').waitFor();
  await settings.getByText('No model yet', { exact: true }).waitFor();
});
