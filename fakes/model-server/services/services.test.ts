import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { foreignCall } from './gemini.ts';
import type { ServiceName } from './services.ts';

const user = { role: 'user', content: 'Hello' };
const asked = (more: JsonObject = {}, id = 'abcdefghi') => {
  const call = { id, type: 'function', function: { name: 'now', arguments: '{}' } };
  return [user, { role: 'assistant', content: null, tool_calls: [{ ...call, ...more }] }, resultOf(id)];
};
const resultOf = (id: string) => ({ role: 'tool', tool_call_id: id, content: 'Noon' });
const thoughtful = (messages: JsonObject[]) =>
  messages.map((message) => ({ ...message, ...(message.tool_calls ? { reasoning_content: '' } : {}) }));
const schema = { response_format: { type: 'json_schema', json_schema: { schema: {} } } };
const sealed = { extra_content: { google: { thought_signature: foreignCall } } };

test.each<[ServiceName, string, JsonObject, JsonObject]>([
  ['gemini', 'missing a thought_signature', { messages: asked() }, { messages: asked(sealed) }],
  ['gemini', 'Unknown name', { top_k: 1 }, { messages: [...asked(), user] }],
  ['openrouter', 'reasoning details', { messages: asked() }, { model: 'anthropic/claude', messages: asked() }],
  ['deepseek', 'must be passed back', { messages: asked() }, { messages: thoughtful(asked()) }],
  ['deepseek', 'unavailable now', schema, { thinking: { type: 'disabled' }, messages: asked() }],
  ['kimi', 'only 1 is allowed', { temperature: 0.5 }, { temperature: 1 }],
  ['mistral', 'with a length of 9', { messages: asked({}, 'call_1') }, { messages: asked() }],
  ['mistral', "after role 'tool'", { messages: [...asked(), user] }, { messages: asked() }],
  ['groq', 'json_schema', { ...schema, model: 'llama-3.3-70b-versatile' }, schema],
  ['groqFree', 'Request too large', { messages: [{ ...user, content: 'x'.repeat(40_000) }] }, {}],
  ['llamacpp', 'must alternate', { messages: [...asked(), user] }, { messages: asked() }],
  ['lmstudio', 'json_schema', { response_format: { type: 'json_object' } }, schema],
])('%s refuses what is %s, and takes it mended', async (service, words, broken, mended) => {
  const server = await testModelServer({ service, keys: [] });
  const [model] = server.shelf.models;
  const ask = async (body: JsonObject) => {
    const whole = { model: typeof model === 'string' ? model : model?.id, messages: [user], ...body };
    const answer = await fetch(`${server.baseUrl}/chat/completions`, { method: 'POST', body: JSON.stringify(whole) });
    return [answer.ok, await answer.text()];
  };
  expect(await ask(broken)).toEqual([false, expect.stringContaining(words)]);
  expect(await ask(mended)).toEqual([true, expect.any(String)]);
});
