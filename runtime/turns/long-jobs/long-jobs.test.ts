import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { companyOfMinds, type Mind } from './play-job.test-support.ts';

interface Job {
  /** The person says this to all whose minds are given, in one chat. */
  order: string;
  minds: Record<string, Mind>;
  days: number;
  /** Whether a request to the model, by its number, fails. */
  fails?(request: number): boolean;
}

async function begin({ order, minds, fails }: Job) {
  const company = await companyOfMinds(minds, fails);
  const agentIds = company.services.agents.list().flatMap(({ id, name }) => (minds[name] ? id : []));
  const room = company.chat(agentIds);
  company.say(room, order);
  return { ...company, room };
}

/** Words that no other number has. */
function wordsFor(nth: number, count = 8): string {
  const word = (number: number) => [...String(number)].map((digit) => `${'bdfgklmnpr'[Number(digit)]}a`).join('');
  return Array.from({ length: count }, (_, at) => word(1000 + nth * count + at)).join(' ');
}

/** Goes on with its steps where the last turn ended. */
function goingOn(steps: number, step: (nth: number) => [[tool: string, args: JsonObject], last: string]): Mind {
  let done = 0;
  return function* () {
    while (done < steps) yield step(done++)[0];
    return `${step(0)[1]} <idle/>`;
  };
}

test.each<[job: string, last: string, Job]>([
  [
    'a novel of 40 chapters, one a day',
    'The novel is done.',
    {
      order: 'Write a novel, a chapter a day',
      days: 50,
      minds: {
        *Ben({ nth }) {
          yield ['files.write', { path: `${nth}.md`, content: wordsFor(nth, 200) }];
          if (nth === 39) return 'The novel is done. <idle/>';
          yield ['tasks.remind', { text: 'The next chapter', at: 'P1D' }];
          return '<idle/>';
        },
      },
    },
  ],
  [
    'films that are rendered over night, looked after every 15 minutes,',
    'The films are done.',
    {
      order: 'Tell me when the films are rendered',
      days: 1,
      minds: {
        *Ben({ hours }) {
          if (hours > 8) return 'The films are done. <idle/>';
          yield ['tasks.remind', { text: 'Are the films rendered?', at: 'PT15M' }];
          return 'Not yet <idle/>';
        },
      },
    },
  ],
  [
    'a daily briefing that notes the next day itself',
    'Day 29:',
    {
      order: 'Brief me every morning',
      days: 30,
      minds: {
        *Ben({ nth }) {
          yield ['tasks.remind', { text: 'Brief Dana', at: 'P1D' }];
          return `Day ${nth}: ${wordsFor(nth)} <idle/>`;
        },
      },
    },
  ],
  [
    'a daily reminder in the same words that notes the next day itself',
    'That was the last pill.',
    {
      order: 'Remind me of my pill every morning',
      days: 30,
      minds: {
        *Ben({ nth }) {
          if (nth === 25) return 'That was the last pill. <idle/>';
          yield ['tasks.remind', { text: 'The pill', at: 'P1D' }];
          return 'Please take your pill! <idle/>';
        },
      },
    },
  ],
  [
    'a build that is waited for with `sleep`',
    'The build is there.',
    {
      order: 'Tell me when the build is there',
      days: 1,
      minds: {
        *Ben() {
          for (let looks = 0; looks < 20; looks++) yield ['shell.exec', { command: `sleep 2; test ${looks} -eq 19` }];
          return 'The build is there. <idle/>';
        },
      },
    },
  ],
  [
    '300 edits with tests between',
    'All is renamed.',
    {
      order: 'Rename it everywhere, and run the tests now and then',
      days: 1,
      minds: {
        Ben: goingOn(300, (nth) => [
          nth % 10 === 0
            ? ['shell.exec', { command: 'test -f a.md' }]
            : ['files.write', { path: 'a.md', content: `Name ${nth}` }],
          'All is renamed.',
        ]),
      },
    },
  ],
  [
    'reading 200 letters, while the provider fails now and then,',
    'All are read.',
    {
      order: 'Read all letters',
      days: 2,
      fails: (request) => request % 17 === 0,
      minds: { Ben: goingOn(200, (nth) => [['files.search', { query: `Letter ${nth}` }], 'All are read.']) },
    },
  ],
])('%s comes to its end', async (_, last, job) => {
  const { play, answers, room, notices } = await begin(job);
  const isDone = () => answers(room).some(({ body }) => body.includes(last));
  await play(job.days, isDone);
  expect([isDone(), notices.filter(({ kind }) => kind === 'blocker')]).toEqual([true, []]);
});

const parcel: Job = {
  order: 'Tell me when the parcel has come',
  days: 30,
  minds: {
    *Ben() {
      yield ['tasks.remind', { text: 'Has the parcel come?', at: 'PT1H' }];
      return 'Not yet <idle/>';
    },
  },
};

test.each<[job: string, most: number, told: string, Job]>([
  ['looks for a parcel that never comes', 54, 'Should Ben go on looking?', parcel],
  [
    'the same failing call again and again',
    5,
    'Ben could not finish its work',
    {
      order: 'Read the plan',
      days: 5,
      minds: {
        *Ben() {
          for (;;) yield ['files.read', { path: 'gone.md' }];
        },
      },
    },
  ],
  [
    'waiting with `sleep` for a build that never comes',
    60,
    'Ben could not finish its work',
    {
      order: 'Tell me when the build is there',
      days: 2,
      minds: {
        *Ben() {
          for (;;) yield ['shell.exec', { command: 'sleep 2; test -f app.txt' }];
        },
      },
    },
  ],
  [
    'edits without end in one answer',
    440,
    'Ben could not finish its work',
    {
      order: 'Polish the text',
      days: 2,
      minds: {
        *Ben({ nth }) {
          for (let edit = 0; ; edit++) yield ['files.write', { path: 'a.md', content: `Version ${nth}.${edit}` }];
        },
      },
    },
  ],
  [
    'reading without end, while the provider fails now and then,',
    560,
    'Ben could not finish its work',
    {
      order: 'Read all letters',
      days: 5,
      fails: (request) => request % 17 === 0,
      minds: {
        *Ben({ nth }) {
          for (let read = 0; ; read++) yield ['files.search', { query: `Letter ${nth}.${read}` }];
        },
      },
    },
  ],
  [
    'a provider that fails after each paid step',
    40,
    'Ben could not finish its work',
    {
      order: 'Note it',
      days: 5,
      fails: (request) => request % 2 === 0,
      minds: {
        *Ben() {
          for (;;) yield ['files.write', { path: 'a.md', content: 'Hello' }];
        },
      },
    },
  ],
  [
    'a routine every ten minutes that nobody asked for',
    65,
    'Ben takes a rest',
    {
      order: 'Remind yourself to look after the shop',
      days: 1,
      minds: {
        *Ben({ nth }) {
          if (nth === 0) yield ['tasks.remind', { text: 'The shop', at: 'PT1H' }];
          if (nth === 1) yield ['tasks.remind', { text: 'Anything new?', repeat: { every: '10m' } }];
          return '<idle/>';
        },
      },
    },
  ],
  [
    'two agents that rewrite a file before each answer',
    260,
    ' takes a rest',
    {
      order: 'Write the text together',
      days: 5,
      minds: {
        *Ben({ nth }) {
          yield ['files.write', { path: 'a.md', content: `Version ${nth}` }];
          return `@Ida I have written version ${nth}, what do you think?`;
        },
        *Ida({ nth }) {
          yield ['files.write', { path: 'a.md', content: `My version ${nth}` }];
          return `@Ben Now it is my version ${nth}, what do you think?`;
        },
      },
    },
  ],
])('%s stops after %i requests at most, and the person is told', async (_, most, told, job) => {
  const company = await begin(job);
  const requests = await company.play(job.days);
  expect(requests).toBeLessThanOrEqual(most);
  expect(company.notices.map(({ title }) => title)).toContainEqual(expect.stringContaining(told));
  expect(await company.play(2)).toBe(0);
});

test('a to-do that cannot be done is tried for some days, and then the person decides', async () => {
  const { services, ben, notices, play } = await companyOfMinds({
    *Ben({ nth, text }) {
      yield ['tasks.update', { id: / (\d+\.\d+\.\d+) /.exec(text)?.[1] ?? '', notes: [{ new: `Tried ${nth} times` }] }];
      return '<idle/>';
    },
  });
  services.tasks.create({ title: 'Square the circle', assigneeId: ben, createdBy: humanId });
  expect(await play(10)).toBeLessThanOrEqual(16);
  expect(notices).toMatchObject([{ body: expect.stringContaining('gets no further') }]);
  expect(await play(2)).toBe(0);
});

test('once a person has said so, an agent looks on at the pace that it asked about', async () => {
  const { play, notices, say, room, ...company } = await begin(parcel);
  const questions = () => notices.filter(({ title }) => title === 'Should Ben go on looking?');
  await play(15);
  expect(company.services.chats.messages(room).at(-2)?.body).toMatch(/^Ben has stopped looking: .* once a day\.$/);
  say(room, 'Yes, go on');
  const requests = await play(30);
  expect([requests >= 58 && requests <= 64, questions().length]).toEqual([true, 1]);
});
