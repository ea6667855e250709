import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { aPart } from '../../splits/splits.test-support.ts';

type Company = Awaited<ReturnType<typeof testTurns>> & { room: string };

const error = { code: 'internal', message: 'Broken.' } as const;

/** What Ben has begun in the chat, by what it then comes up again, and what his next turn hears. */
const triggers: Record<string, [begin: (company: Company) => unknown, go: (company: Company) => unknown, RegExp]> = {
  'a reminder is due': [
    ({ services, ben, room }) =>
      services.scheduler.create({
        kind: 'reminder',
        ownerId: ben,
        conversationId: room,
        title: 'Plants',
        payload: { note: 'Water the plants' },
        spec: { at: services.clock.now() + minuteMs },
      }),
    ({ pass }) => pass(minuteMs),
    /Water the plants/,
  ],
  'a turn that was cut off goes on after a restart': [
    async ({ services, say, room, next }) => {
      say(room, 'Plan the trip');
      await next();
      services.turns.runner.live.clear();
    },
    ({ crash }) => crash(),
    /My last turn was cut off/,
  ],
  'a failed turn is tried again': [
    async ({ say, room, next }) => {
      say(room, 'Plan the trip');
      await (await next()).end({ stop: 'error', error });
    },
    ({ pass }) => pass(5 * minuteMs),
    /My last turn failed/,
  ],
  'a step is allowed late': [
    async ({ services, say, room, next }) => {
      services.settings.update({ security: { mode: 'secure' } });
      say(room, 'Clean up');
      const turn = await next();
      const step = turn.callTool('shell.exec', { command: 'make clean' }, 'c1');
      await expect.poll(() => services.security.requests()).toHaveLength(1);
      services.security.endWaits(turn.runId);
      await step;
      await turn.end('I wait for your yes. <idle/>');
    },
    ({ services }) => services.security.answer(services.security.requests()[0]?.id ?? '', 'once'),
    /make clean/,
  ],
  'split work comes back': [
    async ({ services, say, room, next, ben }) => {
      say(room, 'Plan the trip');
      const { runId, end } = await next();
      const caller = { agentId: ben, runId, thread: 'main', conversationId: room };
      services.splits.create(caller, { goal: 'The trip', parts: [aPart('the train')] });
      await end('I am on it. <idle/>');
    },
    async ({ next }) => (await next()).end('The train leaves at nine.'),
    /The train leaves at nine/,
  ],
};

const ways: Record<string, (company: Company) => unknown> = {
  'the chat is deleted': ({ services, room }) => services.chats.remove(room),
  'the agent is taken out of it': ({ services, room, ben }) =>
    services.chats.setMembers(room, { remove: [ben] }, humanId),
};

const cases = Object.keys(triggers).flatMap((trigger) => Object.keys(ways).map((way) => [trigger, way] as const));

test.each(cases)('%s after %s: the agent hears of it once at most, and answers others', async (trigger, way) => {
  const company = await testTurns();
  const { services, chat, say, attempts, answers, ben } = company;
  const all = { ...company, room: chat([ben]) };
  const [begin, go, heard] = triggers[trigger]!;
  await begin(all);
  await ways[way]!(all);
  await settled();
  await go(all);
  await settled();
  const turns: string[] = [];
  while (attempts.length > 0 && turns.length < 9) {
    const turn = attempts.shift()!;
    turns.push(turn.text);
    if (trigger === 'a step is allowed late') {
      const done = await turn.callTool('shell.exec', { command: 'make clean' }, 'c2');
      expect(JSON.stringify(done.content)).toContain('exit');
    }
    await turn.end('Done. <idle/>');
  }
  // What it had begun there ends with its place in the chat.
  const isOver = ['split work comes back', 'a failed turn is tried again'].includes(trigger);
  expect(turns).toEqual(isOver ? [] : [expect.stringMatching(heard)]);

  const other = chat([ben]);
  say(other, 'Are you there?');
  await settled();
  await attempts.shift()?.end('Yes. <idle/>');
  expect(answers(other).map(({ body }) => body)).toEqual(['Yes.']);
  expect([attempts, services.wakes.list(ben)]).toEqual([[], []]);
});
