import { expect, test } from 'vitest';
import type { Message } from '../../../common/records/message.ts';
import { emitArrived } from '../../storage/arrived.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { ChatRows } from './chat-rows.ts';
import { PlayedCall } from './random-calls/play-call.test-support.ts';

test('what is written in the chat is taken into the call once, and the own words not again', () => {
  const { hub, call } = new PlayedCall({ voice: 'realtime', floor: false });
  const rows = new ChatRows(hub, () => 'Kim');
  const row = { conversationId: 'chat', kind: 'text', state: 'final', silent: false, meta: {} };
  const take = (more: object) => rows.take({ ...row, ...more } as unknown as Message);
  const ofCall = { call: { id: call.id, voice: 'realtime' } };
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

test('what a live voice said for another PC that had the call is taken into it, and what the own one says is not', () => {
  const { hub, call } = new PlayedCall({ voice: 'realtime', floor: false });
  const rows = new ChatRows(hub, () => undefined);
  const said = (body: string) => {
    const meta = { call: { id: call.id, voice: 'realtime' } };
    const who = { authorKind: 'agent', authorId: 'ann' };
    return { ...who, id: body, conversationId: 'chat', kind: 'text', state: 'final', body, meta } as unknown as Message;
  };
  const bus = new EventBus();
  bus.on('message.created', (line) => rows.take(line));
  bus.emit('message.created', said('I do it.'));
  emitArrived({ bus }, 'message.created', said('I have it.'));
  expect(call.lines.map(({ who, text }) => `${who}: ${text}`)).toEqual(['voice: I have it.']);
});

test('a call that comes from another PC brings what people said there, and nothing that the app did', () => {
  const { hub, call } = new PlayedCall({ voice: 'realtime', floor: false });
  const rows = new ChatRows(hub, () => undefined);
  const said = (body: string, authorId: string, participant: string, name?: string) => ({
    id: body,
    conversationId: 'chat',
    kind: 'text',
    state: 'final',
    createdAt: 1,
    authorId,
    body,
    authorKind: authorId === 'system' ? 'system' : 'human',
    meta: { call: { id: call.id, participant, name } },
  });
  const lines = [
    said('Is it late?', 'human', 'device:pc'),
    said('One moment, please.', 'system', 'system', 'Tamsel'),
    said('Your van is here.', 'system', 'caller:Shop', 'Shop'),
    said('I come down.', 'person-2', 'device:pc', 'Kim'),
  ];
  rows.readAgain(call, lines as unknown as Message[]);
  expect(call.lines.map(({ who, name, text }) => `${who} ${name}: ${text}`)).toEqual([
    `person ${hub.needs.team.person().name}: Is it late?`,
    'caller Shop: Your van is here.',
    'person Kim: I come down.',
  ]);
});
