import { expect, test } from 'vitest';
import { errorText } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { embeddingsAnswer } from '../../../../fakes/model-server/embeddings.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { EmbeddingSpend } from './embedding-spend.ts';
import { embeddingsUrl, RemoteEmbedder } from './remote-embedder.ts';

function remoteEmbedder(model: string, answers: (Response | Error)[], sendDimensions = true) {
  const bodies: JsonObject[] = [];
  const checks: number[] = [];
  const embedder = new RemoteEmbedder({
    provider: 'openai',
    baseUrl: 'http://127.0.0.1:9',
    model,
    remote: true,
    sendDimensions,
    apiKey: async () => 'key',
    beforeDispatch: () => void checks.push(bodies.length),
    onUsage() {},
    async fetch(_, { body }) {
      const json = JSON.parse(String(body));
      bodies.push(json);
      const answer = answers.shift() ?? Response.json(embeddingsAnswer({ dimensions: 1024, ...json }));
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  return { embedder, bodies, checks };
}

test.each([
  ['http://127.0.0.1:8080/', '/v1/embeddings'],
  ['http://v1', '/v1/embeddings'],
  ['https://a.example/api/OpenAI', '/api/OpenAI/embeddings'],
  ['https://a.example/v2beta/', '/v2beta/embeddings'],
])('%s is asked at %s', (baseUrl, path) => {
  expect(new URL(embeddingsUrl(baseUrl)).pathname).toBe(path);
});

test('a model with reduced dimensions is cut even where it was not asked, and only its queries are instructed', async () => {
  const { embedder, bodies } = remoteEmbedder('Qwen3-Embedding-0.6B', [], false);
  const [vector] = await embedder.embed(['car'], 'document');
  await embedder.embed(['car'], 'query');
  expect([embedder.id, vector?.length]).toEqual(['openai:Qwen3-Embedding-0.6B:d512', 512]);
  expect(bodies[0]).toEqual({ model: 'Qwen3-Embedding-0.6B', input: ['car'] });
  expect(bodies[1]?.input).toEqual([expect.stringMatching(/^Instruct: .*\nQuery: car$/)]);
});

const redirect = () => new Response(null, { status: 307 });

test.each([
  [[new Error('reset')], 2, undefined],
  [[redirect(), redirect()], 2, 'The embedding server could not be reached.'],
  [[new Response(null, { status: 500 })], 1, 'The embedding server answered 500.'],
  [[Response.json({ data: [] })], 1, 'The embedding server answered with the wrong number of vectors.'],
])(
  'only a lost connection is tried again, and paid use is checked before each try (%#)',
  async (answers, tries, text) => {
    const { embedder, checks } = remoteEmbedder('e5', answers);
    expect(await embedder.embed(['car'], 'query').then(() => undefined, errorText)).toBe(text);
    expect(checks).toEqual([0, 1].slice(0, tries));
  },
);

test('costs are booked a cent at a time, and the rest at the end', async () => {
  const services = await testServices();
  const { id: accountId } = services.accounts.save(services.accounts.blank('openai', { auth: 'api_key' }));
  const spend = new EmbeddingSpend(services);
  const route = { kind: 'http', accountId, provider: 'openai', baseUrl: '', model: 'e5', local: false } as const;
  const booked = () =>
    services.spend
      .list({ agentId: 'embeddings' })
      .map(({ amount, ref }) => `${ref} ${amount}`)
      .sort();
  for (const costUsd of [0.004, 0.007, 0.003]) spend.add(route, { tokens: 10, costUsd });
  expect(booked()).toEqual(['embedding:e5 0.011']);
  spend.flush();
  expect(booked()).toEqual(['embedding:e5 0.003', 'embedding:e5 0.011']);
});
