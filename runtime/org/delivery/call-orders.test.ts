import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { callWakeKey } from './wake-keys.ts';

test('an agent does what was asked for in a call once, though two PCs give it the same', async () => {
  const { services, ben, chat, next, attempts } = await testTurns();
  const conversationId = chat([ben]);
  const say = (body: string) => services.chats.send({ conversationId, authorId: humanId, body, silent: true }).id;
  const [room, lunch] = [say('Book the room.'), say('Order lunch.')];
  const give = (note: string, ...lines: string[]) =>
    services.wakes.wake({
      agentId: ben,
      reason: 'message',
      conversationId,
      note,
      wokenBy: ownersWords,
      coalesceKey: callWakeKey('call_1', lines),
    });

  give('My voice hands this to me: book the room.', room);
  const first = await next();
  // It comes from the other PC, and waits until it is known how this turn ends.
  give('It holds something I act on: books the room.', room);
  await first.end({ stop: 'error', error: { code: 'internal', message: 'No answer.' } });
  const again = await next();
  expect(again.text).toContain('It holds something I act on');
  await again.end('Done. <idle/>');
  give('It holds something I act on: books the room, once more.', room);
  expect(attempts).toEqual([]);
  give('It holds something I act on: books the room and orders lunch.', room, lunch);
  expect((await next()).text).toContain('orders lunch.\nI have seen to this of it already: "Book the room."');
});
