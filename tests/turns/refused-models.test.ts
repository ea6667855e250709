import { expect, test } from 'vitest';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { talk } from './talk.ts';

test('a second key may use the model that the first one may not', async () => {
  const { runtime, say, answers, runsAre } = await talk({ fake: false });
  const [first, second] = [
    await testModelServer({ service: 'openai', models: ['gpt-5'], respond: () => 'From the first.' }),
    await testModelServer({ service: 'openai', models: ['gpt-5'], respond: () => 'From the second.' }),
  ];
  for (const server of [first, second]) await connectScriptedModel(runtime, server, 'responses');
  first.withheld = ['gpt-5'];
  await say('Hello');
  await runsAre('done');
  expect((await answers()).map(({ body }) => body)).toEqual(['From the second.']);
  const [model] = await runtime.call('models.list');
  expect(Object.values(model?.refused ?? {})).toEqual([expect.stringContaining('does not offer it to this key')]);
});

test('a pinned model that was removed from its server is named, and answers once it is back', async () => {
  const { runtime, say, answers, lines, agentId } = await talk({ fake: false });
  const near = await testModelServer({ service: 'ollama', models: ['llama3.1', 'qwen3'], keys: [] });
  near.respond = ({ model }) => (/llama/.test(model) ? 'From llama.' : 'From another.');
  await connectScriptedModel(runtime, near, 'ollama');
  await runtime.call('agents.update', { id: agentId, patch: { modelPolicy: { pin: 'ollama:llama3.1' } } });
  [near.shelf.models, near.withheld] = [['qwen3'], ['llama3.1']];
  await say('Hello');
  const told = async () => (await lines()).findLast(({ meta }) => meta.status)?.meta.status?.text;
  await expect
    .poll(told, { timeout: 20_000 })
    .toMatch(/llama3.1, the model of .* no longer has it. Download or load it/);

  [near.shelf.models, near.withheld] = [['qwen3', 'llama3.1'], []];
  await say('It is there again');
  await expect.poll(async () => (await answers()).at(-1)?.body, { timeout: 20_000 }).toBe('From llama.');
});

test('a model that its server cannot load gives way to the next, and the person reads what the server said', async () => {
  const { runtime, say, answers, runsAre } = await talk({ fake: false });
  const near = await testModelServer({ service: 'ollama', models: ['llama3.1', 'qwen3'], keys: [] });
  const needs = 'model requires more system memory (9.8 GiB) than is available (5.2 GiB)';
  near.reply({ status: 500, message: needs });
  near.respond = () => 'Here.';
  await connectScriptedModel(runtime, near, 'ollama');
  await say('Hello');
  await runsAre('done');
  expect(await answers()).toMatchObject([{ body: 'Here.' }]);
  const refused = (await runtime.call('models.list')).flatMap((model) => Object.values(model.refused ?? {}));
  expect(refused).toEqual([expect.stringContaining(needs)]);
});
