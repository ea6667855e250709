import { expect, test } from 'vitest';
import { type TestCompany, testCompany } from '../../../../tests/support/test-company.ts';
import type { NewRunItem } from '../../../turns/journal/run-service.ts';
import type { NewLine } from '../../chats/lines/send-line.ts';

const goOn = 'They go on once a person writes here.';
const pingPongNote = `Agent replies paused: back-and-forth without work in between. ${goOn}`;

/** Posts lines of the authors in turn, and gives for each "w" when it woke an agent and "-" when not. */
function exchange(
  { services, say }: TestCompany,
  chat: string,
  authors: string[],
  count: number,
  more: Partial<NewLine> = {},
): string {
  const agentIds = services.agents.list().map(({ id }) => id);
  return Array.from({ length: count }, (_, turn) => {
    for (const id of agentIds) services.wakes.cancelKey(id, `chat:${chat}`);
    say(chat, 'And you?', { authorId: authors[turn % authors.length], ...more });
    return agentIds.some((id) => services.wakes.hasKey(id, `chat:${chat}`)) ? 'w' : '-';
  }).join('');
}

function notes({ services }: TestCompany, chat: string): string[] {
  return services.chats.messages(chat).flatMap(({ kind, body }) => (kind === 'status' ? body : []));
}

test('the eighth line of a ping-pong pauses the chat once and asks the lead; the person lifts the pause', async () => {
  const company = await testCompany();
  const { services, chat, say, mara, ben, ida } = company;
  const room = chat([mara, ben, ida]);
  expect(exchange(company, room, [ben, ida], 10)).toBe('wwwwwww---');
  expect(notes(company, room)).toEqual([pingPongNote]);
  expect(services.wakes.list(mara)).toMatchObject([
    { reason: 'review', note: expect.stringMatching(/^Ben and Ida answered each other/) },
  ]);

  say(room, 'Carry on');
  expect(exchange(company, room, [ben, ida], 2)).toBe('ww');
});

test('a round of three stops after twelve changes of speaker; a task line starts the count anew', async () => {
  const company = await testCompany();
  const { services, chat, ben, ida, theo } = company;
  const room = chat([ben, ida, theo]);
  expect(exchange(company, room, [ben, ida, theo], 13)).toBe('wwwwwwwwwwww-');
  services.chats.status(room, { type: 'task_done', text: 'Done' });
  expect(exchange(company, room, [ben], 1)).toBe('w');
});

test('what brought something new is no turn of a ping-pong, all else is, and twenty lines a minute are the limit', async () => {
  const company = await testCompany();
  const { services, chat, ben, ida } = company;
  const runWith = (...items: NewRunItem[]) => {
    const { id } = services.runs.start({ agentId: ben, trigger: 'message' });
    for (const item of items) services.runs.item(id, item);
    return id;
  };
  const call = (name: string, args: object, ok = true): NewRunItem[] => [
    { kind: 'tool_call', name, data: { callId: name, own: true, args } },
    { kind: 'tool_result', data: { callId: name, ok } },
  ];
  const file = { file_path: 'a.md', content: 'Hello' };
  const worked = runWith(...call('Write', file));
  const failed = runWith(...call('Read', {}), ...call('Bash', { command: 'make' }, false));
  const rewritten = runWith(...call('Write', { ...file, content: 'Hello again' }));
  const again = runWith(...call('Write', file));
  const pair = [ben, ida];
  expect(exchange(company, chat(pair), pair, 9, { runId: failed })).toBe('wwwwwww--');
  expect(exchange(company, chat(pair), pair, 9, { mentions: pair })).toBe('wwwwwww--');

  const room = chat(pair);
  expect(exchange(company, room, pair, 10, { runId: worked })).toBe('w'.repeat(10));
  expect(exchange(company, room, pair, 12, { runId: worked })).toBe(`${'w'.repeat(10)}--`);
  expect(notes(company, room)).toEqual([`Agent replies paused: message rate limit. ${goOn}`]);
  services.clock.advance(61_000);
  expect(exchange(company, room, pair, 1)).toBe('w');
  expect(exchange(company, chat(pair), pair, 9, { runId: rewritten })).toBe('w'.repeat(9));
  expect(exchange(company, chat(pair), pair, 9, { runId: again })).toBe('wwwwwww--');
});

test('an outside contact may write ten lines a minute', async () => {
  const company = await testCompany();
  const room = company.chat([company.ben]);
  expect(exchange(company, room, ['ext:tg:1:Kim'], 12, { authorKind: 'external' })).toBe(`${'w'.repeat(10)}--`);
});

test("the sixth important line in ten minutes counts as normal, a colleague's across chats, never the owner's", async () => {
  const company = await testCompany();
  const { services, chat, say, ben, ann } = company;
  const room = chat([ben], { people: [ann] });
  const shout = (authorId: string, count: number, where = room) =>
    Array.from({ length: count }, () => say(where, 'Now!', { authorId, priority: 'important' }))
      .map(({ id }) => services.chats.message(id)?.priority[0])
      .join('');

  expect(shout('human', 7)).toBe('iiiiiii');
  expect(shout(ben, 7)).toBe('iiiiinn');
  expect(notes(company, room)).toEqual([
    'Important messages from Ben count as normal for now: more than 5 in 10 minutes',
  ]);
  expect(shout(ben, 1, chat([ben]))).toBe('i');
  expect(shout(ann, 5) + shout(ann, 1, chat([ben], { people: [ann] }))).toBe('iiiiin');
  services.clock.advance(600_001);
  expect(shout(ben, 1)).toBe('i');
});
