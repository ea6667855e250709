import { expect, test } from 'vitest';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { pickQuietLines } from './pick-quiet-lines.ts';

const silent = { silent: true };

test('an idle agent is woken once for a quiet line, sooner when it idles early, and not once it has read it', async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  say(room, 'No hurry', silent);
  expect(services.wakes.pending()).toBe(0);

  expect(pickQuietLines(services, ben, 120_000)).toEqual([room]);
  expect(services.wakes.list(ben)).toMatchObject([{ reason: 'review', dueAt: services.clock.now() + 120_000 }]);
  expect(pickQuietLines(services, ben, 120_000)).toEqual([]);
  expect(pickQuietLines(services, ben)).toEqual([room]);
  services.wakes.done(services.wakes.claim(ben).map(({ id }) => id));
  expect(pickQuietLines(services, ben)).toEqual([]);

  const { seq } = say(room, 'One more', silent);
  expect(pickQuietLines(services, ben, 120_000)).toEqual([room]);
  services.chats.markRead(room, ben, seq);
  expect(pickQuietLines(services, ben)).toEqual([]);
  expect(services.wakes.pending()).toBe(0);
  expect(services.kv.list('chat.quiet')).toEqual([]);
});

test('a quiet line is for the lead, a quiet reply for the agent it answers', async () => {
  const { services, chat, say, mara, ben } = await testCompany();
  const [open, answered] = [chat([ben, mara]), chat([ben, mara])];
  say(open, 'For whoever', silent);
  say(answered, 'Thanks', { ...silent, replyTo: say(answered, 'Done', { authorId: ben }).id });
  expect([pickQuietLines(services, mara), pickQuietLines(services, ben)]).toEqual([[open], [answered]]);
});

test('three chats a pass, newest first, and none older than two weeks', async () => {
  const { services, chat, say, ben } = await testCompany();
  const [, ...rooms] = [15 * 24 * 3_600_000, 1, 1, 1, 1].map((pause) => {
    const room = chat([ben]);
    say(room, 'Note', silent);
    services.clock.advance(pause);
    return room;
  });
  expect(pickQuietLines(services, ben)).toEqual(rooms.slice(1).reverse());
  expect(pickQuietLines(services, ben)).toEqual(rooms.slice(0, 1));
});
