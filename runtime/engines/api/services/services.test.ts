import { expect, test, vi } from 'vitest';
import { asObjects } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { AccountProvider } from '../../../../common/models/providers.ts';
import { type ServiceName, services } from '../../../../fakes/model-server/services/services.ts';
import { jsonResult } from '../../../tools/tool-result.ts';
import type { Keepsake, PastMessage } from '../../contract/engine-request.ts';
import { apiTurns } from '../api-turn.test-support.ts';

const calls = ['chat.list', 'files.read'].map((tool) => ({ tool, args: { limit: 2 } }));
const foreign: PastMessage[] = [
  { role: 'user', parts: ['Look it up'] },
  {
    role: 'assistant',
    text: '',
    calls: [{ id: 'functions.chat__list:0', tool: 'chat.list', args: {}, output: 'None' }],
    kept: { by: 'elsewhere a-model', message: { reasoning_content: 'Hm' }, calls: { x: { extra_content: {} } } },
  },
];

/** The answers of a turn as the ledger gives them back. */
async function twoTurns(provider: AccountProvider, service: ServiceName, model: string, effort: Effort) {
  const { server, run } = await apiTurns(provider, { service });
  const history: PastMessage[] = [];
  const turn = (text: string) => {
    const opening: PastMessage = { role: 'user', parts: ['<live>\nIt is noon.\n</live>', text] };
    const result = run({
      model,
      effort,
      history: [...history],
      input: [{ type: 'text', text }],
      onStep: (text: string, kept?: Keepsake) => void history.push({ role: 'assistant', text, calls: [], kept }),
      async callTool(tool, args, id) {
        const answer = history.at(-1);
        if (answer?.role === 'assistant') answer.calls.push({ id, tool, args, output: JSON.stringify(args) });
        return jsonResult(args);
      },
    });
    history.push(opening);
    return result;
  };
  return { server, turn, history };
}

test.each<[ServiceName, AccountProvider, string, Effort?]>([
  ['gemini', 'google', 'gemini-3-pro-preview'],
  ['openrouter', 'openrouter', 'google/gemini-3-pro-preview', 'low'],
  ['openrouter', 'openrouter', 'anthropic/claude-sonnet-4.5'],
  ['deepseek', 'deepseek', 'deepseek-v4-pro', 'high'],
  ['kimi', 'compatible', 'kimi-k3'],
  ['mistral', 'compatible', 'mistral-large-latest'],
  ['mistral', 'compatible', 'magistral-medium-latest'],
  ['groq', 'groq', 'openai/gpt-oss-120b'],
  ['xai', 'xai', 'grok-4'],
  ['qwen', 'compatible', 'qwen3.7-plus'],
  ['deepinfra', 'compatible', 'meta-llama/Llama-4-Maverick-17B'],
  ['ollama', 'ollama', 'mistral-small3.2:24b'],
  ['llamacpp', 'llamacpp', 'devstral-small-2507'],
  ['lmstudio', 'lmstudio', 'gemma-3-27b-it'],
  ['vllm', 'vllm', 'meta-llama/Llama-3.3-70B-Instruct'],
])('%s takes calls back, its own and those of others', async (service, provider, model, effort = 'none') => {
  const { server, turn, history } = await twoTurns(provider, service, model, effort);
  history.push(...foreign);
  server.reply(['Let me look.', ...calls], [{ tool: 'chat.list' }], 'Done.', [...calls], 'Fine.');
  const { usage, ...first } = await turn('Hello');
  expect(first).toMatchObject({ stop: 'done', text: 'Let me look.\n\nDone.' });
  expect(usage?.inputTokens).toBeGreaterThan(100);
  // As after a stop amid the calls.
  history.pop();
  expect(await turn('Go on')).toMatchObject({ stop: 'done', text: 'Fine.' });

  // What one request says, the next one repeats to the byte.
  const said = server.requests.map(({ body }) => JSON.stringify(body.messages).slice(0, -1));
  for (const [index, text] of said.slice(1).entries()) expect(text.slice(0, said[index]?.length)).toBe(said[index]);
});

const share = { type: 'number', minimum: 0, maximum: 1 } as const;
const outputSchema = {
  type: 'object',
  properties: { share },
  required: ['share'],
  additionalProperties: false,
} as const;

test.each<[ServiceName, AccountProvider, string, number]>([
  ['anthropic', 'anthropic', 'claude-sonnet-4-5', 2],
  ['openai', 'openai', 'gpt-5', 2],
  ['gemini', 'google', 'gemini-3-pro-preview', 2],
  ['deepseek', 'deepseek', 'deepseek-v4-pro', 3],
  ['groq', 'groq', 'openai/gpt-oss-120b', 2],
  ['groq', 'groq', 'llama-3.3-70b-versatile', 3],
  ['qwen', 'compatible', 'qwen3-235b-a22b-thinking', 3],
  ['lmstudio', 'lmstudio', 'qwen3-8b-thinking', 2],
])('%s gives answers that follow a schema (%s, %s)', async (service, provider, model, requests) => {
  const { server, run } = await apiTurns(provider, { service });
  server.respond = () => '{"share": 0.5}';
  const effort = service === 'deepseek' ? 'high' : 'none';
  const ask = () => run({ model, effort, tools: [], outputSchema });
  for (const result of [await ask(), await ask()]) expect(result).toMatchObject({ structured: { share: 0.5 } });
  // A model that takes no schema refuses one once.
  expect(server.requests).toHaveLength(requests);
});

test('Anthropic gets no text of blanks back that came before a call', async () => {
  const { server, run } = await apiTurns('anthropic', { service: 'anthropic' });
  server.reply(['\n\n', { tool: 'chat.list' }], 'Done.');
  expect(await run({ model: 'claude-sonnet-4-5' })).toMatchObject({ stop: 'done', text: 'Done.' });
});

test('chat completions get no answer of blanks back, in this turn and later ones', async () => {
  const { server, run } = await apiTurns('openrouter', { service: 'openrouter' });
  server.reply(['\n\n', { tool: 'chat.list' }], 'Done.');
  await run({
    history: [
      { role: 'user', parts: ['Hello'] },
      { role: 'assistant', text: ' ', calls: [] },
    ],
  });
  const answers = asObjects(server.requests.at(-1)?.body.messages).filter(({ role }) => role === 'assistant');
  expect(answers.map(({ content }) => content)).toEqual([null]);
});

test('OpenRouter is asked to cache for Claude, and for no other model', async () => {
  const { server, run } = await apiTurns('openrouter', { service: 'openrouter' });
  for (const model of ['anthropic/claude-sonnet-4.5', 'meta-llama/llama-4-maverick']) await run({ model });
  expect(server.requests.map(({ body }) => body.cache_control)).toEqual([{ type: 'ephemeral' }, undefined]);
});

test('a vLLM that was started without tools tells the person how to start it', async () => {
  const { run } = await apiTurns('vllm', { service: 'vllmWithoutTools' });
  expect((await run()).error?.message).toContain('--enable-auto-tool-choice');
});

test('a tool call that Groq could not read is asked for once more', async () => {
  const { server, run } = await apiTurns('groq', { service: 'groq' });
  const { badCall } = services.groq.troubles;
  server.reply(badCall, 'Done.', badCall, badCall, 'Too late.');
  const turn = () => run({ model: 'openai/gpt-oss-120b' });
  expect(await turn()).toMatchObject({ stop: 'done', text: 'Done.' });
  expect(await turn()).toMatchObject({ stop: 'error' });
});

test('OpenAI is asked again without what it shows only to verified organisations, and not for it a second time', async () => {
  const { server, run, streamed } = await apiTurns('openai', { service: 'openaiUnverified' });
  server.reply([{ reasoning: 'Hm.' }, 'Let me look.', { tool: 'chat.list' }], 'Done.', 'Again.');
  const turn = () => run({ model: 'gpt-5', effort: 'high' });
  expect(await turn()).toMatchObject({ stop: 'done', text: 'Let me look.\n\nDone.' });
  expect(streamed()).toBe('Let me look.\n\nDone.');
  expect(await turn()).toMatchObject({ stop: 'done', text: 'Again.' });
  const asked = server.requests.map(({ body }) => [body.stream, body.reasoning]);
  const [first, ...later] = [{ effort: 'high', summary: 'auto' }, { effort: 'high' }];
  expect(asked).toEqual([[true, first], [true, ...later], ...Array(3).fill([undefined, ...later])]);
});

test('an answer to OpenAI’s wire keeps its phase in later turns, unless the model has changed', async () => {
  const { server, run } = await apiTurns('openai');
  const content = [{ type: 'output_text', text: 'On my way.' }];
  const output = [{ type: 'message', role: 'assistant', phase: 'commentary', content }];
  server.reply({ status: 200, body: { object: 'response', status: 'completed', output } });
  const onStep = vi.fn();
  expect(await run({ onStep })).toMatchObject({ stop: 'done', text: 'On my way.' });
  const [text, kept] = onStep.mock.calls[0] ?? [];
  const history: PastMessage[] = [{ role: 'assistant', text, calls: [], kept }];
  await run({ history });
  await run({ history, model: 'another' });
  const phases = server.requests.map(({ body }) => asObjects(body.input)[0]?.phase);
  expect(phases).toEqual([undefined, 'commentary', undefined]);
});
