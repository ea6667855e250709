import { expect, test } from 'vitest';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { sampleLine } from '../../../../tests/support/sample-line.ts';
import { ChatLines } from '../lines/chat-lines.ts';
import { HistoryPages } from './history-pages.ts';

const now = 100 * dayMs;
/** The PC numbers the lines from 1; ten of them came each day, and the phone has those of the last two weeks. */
const onPc = Array.from({ length: 300 }, (_, n) => {
  return sampleLine(n + 1, { createdAt: now - 30 * dayMs + (n * dayMs) / 10 }) as Message;
});
const onPhone = onPc.slice(160).map((line) => ({ ...line, seq: line.createdAt }));

function chatOnPhone({ online = true, createdAt = 0, lines = onPhone } = {}) {
  const asked: object[] = [];
  const store = { linesOf: () => lines, chat: () => ({ createdAt }) as ChatSummary };
  const pages = new HistoryPages(
    store,
    () => online,
    () => now,
  );
  const askPc = async (place: Partial<ParamsOf<'messages.list'>>) => {
    asked.push(place);
    const { before, afterSeq, limit = 60 } = place;
    if (afterSeq !== undefined) return onPc.filter(({ seq }) => seq > afterSeq).slice(0, limit);
    return onPc.slice(0, before ? onPc.findIndex(({ id }) => id === before) : undefined).slice(-limit);
  };
  const read = (place: object) => pages.read({ conversationId: 'chat', limit: 60, ...place }, askPc);
  return { read, asked, pages };
}

test('page by page a chat is read back to its start, each line once and in order', async () => {
  const { read } = chatOnPhone();
  let all = await read({});
  for (let page = all; page.length === 60; all = [...page, ...all]) page = await read({ beforeSeq: all[0]?.seq });
  expect(all.map(({ id }) => id)).toEqual(onPc.map(({ id }) => id));
  expect(all.every(({ seq, createdAt }) => seq === createdAt)).toBe(true);
});

test('from a line far back the pages lead on to those of the phone', async () => {
  const { read } = chatOnPhone();
  const before = await read({ before: 'm101' });
  expect(before.at(-1)?.id).toBe('m100');
  let last = before.at(-1);
  const ids: string[] = [];
  for (let page = before; page.length > 0; last = page.at(-1) ?? last) {
    page = await read({ afterSeq: last?.seq });
    ids.push(...page.map(({ id }) => id));
  }
  expect(ids).toEqual(onPc.slice(100).map(({ id }) => id));
});

test('without a link the phone gives what it has, and says that it cannot tell the rest', async () => {
  const { read, asked } = chatOnPhone({ online: false, lines: onPhone.slice(-70) });
  const lines = new ChatLines((beforeSeq) => read({ beforeSeq }));
  await lines.loadLatest();
  expect([lines.lines.value.length, await lines.loadOlder(), lines.complete.value]).toEqual([60, 10, false]);
  await expect(read({ beforeSeq: onPhone.at(-70)?.seq })).rejects.toThrow('lost');
  expect(asked).toEqual([]);
});

test('a chat younger than the replica is never asked for', async () => {
  const { read, asked } = chatOnPhone({ createdAt: now - dayMs, lines: onPhone.slice(-3) });
  expect([await read({}), await read({ beforeSeq: onPhone.at(-3)?.seq }), asked]).toMatchObject([
    { length: 3 },
    [],
    [],
  ]);
});
