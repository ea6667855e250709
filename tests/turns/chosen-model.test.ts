import { expect, test } from 'vitest';
import { ModelServer } from '../../fakes/model-server/model-server.ts';
import { companionOn, isLook } from '../support/play-companion.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { talk } from './talk.ts';

const llama = 'ollama:llama3.1';

/** A service on the web and a local server, both played here. Each notes all that reaches it. */
async function talkToTwo() {
  const company = await talk({ fake: false, env: companionOn });
  const { runtime } = company;
  const answer = (name: string) => () => `Answered by ${name}.`;
  const hosted = await testModelServer({ models: ['gpt-5'], respond: answer('the service') });
  const near = await testModelServer({ models: ['llama3.1'], keys: [], respond: answer('the PC') });
  await connectScriptedModel(runtime, hosted, 'responses');
  await connectScriptedModel(runtime, near, 'ollama');
  const saw = (server: ModelServer, words: string) => server.requests.some(({ raw }) => raw.includes(words));
  const lastAnswer = () => expect.poll(async () => (await company.answers()).at(-1)?.body, { timeout: 30_000 });
  const offer = async () =>
    (await company.lines()).findLast(({ meta }) => meta.status?.details?.offer)?.meta.status?.text;
  return { ...company, hosted, near, saw, lastAnswer, offer };
}

test('words that a local model was picked for reach no other, until the person lets one answer', async () => {
  const { page, agentId, chatId, hosted, near, saw, say, lastAnswer, offer } = await talkToTwo();
  await page.call('chats.update', { id: chatId, settings: { modelHints: { [agentId]: llama } } });
  await say('My diagnosis is gout. What may I eat?');
  await lastAnswer().toBe('Answered by the PC.');
  await say('And what of the gout pills?');
  await expect.poll(() => near.requests.filter(({ raw }) => raw.includes('gout pills')).length).toBeGreaterThan(0);
  await expect.poll(() => page.call('agents.activity')).toEqual([]);
  expect([near, hosted].map((server) => server.requests.some(({ raw }) => isLook(raw)))).toEqual([true, false]);
  expect(saw(hosted, 'gout')).toBe(false);

  const port = Number(new URL(near.origin).port);
  await near.close();
  await say('Is gout inherited?');
  await expect.poll(offer).toContain('llama3.1, which was picked for this, cannot run now: Ollama is not running.');
  expect(saw(hosted, 'gout')).toBe(false);

  await page.call('models.letOther', { agentId, conversationId: chatId });
  await lastAnswer().toBe('Answered by the service.');
  const again = await ModelServer.start({ port, models: ['llama3.1'], keys: [], respond: () => 'Back on the PC.' });
  try {
    await say('One more question');
    await lastAnswer().toBe('Back on the PC.');
    expect(saw(hosted, 'One more question')).toBe(false);
  } finally {
    await again.close();
  }
});

test('a local Work model whose server is off is not replaced unasked', async () => {
  const { page, runtime, agentId, chatId, hosted, near, say, lastAnswer, offer } = await talkToTwo();
  await runtime.call('settings.update', { routing: { work: llama } });
  await say('What does the lease say about pets?');
  await lastAnswer().toBe('Answered by the PC.');
  await near.close();
  await say('And about noise at night?');
  await expect.poll(offer).toContain('llama3.1, the Work model in Settings, cannot run now: Ollama is not running.');
  expect(hosted.requests).toEqual([]);
  await page.call('models.letOther', { agentId, conversationId: chatId });
  await lastAnswer().toBe('Answered by the service.');
});
