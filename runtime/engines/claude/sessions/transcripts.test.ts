import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import type { HistoryItem } from '../../contract/session-requests.ts';
import { nextRef } from './session-ref.ts';
import { deleteTranscript } from './transcript-files.ts';
import { transcriptLines } from './transcript-lines.ts';

const id = '11111111-1111-4111-8111-111111111111';

test('a transcript begins with the user, ends with the agent, and calls only tools that the session has', () => {
  const origin = { engine: 'claude', accountId: 'a', model: 'claude-opus-5' };
  const thought: HistoryItem = {
    itemId: 'r',
    kind: 'r',
    role: 'assistant',
    text: 'Hm',
    reasoning: { signature: 's' },
    origin,
  };
  const call = { name: 'chat.list', args: {}, callId: 'c', output: '', ok: false };
  const items: HistoryItem[] = [thought, { itemId: 't', kind: 't', role: 'tool', text: '', call }, thought];
  const facts = {
    sessionId: id,
    cwd: '/',
    now: 0,
    accountId: 'a',
    model: 'claude-opus-5-6',
    toolNames: ['tools.call'],
  };
  const lines = transcriptLines(items, facts);
  expect(lines).toMatchObject([
    { parentUuid: null, message: { content: '[My earlier work, rebuilt from my record]' } },
    { message: { content: [{ thinking: 'Hm' }, { name: 'mcp__ostrel__tools__call', input: { name: 'chat.list' } }] } },
    { sourceToolAssistantUUID: lines[1]?.uuid, message: { content: [{ content: 'failed', is_error: true }] } },
    { parentUuid: lines[2]?.uuid, message: { content: [{ type: 'text' }], stop_reason: 'end_turn' } },
  ]);
});

test.each([
  ['/t/a.jsonl', { ok: true, grew: true }, '/t/a.jsonl'],
  ['/t/a.jsonl', { ok: false, grew: false }, '/t/a.jsonl'],
  ['/t/b.jsonl', { ok: true, grew: false }, '/t/b.jsonl'],
  ['/t/a.jsonl', { ok: true, grew: false }, 'b'],
  ['project:a', { ok: true, grew: false }, 'project:b'],
])('%s after a turn %j in session b is %s', (ref, turn, next) => {
  expect(nextRef(ref, 'b', turn)).toBe(next);
});

test('a ref deletes nothing outside the transcripts', async () => {
  const home = tempFolder();
  const path = join(home, `${id}.jsonl`);
  writeFileSync(path, '');
  for (const ref of [path, `project:../../${id}`]) await deleteTranscript(ref, { transcriptsDir: tempFolder(), home });
  expect(existsSync(path)).toBe(true);
});
