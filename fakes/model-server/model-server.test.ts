import Anthropic from '@anthropic-ai/sdk';
import OpenAI from 'openai';
import { describe, expect, test } from 'vitest';
import { testModelServer } from '../../tests/support/test-model-server.ts';
import { wireNames } from './model-request.ts';
import type { ModelServer } from './model-server.ts';
import type { Step } from './steps.ts';

const model = 'fake-model';
const messages = [{ role: 'user' as const, content: 'Hello' }];
const anthropic = ({ origin, key }: ModelServer) => new Anthropic({ baseURL: origin, apiKey: key, maxRetries: 0 });
const openai = ({ baseUrl, key }: ModelServer) => new OpenAI({ baseURL: baseUrl, apiKey: key, maxRetries: 0 });

/** An answer as the provider's own client package reads it. */
const clients = {
  async messages(server: ModelServer, stream: boolean) {
    const [api, body] = [anthropic(server).messages, { model, max_tokens: 100, messages }];
    const { content, usage, stop_reason } = await (stream ? api.stream(body).finalMessage() : api.create(body));
    return {
      text: content.map((block) => (block.type === 'text' ? block.text : '')).join(''),
      calls: content.flatMap((block) => (block.type === 'tool_use' ? [[block.name, block.input]] : [])),
      tokens: [usage.input_tokens + (usage.cache_read_input_tokens ?? 0), usage.output_tokens],
      cutOff: stop_reason === 'max_tokens',
    };
  },
  async responses(server: ModelServer, stream: boolean) {
    const [api, body] = [openai(server).responses, { model, input: 'Hello' }];
    const answer = await (stream ? api.stream(body).finalResponse() : api.create(body));
    // This client resolves on cut and failed streams too.
    if (answer.status !== 'completed' && answer.status !== 'incomplete') throw new Error(answer.status);
    return {
      text: answer.output_text,
      calls: answer.output.flatMap((item) =>
        item.type === 'function_call' ? [[item.name, JSON.parse(item.arguments)]] : [],
      ),
      tokens: [answer.usage?.input_tokens, answer.usage?.output_tokens],
      cutOff: answer.status === 'incomplete',
    };
  },
  async chat(server: ModelServer, stream: boolean) {
    const [api, body] = [openai(server).chat.completions, { model, messages }];
    const { choices, usage } = await (stream
      ? api.stream({ ...body, stream_options: { include_usage: true } }).finalChatCompletion()
      : api.create(body));
    const { message, finish_reason } = choices[0]!;
    return {
      text: message.content,
      calls: (message.tool_calls ?? []).flatMap((call) =>
        call.type === 'function' ? [[call.function.name, JSON.parse(call.function.arguments)]] : [],
      ),
      tokens: [usage?.prompt_tokens, usage?.completion_tokens],
      cutOff: finish_reason === 'length',
    };
  },
};

describe.each(wireNames)('the official client of the %s wire', (wire) => {
  test.each([true, false])('reads text, calls and usage (streamed: %s)', async (stream) => {
    const server = await testModelServer();
    const text = 'Grüße 👋, let me look into both of them.';
    const args = { query: 'a "long" question, in several pieces' };
    const usage = { input: 120, cached: 100, output: 7 };
    server.reply([{ reasoning: 'Two things.' }, text, { tool: 'chat.find', args }, { tool: 'now' }, { usage }]);
    server.reply(['Half', { stop: 'length' }]);
    const calls = [
      ['chat__find', args],
      ['now', {}],
    ];
    expect(await clients[wire](server, stream)).toEqual({ text, calls, tokens: [120, 7], cutOff: false });
    expect(await clients[wire](server, stream)).toMatchObject({ text: 'Half', cutOff: true });
    expect(await clients[wire](server, stream)).toMatchObject({ text: 'Echo: Hello' });
    expect(await server.nextRequest()).toMatchObject({ wire, model, key: server.key, input: 'Hello' });
  });

  test('takes refusals and broken streams for failures', async () => {
    const server = await testModelServer();
    const failure = (...steps: Step[]) => expect(clients[wire](server.reply(steps), true)).rejects;
    await failure({ status: 429 }).toMatchObject({ status: 429 });
    await failure({ overflow: { held: 1, needed: 2 } }).toMatchObject({ status: 400 });
    await failure('Half', { streamError: 'overloaded' }).toThrow();
    await failure('Half', { cut: 'end' }).toThrow();
    await failure('Half', { cut: 'reset' }).toThrow();
  });
});

test('the official clients read its listing, but only with its key', async () => {
  const server = await testModelServer({ models: ['a', { id: 'b', display_name: 'B' }] });
  const apis = [anthropic(server).models, openai(server).models];
  for (const api of apis) expect((await api.list()).data).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  server.keys = ['another'];
  for (const api of apis) await expect(api.list()).rejects.toMatchObject({ status: 401 });
});
