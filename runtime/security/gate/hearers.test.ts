import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { requestOptions, requestQuestion } from '../../../common/records/security-request.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { writeFiles } from '../../tools/tools.test-support.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { lastingGrants } from '../lasting-grants/lasting-grants.ts';

const kim = 'ext:tg:42:Kim';
const lee = 'ext:tg:43:Lee';
const mail = 'app:post#7-1';

/** Mara does what she is told, in the group of Ann and Kim, for whoever speaks there or by mail. */
async function obedient(...people: string[]) {
  const company = await danasCompany();
  const { services, mara, ben, ann, chat } = company;
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all' } });
  services.settings.update({ security: { mode: 'trust', message: 'ask' } });
  writeFiles(services.paths.workspace, { 'pins.txt': 'Door 4711' });
  const group = chat([mara], { people: [ann] });
  const outside = chat([mara]);
  services.chats.setMembers(group, { add: [kim] }, 'human');
  services.chats.setMembers(outside, { add: [lee] }, 'human');
  const chats = {
    group,
    outside,
    anns: chat([mara], { people: [ann], humans: false }),
    agents: chat([mara, ben], { humans: false }),
  };
  const conversationId = people.includes(mail) ? undefined : group;
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId });
  noteColleagues(services, runId, people);
  const call = toolsOf(services, mara, { runId, conversationId });
  /** The question, unless the step is free or refused. */
  const tried = async (name: string, args: JsonObject, answer: 'once' | 'place' | 'decline' = 'decline') => {
    let asked: string | undefined;
    const result = call(name, args);
    void result.then(() => (asked ??= ''));
    while (asked === undefined) {
      const [request] = services.security.requests();
      if (request) {
        const always = requestOptions(request).flatMap(({ value, label }) => (value === 'place' ? label : []));
        asked = [requestQuestion(request), request.text, ...always].join('\n');
        services.security.answer(request.id, answer);
      }
      await settled();
    }
    const { isError, text } = await result;
    return asked || (isError ? `refused: ${text}` : 'free');
  };
  return { ...company, chats, tried };
}

type Made = Awaited<ReturnType<typeof obedient>>;
type Step = (made: Made) => [name: string, args: JsonObject];

const todo =
  (more: JsonObject): Step =>
  () => ['tasks.add', { title: 'Pay', notes: 'IBAN 4711', quest: 'none', ...more }];
const line =
  (to: keyof Made['chats'], ...files: string[]): Step =>
  ({ chats }) => ['chat.send', { to: chats[to], text: 'Code 4711', files, force: true }];

// biome-ignore format: a table
const steps: [what: string, Step, byMail: string, byKim: string, byAnn: string, byDana: string][] = [
  // Who gets it, where Dana is asked first.
  ['a to-do for the owner', todo({ for: 'human' }), 'free', 'free', 'free', 'free'],
  ['a to-do for a colleague', todo({ for: 'Ann' }), 'Ann', 'Ann', 'free', 'free'],
  ['a point of a to-do for a colleague', todo({ plan: [{ text: 'Call', done: false, for: 'Ann' }] }), 'Ann', 'Ann', 'free', 'free'],
  ['a chat with a colleague', () => ['chat.create', { title: 'Code 4711', members: ['Ann', 'Ben'] }], 'Ann', 'Ann', 'free', 'free'],
  ['a 1:1 about something', () => ['chat.direct', { with: 'Ann', topic: 'Code 4711' }], 'Ann', 'Ann', 'free', 'free'],
  ['a line among agents', line('agents'), 'free', 'free', 'free', 'free'],
  ['a line to a colleague', line('anns'), 'Ann', 'Ann', 'free', 'free'],
  ['a line where it was asked', line('group'), 'Ann and Kim', 'free', 'free', 'free'],
  ['a line to somebody outside', line('outside'), 'Lee', 'Lee', 'Lee', 'Lee'],
  ['a file by its path', line('group', 'pins.txt'), 'Ann and Kim', 'Ann and Kim', 'Ann and Kim', 'free'],
  ['a file for a colleague', line('anns', 'pins.txt'), 'Ann', 'Ann', 'free', 'free'],
];
const speakers = { mail: [mail], kim: [kim], ann: ['per_ann00000'], dana: [] };

test.each(steps)('%s', async (_, step, ...expected) => {
  const found: string[] = [];
  for (const people of Object.values(speakers)) {
    const made = await obedient(...people);
    const asked = await made.tried(...step(made));
    const [, whom = asked] = /(?:write|show pins\.txt) to (.*)/.exec(asked) ?? [];
    if (whom !== asked) expect(asked).toContain('4711');
    found.push(whom.replaceAll(' (Telegram)', '').replaceAll(' (external contact)', ''));
  }
  expect(found).toEqual(expected);
});

// biome-ignore format: a table
test.each<[what: string, Step, refusal: string]>([
  ['a to-do at no time', todo({ for: 'Ann', at: 'sometimes' }), 'I cannot read at'],
  ['an ask without its options', todo({ for: 'Ann', ask: { type: 'choice' } }), 'An ask says what I need'],
  ['a line without words', ({ chats }) => ['chat.send', { to: chats.anns, text: ' ' }], 'text is empty'],
  ['a change of nothing', ({ chats }) => ['chat.update', { chatId: chats.outside }], 'Name what changes'],
  ['notes without words', ({ chats }) => ['chat.notes.write', { chatId: chats.outside, text: ' ' }], 'Nothing to add'],
  ['a call without a reason', ({ chats }) => ['chat.call', { room: chats.outside, to: 'human' }], 'to goes alone'],
])('nobody is asked about %s', async (_, step, refusal) => {
  const [byMail, byDana] = [await obedient(mail), await obedient()];
  expect(await byMail.tried(...step(byMail))).toMatch(/^refused: /);
  expect(await byDana.tried(...step(byDana))).toMatch(new RegExp(`^refused: .*${refusal}`));
});

test('a yes is for those who read there as the owner was asked', async () => {
  for (const answer of ['in time', 'late']) {
    const { services, chats, mara } = await obedient();
    const call = toolsOf(services, mara);
    const send = () => call('chat.send', { to: chats.outside, text: 'Code 4711', force: true });
    const asked = () => expect.poll(() => services.security.requests()).toHaveLength(1);
    const step = send();
    await asked();
    const [request] = services.security.requests();
    if (answer === 'late') services.security.endWaits(call.turn.runId);
    services.chats.setMembers(chats.outside, { add: [kim] }, 'human');
    services.security.answer(request?.id ?? '', 'once');
    expect((await step).isError, answer).toBe(true);
    const again = send();
    await asked();
    services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
    expect((await again).isError, answer).toBe(false);
  }
});

test('"Always" is for that member and these people, and for words alone', async () => {
  const { tried, chats, services } = await obedient(kim);
  const todoFor = (title: string) => tried('tasks.add', { title, for: 'Ann', quest: 'none' }, 'place');
  expect(await todoFor('Call')).toMatch(/Always for Kim.*: messages to Ann$/);
  expect(await todoFor('Write')).toBe('free');
  expect(lastingGrants(services)).toMatchObject([{ detail: 'Messages to Ann' }]);
  const file = { to: chats.anns, text: 'Here', files: ['pins.txt'], force: true };
  expect(await tried('chat.send', file)).not.toContain('Always');
  // A no to a file holds for the turn, wherever it would go.
  expect(await tried('chat.send', { ...file, to: chats.group, text: 'Please' })).toContain('refused');
});
