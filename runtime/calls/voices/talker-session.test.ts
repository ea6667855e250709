import { expect, test, vi } from 'vitest';
import type { MessageMeta } from '../../../common/records/message.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { talkerEngine } from './talker-session.ts';
import type { VoiceEvents } from './voice-engine.ts';

async function talker() {
  const { services, mara, chat, say } = await testCompany();
  const chatId = chat([mara]);
  const told: unknown[][] = [];
  const events = new Proxy({} as VoiceEvents, {
    get: (_, name: string) => (name === 'then' ? undefined : (...facts: unknown[]) => void told.push([name, ...facts])),
  });
  const voice = { cut: vi.fn(), spokenOver: vi.fn(), note: vi.fn() };
  const engine = talkerEngine({ services, chatId, callId: 'c1', talker: () => voice });
  const { session } = await engine({ instructions: '' }, events);
  useFakeTimers();
  return {
    session,
    told,
    mara,
    voice,
    say: (body: string, call: MessageMeta['call'], authorId?: string) =>
      say(chatId, body, { silent: true, deliver: false, meta: { call }, ...(authorId && { authorId }) }).id,
  };
}

test('the free voice tells what the person said, and of an answer what a device read out', async () => {
  const { session, told, mara, say } = await talker();
  say('In another call.', { id: 'c2' });
  const question = say('When do we meet?', { id: 'c1' });
  const answer = say('At nine, as always.', { id: 'c1', voice: 'talker' }, mara);
  expect(told.splice(0)).toEqual([['heard', 'When do we meet?', question]]);

  session.reading?.(answer, true);
  vi.advanceTimersByTime(2000);
  session.reading?.(answer, false, 8);
  vi.advanceTimersByTime(60_000);
  const said = ['said', 'At nine, as always.', { by: mara, heardChars: 8 }];
  expect(told.splice(0)).toEqual([
    ['answerStarted', { by: mara }],
    ...[2, 19, 19].map((heardChars) => ['answerDelta', { text: 'At nine, as always.', heardChars }]),
    said,
    ['answerDone'],
  ]);

  say('Nobody reads this.', { id: 'c1', voice: 'talker' }, mara);
  vi.advanceTimersByTime(10_000);
  expect(told.splice(0)).toEqual([['said', 'Nobody reads this.', { by: mara, unheard: true }]]);
  session.reading?.(say('Bye.', { id: 'c1', voice: 'talker' }, mara), true);
  say('One more thing.', { id: 'c1', voice: 'talker' }, mara);
  session.close();
  session.close();
  say('Hello?', { id: 'c1' });
  const unread = ['said', 'One more thing.', { by: mara, unheard: true }];
  expect(told.filter(([name]) => name !== 'answerDelta')).toEqual([
    ['answerStarted', { by: mara }],
    ['said', 'Bye.', { by: mara }],
    ['answerDone'],
    unread,
    ['closed'],
  ]);
});

test('a device that vanishes while it reads a line holds nobody up, and its line counts as unheard', async () => {
  const { session, told, mara, say } = await talker();
  const others = say('Said before.', { id: 'c2', voice: 'talker' }, mara);
  session.reading?.(others, false, 3);
  const answer = say('At nine.', { id: 'c1', voice: 'talker' }, mara);
  session.reading?.(answer, true);
  vi.advanceTimersByTime(30_000);
  expect(told.filter(([name]) => name !== 'answerDelta')).toEqual([
    ['answerStarted', { by: mara }],
    ['answerDone'],
    ['said', 'At nine.', { by: mara, unheard: true }],
  ]);
});

test('what the free voice is told goes to its model, but for lines that it reads anyway', async () => {
  const { session, voice, mara, say } = await talker();
  say('The bill is paid.', { id: 'c1' }, mara);
  session.tell('The bill is paid.');
  expect(voice.note).not.toHaveBeenCalled();
  session.tell('They said "yes".');
  session.setQuiet(true);
  session.redirect('Be brief.');
  expect(voice.note.mock.calls).toEqual([
    [`Something to tell the person now, in my own words, short: "They said 'yes'."`, { say: true }],
    [expect.stringMatching(/^From now on: Speak only when addressed/), { key: 'quiet' }],
    [expect.stringMatching(/earlier ones: Be brief\. Speak only when addressed/), { key: 'redirect' }],
  ]);
});
