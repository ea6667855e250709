import { expect, test } from 'vitest';
import type { ModelServerOptions } from '../../fakes/model-server/model-server.ts';
import { openai } from '../../fakes/model-server/services/openai.ts';
import type { Reply } from '../../fakes/model-server/steps.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { talk } from './talk.ts';

async function refusals(runtime: RuntimeProcess): Promise<string[]> {
  return (await runtime.call('models.list')).flatMap(({ refused }) => Object.values(refused ?? {}));
}

test('a second key may use the model that the first one may not', async () => {
  const { runtime, say, answers, runsAre } = await talk({ fake: false });
  const replies: Reply[] = [openai.noModel('gpt-5'), 'Here.'];
  const options: ModelServerOptions = { service: 'openai', models: ['gpt-5'], respond: () => replies.shift() };
  const servers = [await testModelServer(options), await testModelServer(options)];
  for (const server of servers) await connectScriptedModel(runtime, server, 'responses');
  await say('Hello');
  await runsAre('done');
  expect((await answers()).map(({ body }) => body)).toEqual(['Here.']);
  expect(servers.map(({ requests }) => requests.length)).toEqual([1, 1]);
  expect(await refusals(runtime)).toEqual([expect.stringContaining('does not offer it to this key')]);
});

test('a picked model that was removed from its server is named, and answers once it is back', async () => {
  const { page, runtime, say, answers, lines, agentId, chatId } = await talk({ fake: false });
  const near = await testModelServer({ service: 'ollama', models: ['llama3.1', 'qwen3'], keys: [] });
  near.respond = ({ model }) => (/llama/.test(model) ? 'From llama.' : 'From another.');
  await connectScriptedModel(runtime, near, 'ollama');
  await page.call('chats.update', { id: chatId, settings: { modelHints: { [agentId]: 'ollama:llama3.1' } } });
  [near.shelf.models, near.withheld] = [['qwen3'], ['llama3.1']];
  await say('Hello');
  const told = async () => (await lines()).findLast(({ meta }) => meta.status)?.meta.status?.text ?? '';
  await expect
    .poll(told, { timeout: 20_000 })
    .toMatch(/llama3.1, which was picked for this, cannot run now: .* no longer has it. Download or load it there/);

  [near.shelf.models, near.withheld] = [['qwen3', 'llama3.1'], []];
  await say('It is there again');
  await expect.poll(async () => (await answers()).at(-1)?.body, { timeout: 20_000 }).toBe('From llama.');
});

test('a model that its server cannot load gives way to the next, and the person reads what the server said', async () => {
  const { runtime, say, answers, runsAre } = await talk({ fake: false });
  const near = await testModelServer({ service: 'ollama', models: ['llama3.1', 'qwen3'], keys: [] });
  const needs = 'model requires more system memory (9.8 GiB) than is available (5.2 GiB)';
  near.respond = ({ model }) => (/llama/.test(model) ? { status: 500, message: needs } : 'Here.');
  await connectScriptedModel(runtime, near, 'ollama');
  await say('Hello');
  await runsAre('done');
  expect(await answers()).toMatchObject([{ body: 'Here.' }]);
  expect(await refusals(runtime)).toEqual([expect.stringContaining(needs)]);
});
