import { expect, onTestFinished, test } from 'vitest';
import type { Agent } from '../../../../../common/records/agent.ts';
import type { Member } from '../../../../../common/records/conversation.ts';
import type { ModelHint } from '../../../../../common/records/message.ts';
import type { SessionInfo } from '../../../../../common/records/session-info.ts';
import type { SystemInfo } from '../../../../../common/records/system-info.ts';
import { dayMs } from '../../../../../common/time/durations.ts';
import { sampleLine } from '../../../../../tests/support/sample-line.ts';
import type { Line } from '../../../data/lines/line.ts';
import { systemInfo } from '../../../data/load/store-state.ts';
import { agentList } from '../../../data/organisation.ts';
import { session } from '../../../foundation/link/session.ts';
import { LineWindow } from './line-window.ts';
import { livesOnThisPc, receiptState } from './message-row/message-foot.tsx';
import { answeredByTag, hintsByAnswer } from './message-row/model-tags.ts';
import { statusText } from './status/status-texts.ts';
import { timelineItems } from './timeline-items.ts';
import { unreadDivider } from './unread-divider.ts';

const own = (seq: number, changes?: Partial<Line>) =>
  sampleLine(seq, { authorId: 'human', authorKind: 'human', ...changes });

test('status lines of one day fold together, and notes of edits do not show', () => {
  const status = (seq: number, changes?: Partial<Line>) => sampleLine(seq, { kind: 'status', ...changes });
  const editNote = status(3, { meta: { status: { type: 'note', text: '', details: { edited: 'm1' } } } });
  const items = timelineItems([sampleLine(1), status(2), editNote, status(4), status(5, { createdAt: 2 * dayMs })]);
  expect(items.map(({ lines, opensDay }) => [opensDay, ...lines.map(({ seq }) => seq)])).toEqual([
    [true, 1],
    [false, 2, 4],
    [true, 5],
  ]);
});

test('a day has its heading wherever it begins anew, also below lines that are younger', () => {
  const on = (day: number, seq: number, meta = {}) => sampleLine(seq, { createdAt: day * dayMs, meta });
  const lines = [on(1, 1), on(3, 2), on(1, 3), on(1, 4), on(2, 5, { begunAt: dayMs }), on(3, 6)];
  expect(timelineItems(lines).map(({ opensDay }) => opensDay)).toEqual([true, true, true, false, false, true]);
});

test('an answer is said to be by another model only where the picked one was asked', () => {
  const members = ['ann', 'bob'].map((memberId) => ({ memberId, kind: 'agent', role: 'member' }) as Member);
  const answer = (seq: number, authorId: string) => sampleLine(seq, { authorId, meta: { model: 'small' } });
  const tags = (modelHint: ModelHint) => {
    const lines = [own(1, { meta: { modelHint } }), answer(2, 'bob'), answer(3, 'ann')];
    const hints = hintsByAnswer(lines, members);
    return lines.map((line) => answeredByTag(line, hints.get(line.id), (id) => id)?.title);
  };
  const title = 'Answered by small, not big';
  expect(tags({ modelId: 'big' })).toEqual([undefined, undefined, title]);
  expect(tags({ modelId: 'big', free: true })).toEqual([undefined, undefined, `${title}, as you allowed`]);
});

test.each([
  [
    'before the first line that counts',
    [sampleLine(1), sampleLine(2, { silent: true }), sampleLine(3), sampleLine(4)],
    { firstId: 'm3', count: 2 },
  ],
  ['nowhere once the person has written', [sampleLine(2), own(3), sampleLine(4)], undefined],
  ['above what they wrote on another PC before', [sampleLine(1), sampleLine(2), own(2)], { firstId: 'm2', count: 1 }],
])('the unread divider stands %s', (_, lines, divider) => {
  expect(unreadDivider(lines, 1, 2)).toEqual(divider);
});

test('the window keeps its first line while the person reads, and shrinks once they are back at the bottom', () => {
  const lines = Array.from({ length: 600 }, (_, n) => sampleLine(n));
  const shown = new LineWindow();
  expect(shown.of(lines.slice(0, 200), true)[0]?.seq).toBe(120);
  expect(shown.of(lines, false)[0]?.seq).toBe(120);
  shown.grow();
  expect(shown.of(lines, false)[0]?.seq).toBe(80);
  expect(shown.of(lines, true)).toHaveLength(80);
});

test.each([
  [[], ['reader', 'slow'], 'seen'],
  [['reader', 'slow'], ['reader', 'slow'], 'delivered'],
  [['reader'], ['reader', 'far'], 'seen'],
  [[], ['reader', 'far'], 'sent'],
  [[], [], 'sent'],
])('a line that mentions %j among %j is %s', (mentions, others, state) => {
  const members = ['human', ...others].map(
    (memberId) => ({ memberId, readSeq: memberId === 'slow' ? 4 : 5 }) as Member,
  );
  expect(receiptState(own(5, { mentions }), members, (id) => id !== 'far')).toBe(state);
});

test('a line that an agent has read is still seen when that agent is archived', () => {
  systemInfo.value = { deviceId: 'here' } as unknown as SystemInfo;
  agentList.value = [{ id: 'reader', archivedAt: 1 }] as Agent[];
  onTestFinished(() => void ([systemInfo.value, agentList.value] = [null, []]));
  const members = ['human', 'reader'].map((memberId) => ({ memberId, readSeq: 5 }) as Member);
  expect(receiptState(own(5), members, livesOnThisPc)).toBe('seen');
});

test.each([
  ['the person → Ava · knows bread', 'You → Ava · knows bread'],
  ['Ava → the person', 'Ava → You'],
  ['Part: Book the hall · the person', 'Part: Book the hall · You'],
  ['Part: Ask the person who bakes (by the person)', 'Part: Ask the person who bakes (by You)'],
])('to an owner without a name, "%s" reads "%s"', (body, shown) => {
  expect(statusText(sampleLine(1, { kind: 'status', body }))).toBe(shown);
});

test('to a colleague, an owner without a name is not "You"', () => {
  const line = sampleLine(1, { kind: 'status', body: 'the person → Ava · knows bread' });
  onTestFinished(() => void (session.value = null));
  session.value = { kind: 'person', allowedMethods: [] as string[] } as SessionInfo;
  expect(statusText(line)).toBe('the owner → Ava · knows bread');
});
