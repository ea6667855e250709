import { expect, test } from 'vitest';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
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
