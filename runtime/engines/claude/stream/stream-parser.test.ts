import { expect, test } from 'vitest';
import type { EngineEvent } from '../../contract/engine-event.ts';
import { ClaudeStreamParser } from './stream-parser.ts';
import { accountFailure } from './turn-ending.ts';

// The lines are Claude Code's own, cut down to the fields that are read.
const streamed = (event: object) => ({ type: 'stream_event', event });
const begins = (id?: string) =>
  streamed({
    type: 'message_start',
    message: { id, model: 'm', usage: { input_tokens: 5, cache_read_input_tokens: 95 } },
  });
const delta = (delta: object) => streamed({ type: 'content_block_delta', index: 0, delta });
const whole = (id: string, block: object, more = {}) => ({
  type: 'assistant',
  message: { id, content: [block] },
  ...more,
});
const says = (id: string, text: string) => [
  begins(id),
  delta({ type: 'text_delta', text }),
  whole(id, { type: 'text', text }),
];
const uses = (name: string, more = {}) =>
  whole('a', { type: 'tool_use', id: 'c', name, input: { command: 'ls' } }, more);
const result = (more = {}) => ({ type: 'result', subtype: 'success', is_error: false, result: '', ...more });

function parse(...lines: unknown[]) {
  const events: EngineEvent[] = [];
  const parser = new ClaudeStreamParser((event) => events.push(event), { now: () => 1000 });
  for (const line of lines.flat()) parser.push(line);
  const shown = events.map((event) => (event.type === 'text' ? event.delta : '')).join('');
  return { parser, events, shown, state: parser.state };
}

test('the answer begins after the last call, and each text is shown once, in its own paragraph', () => {
  const { parser, events, shown } = parse(
    7,
    says('a', 'Look'),
    uses('mcp__ostrel__chat__list'),
    says('b', 'One'),
    says('c', 'Two'),
  );
  expect(events[1]).toMatchObject({ type: 'tool_start', name: 'chat.list', own: false });
  expect([shown, parser.answer()]).toEqual(['LookOne\n\nTwo', 'One\n\nTwo']);
  expect(parse(says('a', 'Look'), uses('Bash'), result()).parser.answer()).toBe('');
});

test('a text that a broken connection has cut goes on where it stopped', () => {
  const cut = { ...streamed({ type: 'message_stop' }), abandoned_blocks: { from_block_index: 1 } };
  const { parser, shown } = parse(says('a', 'The fare is 1,'), cut, says('b', '900 euros.'), says('c', 'Bye.'));
  expect([shown, parser.answer()]).toEqual(['The fare is 1,900 euros.\n\nBye.', 'The fare is 1,900 euros.\n\nBye.']);
});

test("a sub-agent's calls are reported, its words are not", () => {
  const side = { parent_tool_use_id: 'p' };
  const content = [
    { type: 'tool_result', tool_use_id: 'c', is_error: true, content: [{ text: 'a' }, {}, { text: 'b' }] },
  ];
  const { events } = parse(whole('s', { type: 'text', text: 'Aside' }, side), uses('Bash', side), {
    type: 'user',
    message: { content },
    ...side,
  });
  expect(events).toMatchObject([
    { own: true, parent: 'p' },
    { note: 'running ls' },
    { type: 'tool_end', ok: false, output: 'a\n\nb' },
  ]);
});

test('a thought is reported once, whether it streamed or came whole', () => {
  const thought = { type: 'thinking', thinking: 'Hm', signature: 'sig' };
  const { events } = parse(
    begins('a'),
    streamed({ type: 'content_block_start', index: 0, content_block: { type: 'thinking' } }),
    [delta({ type: 'thinking_delta', thinking: 'Hm' }), delta({ type: 'signature_delta', signature: 'sig' })],
    [whole('a', thought), streamed({ type: 'content_block_stop', index: 0 })],
    [1, 2].map(() => whole('b', thought, { narration_block_indexes: [0] })),
  );
  const once = (id: string) => [
    { type: 'reasoning', id, delta: 'Hm' },
    { type: 'reasoning_end', id, signature: 'sig' },
  ];
  expect(events).toEqual([...once('a:0'), { type: 'narration' }, ...once('b:t1:0')]);
});

test('two results add their tokens, but the cost is a running sum', () => {
  const usage = { input_tokens: 10, cache_read_input_tokens: 90, output_tokens: 1 };
  const modelUsage = { 'm[1m]': { contextWindow: 1e6 }, small: { contextWindow: 2e5 } };
  const { parser, state, events } = parse(
    [begins(), result({ usage, total_cost_usd: 1 })],
    [begins(), result({ usage, total_cost_usd: 3, modelUsage, structured_output: null })],
  );
  expect(state.usage).toEqual({ inputTokens: 200, outputTokens: 2, cacheReadTokens: 180, costUsd: 3 });
  expect(events.at(-1)).toMatchObject({ type: 'usage', modelCalls: 2, contextTokens: 100 });
  expect([state.structured, parser.contextWindow('m'), parser.contextWindow('x')]).toEqual([null, 1e6, undefined]);
});

test('only a task that nobody awaits counts as background work', () => {
  const task = (task_id: string, subtype: string, more = {}) => ({ type: 'system', subtype, task_id, ...more });
  const { events } = parse(
    task('quiet', 'task_started', { awaited: true, is_backgrounded: true }),
    [task('t', 'task_started'), task('t', 'task_updated', { patch: { is_backgrounded: true } })],
    [task('quiet', 'task_notification'), task('t', 'task_notification')],
  );
  expect(events).toEqual([true, false].map((running) => ({ type: 'background', id: 't', running })));
});

test.each([
  [{}, 'limit'],
  [{ isUsingOverage: true }, undefined],
])('a rejected window with %j ends an answered turn as %s', (more, stop) => {
  const rate_limit_info = { status: 'rejected', rateLimitType: 'five_hour', resetsAt: 5, ...more };
  const { state, events } = parse({ type: 'rate_limit_event', rate_limit_info }, result());
  expect([accountFailure(state, 1000)?.stop, events[0]?.type]).toEqual([stop, 'limits']);
});
