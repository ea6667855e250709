import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';

/** Ben, whose model takes in lines at once, with the owner in a room and in another chat. */
async function bensTurns() {
  const taken: (() => void)[] = [];
  const steer = async (_: string, __: string, arrived?: () => void) => taken.push(arrived ?? (() => {})) > 0;
  const company = await testTurns({ engine: { steerConfirms: true, steer } });
  const { chat, ben, ann } = company;
  return {
    ...company,
    room: chat([ben]),
    other: chat([ben]),
    shared: chat([ben], { people: [ann] }),
    /** The model goes on with the lines that came in. */
    async reads() {
      await settled();
      for (const arrived of taken.splice(0)) arrived();
    },
  };
}

const says = (delta: string): EngineEvent => ({ type: 'text', delta });
const answered: EngineEvent = { type: 'answered' };
const note: EngineEvent = { type: 'tool_start', callId: 'a', name: 'memory.write', args: {}, own: false };

test.each([
  { how: 'in the closing text', beside: false },
  { how: 'beside a call', beside: true },
])('of two chats that ask during an answer, each gets its own: $how', async ({ beside }) => {
  const { room, other, say, next, answers, reads, attempts, pass } = await bensTurns();
  say(room, 'Tell me the story');
  const turn = await next();
  turn.onEvent(says('Once upon a time.'));
  say(room, 'When is the dentist?');
  say(other, 'When does it leave?');
  turn.onEvent(answered);
  await reads();
  const both = `<chat to="${other}">At seven.</chat> At noon.`;
  turn.onEvent(says(both));
  if (beside) turn.onEvent(note);
  await turn.end(beside ? '<idle/>' : both);
  expect(answers(room).map(({ body }) => body)).toEqual(['Once upon a time.', 'At noon.']);
  expect(answers(other).map(({ body }) => body)).toEqual(['At seven.']);
  await pass(60_000);
  expect(attempts).toEqual([]);
});

test.each([
  { how: 'in passing', asksAgain: false },
  { how: 'with a new question', asksAgain: true },
])('an answer that another turn has given after a break is not given again: $how', async ({ asksAgain }) => {
  const { services, ben, room, other, say, next, pass, answers, reads } = await bensTurns();
  say(room, 'When is the dentist?');
  const cut = await next();
  services.scheduler.create({
    ownerId: ben,
    kind: 'reminder',
    title: 'Medicine',
    conversationId: other,
    spec: { at: services.clock.now() + minuteMs },
  });
  await pass(minuteMs);
  cut.onEvent(says('It is at 12.'));
  cut.onEvent(note);
  cut.onEvent({ type: 'tool_end', callId: 'a', ok: true });
  const reminder = await next();
  if (asksAgain) say(room, 'When?');
  await reads();
  await reminder.end(`<chat to="${room}">At noon.</chat> Medicine! <idle/>`);
  const again = await next();
  expect(again.text).toContain('I have answered here since');
  expect(again.text).not.toMatch(/No answer of mine|it reached nobody/);
  await again.end('<idle/>');
  expect(answers(room).map(({ body }) => body)).toEqual(['At noon.']);
});

test.each([
  { how: 'has heard of it', isRead: true },
  { how: 'heard of it too late', isRead: false },
])('a line that is corrected while it is answered is answered as it reads now, when the model $how', async (heard) => {
  const { services, room, say, next, answers, reads, attempts } = await bensTurns();
  const { id } = say(room, 'Transfer 80 euros');
  const turn = await next();
  turn.onEvent(says('I transfer 80 euros.'));
  services.chats.edit(id, 'Transfer 8 euros', humanId);
  await settled();
  if (heard.isRead) {
    turn.onEvent(answered);
    await reads();
    turn.onEvent(says('I transfer 8 euros.'));
    await turn.end('I transfer 8 euros.');
  } else {
    await turn.end('I transfer 80 euros.');
    const again = await next();
    expect(again.text).toMatch(/#1\] Transfer 8 euros/);
    await again.end('I transfer 8 euros.');
  }
  expect(answers(room).map(({ body }) => body)).toEqual(['I transfer 80 euros.', 'I transfer 8 euros.']);
  await settled();
  expect(attempts).toEqual([]);
});

test('a whole answer that ended with `<idle/>` is not said again after a break', async () => {
  const { room, say, next, answers, reads, restart } = await bensTurns();
  say(room, 'When is the dentist?');
  const turn = await next();
  turn.onEvent(says('At noon. <idle/>'));
  say(room, 'And the train?');
  turn.onEvent(answered);
  await reads();
  turn.onEvent(says('\n\nAt'));
  await restart();
  const again = await next();
  expect(again.text).toContain('No answer of mine to #3 was posted');
  await again.end('At seven.');
  expect(answers(room).map(({ body }) => body)).toEqual(['At noon.', 'At seven.']);
});
