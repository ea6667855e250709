import { expect, test } from 'vitest';
import { movedSince } from '../../../../common/numbers/id-moves.ts';
import { movedRecord, withNewIds } from './moved-records.ts';

const newId = movedSince(
  [
    { id: '', users: [], devices: [] },
    { id: 'mov_a', users: [[1, 2]], devices: [] },
  ],
  '',
)!;

test('in a stored record the ids follow, and what a person wrote keeps its words', () => {
  const recording = new Blob(['1.1.5']);
  const record = (chat: string) => ({
    conversationId: chat,
    text: '1.1.5',
    mentions: [chat, 'human'],
    press: `press:${chat}:p1`,
    version: '^1.1.5',
    tabs: { [`agent:${chat}`]: [{ id: `agent:${chat}`, name: '1.1.5' }] },
    recording,
  });
  expect(movedRecord(record('1.1.5'), newId)).toEqual(record('2.1.5'));
  expect(movedRecord(recording, newId)).toBe(recording);
});

test.each([
  ['#/chat/1.1.5', '#/chat/2.1.5'],
  ['#/tasks/1.1.7?owner=1.1.12', '#/tasks/2.1.7?owner=2.1.12'],
  ['ot.draft.schedule.1.1.5', 'ot.draft.schedule.2.1.5'],
  ['#/settings/devices', '#/settings/devices'],
  ['draft:11.1.5', 'draft:11.1.5'],
])('%s becomes %s', (before, after) => expect(withNewIds(before, newId)).toBe(after));
