import { expect, test } from 'vitest';
import { launchRuntime } from './support/runtime.ts';
import { testModelServer } from './support/test-model-server.ts';

test('a server that is added is listed and routed to, a key only once paid use is allowed', async () => {
  const free = await testModelServer({ keys: [], models: [{ id: 'unheard-of-7b' }] });
  const paid = await testModelServer({ models: [{ id: 'gpt-5.2' }] });
  const runtime = await launchRuntime({ fake: false });
  const [manager] = await runtime.call('agents.list');
  const preview = () => runtime.call('routing.preview', { agentId: manager!.id, text: 'Debug this script' });
  await expect(preview()).rejects.toThrow('No model is connected.');

  await runtime.call('accounts.add', { provider: 'openai', baseUrl: paid.baseUrl, apiKey: paid.key });
  await expect(preview()).rejects.toThrow('Paid use is off');

  const { id } = await runtime.call('accounts.add', { provider: 'compatible', baseUrl: free.baseUrl });
  await runtime.call('models.list', { refresh: true });
  expect(await preview()).toMatchObject({ modelId: `${id}:unheard-of-7b`, accountId: id, category: 'coding' });

  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  expect(await preview()).toMatchObject({
    modelId: expect.stringMatching(/:gpt-5.2$/),
    reason: "leading runs on the strong tier's first choice · coding · not weighed · effort medium",
  });

  await Promise.all([free.close(), paid.close()]);
  await runtime.stop('SIGKILL');
  const again = await launchRuntime({ data: runtime.data, fake: false });
  expect((await again.call('models.list')).map(({ name }) => name)).toEqual(['GPT-5.2', 'unheard-of-7b']);
});
