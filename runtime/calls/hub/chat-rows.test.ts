import { expect, test } from 'vitest';
import type { Message } from '../../../common/records/message.ts';
import { ChatRows } from './chat-rows.ts';
import { PlayedCall } from './random-calls/play-call.test-support.ts';

test('what is written in the chat is taken into the call once, and the own words not again', () => {
  const { hub, call } = new PlayedCall({ voice: 'realtime', floor: false });
  const rows = new ChatRows(hub, () => 'Kim');
  const row = { conversationId: 'chat', kind: 'text', state: 'final', silent: false, meta: {} };
  const take = (more: object) => rows.take({ ...row, ...more } as unknown as Message);
  const ofCall = { call: { id: call.id } };
  take({ id: '1', authorKind: 'agent', authorId: 'ann', body: 'Done.', state: 'streaming' });
  take({ id: '1', authorKind: 'agent', authorId: 'ann', body: 'Done.' });
  take({ id: '1', authorKind: 'agent', authorId: 'ann', body: 'Done!' });
  take({ id: '2', authorKind: 'human', authorId: 'human', body: 'I said this.', meta: ofCall });
  take({ id: '3', authorKind: 'human', authorId: 'person-2', body: 'So did I.', meta: ofCall });
  take({ id: '4', authorKind: 'human', authorId: 'person-2', body: 'Elsewhere.', meta: { call: { id: 'other' } } });
  call.voices.get('')?.close();
  const answer = { id: '5', authorKind: 'agent', authorId: 'ann', body: 'Read later.' };
  take({ ...answer, meta: { call: { id: call.id, voice: 'talker' } } });
  expect(call.lines.map(({ who, name, text }) => `${who} ${name}: ${text}`)).toEqual([
    'agent ann: Done.',
    'person Kim: So did I.',
  ]);
});
