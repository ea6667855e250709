import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { NewLine } from '../../org/chats/lines/send-line.ts';
import { companyOfMinds, type Mind } from './play-job.test-support.ts';

/** A chat of the person's with those whose minds are given, and the chats between two agents. */
interface Places {
  room: string;
  bensWithIda: string;
  idasWithTheo: string;
}

interface Talk {
  minds(at: Places): Record<string, Mind>;
  /** Who is in the room; by default all with a mind. */
  room?: string[];
  /** Said there at the beginning of each day. */
  order: string;
  days: number;
  by?: Partial<NewLine>;
}

async function begin({ minds, room }: Talk) {
  const at: Places = { room: '', bensWithIda: '', idasWithTheo: '' };
  const thoughts = minds(at);
  const company = await companyOfMinds(thoughts);
  const { services, ben, ida, theo, chat } = company;
  const isIn = (name: string) => (room ?? Object.keys(thoughts)).includes(name);
  at.room = chat(services.agents.list().flatMap(({ id, name }) => (isIn(name) ? id : [])));
  at.bensWithIda = openDirectChat(services, ben, ida);
  at.idasWithTheo = openDirectChat(services, ida, theo);
  return { ...company, at };
}

async function playDays(company: Awaited<ReturnType<typeof begin>>, { order, days, by }: Talk): Promise<number> {
  let requests = 0;
  for (let day = 0; day < days; day++) {
    company.say(company.at.room, order, by);
    requests += await company.play(1);
  }
  return requests;
}

const to = (chatId: string, text: string) => `<chat to="${chatId}">${text}</chat> <idle/>`;

/** An agent that only talks. */
const talker = (answer: (text: string) => string): Mind =>
  function* ({ text }) {
    yield* [];
    return answer(text);
  };

const asksIda = (at: Places) =>
  talker((text) => {
    if (text.includes('Ask Ida')) return `${to(at.room, 'I ask her')} ${to(at.bensWithIda, 'How are the plants?')}`;
    return text.includes('fine') ? to(at.room, 'She says: fine') : '<idle/>';
  });

const asked: Talk = {
  order: 'Ask Ida how the plants are',
  days: 10,
  room: ['Ben'],
  minds: (at) => ({ Ben: asksIda(at), Ida: talker(() => 'It is fine <idle/>') }),
};

const throughIda: Talk = {
  ...asked,
  minds: (at) => ({
    Ben: asksIda(at),
    Ida: talker((text) => {
      if (text.includes('plants?')) return to(at.idasWithTheo, 'How are they?');
      return text.includes('fine') ? to(at.bensWithIda, 'They are fine') : '<idle/>';
    }),
    Theo: talker(() => 'It is fine <idle/>'),
  }),
};

type Call = [tool: string, args: JsonObject];

/** They write in the room one after the other, each to the next: `times` lines, or without end. */
function inTurns(
  at: Places,
  names: string[],
  { times = Infinity, work }: { times?: number; work?(nth: number): Call[] },
) {
  let lines = 0;
  const mind = (name: string): Mind =>
    function* () {
      const next = names[(names.indexOf(name) + 1) % names.length];
      const nth = ++lines;
      for (const call of work?.(nth) ?? []) yield call;
      if (nth > times) return '<idle/>';
      return to(at.room, nth < times ? `@${next} That is ${nth}. And you?` : 'We are done');
    };
  return Object.fromEntries(names.map((name) => [name, mind(name)]));
}

const write = (path: string, content: string): Call => ['files.write', { path, content }];

test.each<[string, Talk, said: string, times: number]>([
  ['asked every day to ask a colleague', asked, 'She says: fine', 10],
  [
    'asked so by somebody outside',
    { ...asked, by: { authorId: 'ext:tg:1:Kim', authorKind: 'external' } },
    'It is fine',
    10,
  ],
  [
    "asked so by the person's routine",
    { ...asked, by: { meta: { via: 'schedule', scheduleId: 'sch_1' } } },
    'She says: fine',
    10,
  ],
  ['asked so, who has to ask another one', throughIda, 'She says: fine', 10],
  [
    'a writer with a reviewer, and a new version each time',
    {
      order: '@Ben Write the poem with Ida',
      days: 1,
      minds: (at) =>
        inTurns(at, ['Ben', 'Ida'], {
          times: 24,
          work: (nth) => (nth % 2 ? [write('poem.md', `Version ${nth}`)] : []),
        }),
    },
    'We are done',
    1,
  ],
  [
    'chess with the board in a file',
    {
      order: '@Ben Play chess with Ida',
      days: 1,
      minds: (at) =>
        inTurns(at, ['Ben', 'Ida'], { times: 50, work: (nth) => [write('board.md', `Move ${nth + 100}`)] }),
    },
    'We are done',
    1,
  ],
  [
    'four who decide by talking',
    {
      order: '@Ben Which colour?',
      days: 1,
      minds: (at) => inTurns(at, ['Ben', 'Ida', 'Theo', 'Mara'], { times: 20 }),
    },
    'We are done',
    1,
  ],
])('%s: comes to its end', async (_, talk, said, times) => {
  const company = await begin(talk);
  await playDays(company, talk);
  const { chats } = company.services;
  const lines = [company.at.room, company.at.bensWithIda].flatMap((id) => chats.messages(id));
  expect(lines.filter(({ body }) => body === said)).toHaveLength(times);
});

test.each<[string, most: number, told: string, Talk]>([
  [
    'two who only answer each other',
    8,
    'Ben and Ida: replies paused',
    { order: '@Ben Say hello to Ida', days: 1, minds: (at) => inTurns(at, ['Ben', 'Ida'], {}) },
  ],
  [
    'two of whom an outside agent wants something every day',
    30,
    'Ben and Ida: replies paused',
    { ...asked, order: '@Ben Ask Ida how the plants are', by: { authorId: 'ext:api:k1:Bot', authorKind: 'external' } },
  ],
  [
    'three who only talk, though their lead is asked to settle it',
    28,
    'Ben, Ida and Mara: replies paused',
    { order: '@Ben What is beauty?', days: 1, minds: (at) => inTurns(at, ['Ben', 'Ida', 'Mara'], {}) },
  ],
  [
    'two who put the same words into a file each time',
    20,
    'Ida and Ben: replies paused',
    {
      order: '@Ben Write the poem with Ida',
      days: 1,
      minds: (at) => inTurns(at, ['Ben', 'Ida'], { work: (nth) => [write('a.md', nth % 2 ? 'Yes' : 'No')] }),
    },
  ],
])('%s stop after %i requests at most, and the person is told', async (_, most, told, talk) => {
  const company = await begin(talk);
  expect(await playDays(company, talk)).toBeLessThanOrEqual(most);
  expect(company.notices.map(({ title }) => title)).toContain(told);
  expect(await company.play(2)).toBe(0);
});
