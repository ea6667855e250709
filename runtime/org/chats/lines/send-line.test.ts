import { expect, test } from 'vitest';
import { testCompany } from '../../../../tests/support/test-company.ts';

test('a line is stored, announced and delivered once per client id', async () => {
  const { s, chat, say, heard, mara } = await testCompany();
  const [room, other] = [chat([mara]), chat([mara])];
  const created = heard('message.created');

  const first = say(room, 'Hello', { clientId: 'c1' });
  s.wakes.cancel(mara);
  expect(say(room, 'Hello again', { clientId: 'c1' })).toEqual(first);
  expect(s.chats.messages(room)).toEqual([first]);
  expect(created).toEqual([first]);
  expect(s.wakes.pending()).toBe(0);

  const taken = 'This message id names another message.';
  expect(() => say(room, 'Mine', { clientId: 'c1', authorId: mara })).toThrow(taken);
  expect(say(other, 'Elsewhere', { clientId: 'c1' }).id).not.toBe(first.id);
  expect(say(room, 'Own id', { clientId: 'msg_0123456789' }).id).toBe('msg_0123456789');
  expect(() => say(other, 'Own id', { clientId: 'msg_0123456789' })).toThrow(taken);

  s.db.run(`UPDATE messages SET client_id = 'old' WHERE id = ?`, [first.id]);
  expect(say(room, 'From an earlier version', { clientId: 'old' }).id).toBe(first.id);
  expect(s.log.problems()).toEqual([]);
});
