import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { accountErrorKind } from '../../../models/accounts/marks/account-error-kind.ts';
import type { EngineEvent } from '../../contract/engine-event.ts';
import { TranscriptReader } from './transcript-reader.ts';
import { TurnItems } from './turn-items.ts';
import { codexTurnStop } from './turn-stop.ts';
import { TurnUsage } from './turn-usage.ts';

const http = (kind: string, httpStatusCode: number | null) => ({ [kind]: { httpStatusCode } });

test.each([
  ['usageLimitExceeded', '', 'limit'],
  [http('responseTooManyFailedAttempts', 429), '', 'limit'],
  ['unauthorized', '', 'signed_out'],
  [http('httpConnectionFailed', 401), 'unexpected status 401 Unauthorized', 'signed_out'],
  [http('httpConnectionFailed', 402), 'unexpected status 402 Payment Required: pay', 'billing'],
  [http('responseStreamDisconnected', null), '', 'overload'],
  [http('httpConnectionFailed', 404), '', undefined],
  ['contextWindowExceeded', '', undefined],
])('the failure %j marks the account as it should', (codexErrorInfo, message, kind) => {
  const stop = codexTurnStop(
    { status: 'failed', error: { codexErrorInfo, message } },
    { aborted: false, hostFull: false },
  );
  expect(accountErrorKind(stop)).toBe(kind);
  expect(stop.error?.details?.rebase === true).toBe(codexErrorInfo === 'contextWindowExceeded');
});

test('the reports that Codex repeats around a compaction are not booked', () => {
  const usage = new TurnUsage(6920, 3549);
  for (const [total, totalTokens] of [
    [6920, 3549],
    [10_659, 3739],
    [10_659, 143],
    [11_684, 1025],
  ]) {
    usage.add({ tokenUsage: { total: { totalTokens: total }, last: { totalTokens, inputTokens: totalTokens } } });
  }
  expect(usage).toMatchObject({ sum: { inputTokens: 3739 + 1025 }, modelCalls: 2, contextTokens: 1025 });
});

function aTurn() {
  const events: EngineEvent[] = [];
  const emit = (event: EngineEvent) => void events.push(event);
  const reader = new TranscriptReader(emit, () => false, false);
  const items = new TurnItems({ emit, reader, usage: new TurnUsage(0, 0), clock: new ManualClock() });
  const hear = (method: string, params: JsonObject) => items.take({ method, params });
  return { events, reader, items, hear };
}

test('the answer is what was completed and no commentary, which only a helper falls back on', () => {
  const { events, items, hear } = aTurn();
  const aside = { type: 'agentMessage', id: 'a', phase: 'commentary' };
  hear('item/started', { item: aside });
  hear('item/agentMessage/delta', { itemId: 'a', delta: 'Looking' });
  hear('item/completed', { item: { ...aside, text: 'Looking.' } });
  expect([items.answer(false), items.answer(true)]).toEqual(['', 'Looking.']);

  hear('item/agentMessage/delta', { itemId: 'b', delta: 'It is re' });
  expect(items.answer(false)).toBe('It is re');
  hear('item/completed', { item: { type: 'agentMessage', id: 'c', text: 'It is blue.' } });
  expect(items.answer(true)).toBe('It is blue.');
  expect(events).toEqual([
    { type: 'commentary', text: 'Looking.' },
    { type: 'text', delta: 'It is re' },
  ]);
});

test('a search is shown once it has a query, and a compaction told in two ways once', () => {
  const { events, hear } = aTurn();
  hear('item/started', { item: { type: 'webSearch', id: 's', query: '' } });
  hear('item/completed', { item: { type: 'webSearch', id: 's', query: 'quince' } });
  for (const method of ['item/started', 'item/completed']) hear(method, { item: { type: 'contextCompaction' } });
  hear('thread/compacted', {});
  expect(events).toMatchObject([
    { note: 'Searching the web' },
    { type: 'tool_start', name: 'web_search', args: { query: 'quince' } },
    { type: 'tool_end', ok: true },
    { type: 'compacted', ms: 0 },
  ]);
});

test.each([
  ['failed to spawn code-mode host C:\\x\\host.exe: not found', { hostMissing: 'C:\\x\\host.exe', hostFull: false }],
  ['code-mode host has too many active cells', { hostMissing: undefined, hostFull: true }],
  ['Script completed\nOutput:\nfailed to spawn code-mode host x: no', { hostMissing: undefined, hostFull: false }],
])('the output %j of a script is read', (text, read) => {
  const { reader, events } = aTurn();
  reader.raw({ type: 'custom_tool_call', name: 'exec', call_id: 'c', input: '1' });
  reader.raw({ type: 'custom_tool_call_output', call_id: 'c', output: [{ type: 'input_text', text }] });
  expect({ hostMissing: reader.hostMissing, hostFull: reader.hostFull }).toEqual(read);
  expect(events[1]).toMatchObject({ type: 'tool_end', ok: text.startsWith('Script') });
});
