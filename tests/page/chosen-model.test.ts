import { expect, test } from 'vitest';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { openAgentPages } from './agent-pages.ts';
import { desktopWindow, phoneScreen } from './browser.ts';
import { openScriptedChat } from './scripted-chat.ts';

test.each([desktopWindow, phoneScreen])(
  'one press lets another model answer than the one that is away',
  async (screen) => {
    const { runtime, chat, model, agentId, chatId, button, say } = await openScriptedChat(screen);
    const near = await testModelServer({ models: ['llama3.1'], keys: [] });
    await connectScriptedModel(runtime, near, 'ollama');
    await runtime.call('chats.update', { id: chatId, settings: { modelHints: { [agentId]: 'ollama:llama3.1' } } });
    near.reply('Fruit and grain.');
    await say('What may I eat?');
    await chat.log.getByText('Fruit and grain.').waitFor();
    await near.close();
    await say('Is it inherited?');
    model.reply('In part.');
    const other = button(/^Answer with /);
    await other.waitFor();
    expect(model.requests).toEqual([]);
    await other.click();
    await chat.log.getByText('In part.').waitFor();
    await expect.poll(() => other.count()).toBe(0);
  },
);

test('so does one for all work, while its pinned model is away', async () => {
  const { runtime, chat, agentId, accountId, button, say, page } = await openScriptedChat();
  const [near, hosted] = [await testModelServer({ models: ['llama3.1'], keys: [] }), await testModelServer()];
  await connectScriptedModel(runtime, near, 'ollama');
  await connectScriptedModel(runtime, hosted, 'responses');
  await runtime.call('accounts.remove', { id: accountId });
  await runtime.call('agents.update', { id: agentId, patch: { modelPolicy: { pin: 'ollama:llama3.1' } } });
  await near.close();
  await say('Is it inherited?');
  await button(/^Answer with /).waitFor();
  await say('Well?');
  const other = page.getByRole('button', { name: /^Use / });
  await other.waitFor();
  hosted.reply('In part.');
  await other.click();
  await chat.log.getByText('In part.').waitFor();
  await expect.poll(() => other.count()).toBe(0);
});

test('whoever moves an agent from home to a model elsewhere, or back, reads where its words go', async () => {
  const { runtime, page, agentId, button } = await openAgentPages();
  const [near, hosted] = [await testModelServer({ models: ['llama3.1'], keys: [] }), await testModelServer()];
  await connectScriptedModel(runtime, near, 'ollama');
  await connectScriptedModel(runtime, hosted, 'messages');
  const pick = async (name: RegExp) => {
    await button(/^Model: /).click();
    await page.getByRole('menuitemcheckbox', { name }).click();
  };
  await pick(/llama/);
  await page.getByText('Files that it writes stay open to other agents.').waitFor();
  await page.getByRole('menuitem', { name: /^From next context/ }).click();
  await expect
    .poll(async () => (await runtime.call('agents.get', { id: agentId })).modelPolicy?.pin)
    .toBe('ollama:llama3.1');
  // Another account has the same model, and may cost something else.
  await connectScriptedModel(runtime, await testModelServer(), 'responses');
  const ofBoth = page.getByRole('menuitemcheckbox', { name: /^fake-model/ });
  await button(/^Model: /).click();
  await expect.poll(async () => new Set(await ofBoth.allInnerTexts()).size).toBe(2);
  await ofBoth.first().click();
  await page.getByText('Its chats and tasks go along and leave your network.').waitFor();
});
