import { expect, test } from 'vitest';
import { talkToModel } from './support/talk-to-model.ts';
import { testMediaProvider } from './support/test-media-provider.ts';

test('making media keeps the key at its server, never pays twice, and stops when paid use is turned off', async () => {
  const [{ runtime, model, say, runs }, provider, elsewhere] = await Promise.all([
    talkToModel(),
    testMediaProvider(),
    testMediaProvider(),
  ]);
  for (const name of ['fal', 'elevenlabs']) {
    await runtime.call('accounts.add', { provider: name, baseUrl: provider.baseUrl, apiKey: provider.key });
  }
  const makers = async () =>
    (await runtime.call('models.list')).filter(({ functions }) => functions?.includes('sound'));
  await expect.poll(makers).toHaveLength(2);

  const sound = (prompt: string) => ({ tool: 'tools.call', args: { name: 'media.sound', args: { prompt } } });
  provider.answer(/sound/, { status: 307, headers: { location: elsewhere.baseUrl } }, 'reset');
  model.reply(sound('A fox'), sound('A hare'), async () => {
    await runtime.call('settings.update', { routing: { allowPaidFallback: false } });
    return sound('A crow');
  });
  await say('Make three sounds.');
  await expect.poll(async () => (await runs())[0]?.endedAt).toBeDefined();

  const results = runtime.withData((db) =>
    db.all<{ data: string }>("SELECT data FROM run_items WHERE kind = 'tool_result' AND name = 'media.sound'"),
  );
  expect(results.map(({ data }) => data)).toEqual([
    expect.stringContaining('Could not reach'),
    expect.stringContaining('The provider may already have made and charged it'),
    expect.stringContaining('runs only on an account billed per use'),
  ]);
  expect([provider.posts.map(({ json }) => json.text), elsewhere.requests]).toEqual([['A fox', 'A hare'], []]);
});
