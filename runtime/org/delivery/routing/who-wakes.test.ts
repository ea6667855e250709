import { expect, test } from 'vitest';
import { lineLevels, messageLevels, storedLevel } from '../../../../common/chats/line-levels.ts';
import type { ChatSettings } from '../../../../common/records/conversation.ts';
import type { Task } from '../../../../common/records/task.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { type TestCompany, testCompany } from '../../../../tests/support/test-company.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { openDirectChat } from '../../chats/direct/open-direct-chat.ts';
import type { NewLine } from '../../chats/lines/send-line.ts';
import { addressedSeqs } from '../addressed-marks.ts';
import { setReplyMode } from '../set-reply-mode.ts';
import { besideUnaddressed } from './place-unaddressed.ts';

type Name = 'mara' | 'ben' | 'ida' | 'theo';
type Line = Omit<Partial<NewLine>, 'authorId'> & { by?: Name | 'ann' | 'bot' | 'contact' };

interface Case {
  agents?: Name[];
  owner?: false;
  modes?: Partial<Record<Name, 'all' | 'mentions' | 'events'>>;
  /** The line answers an earlier one of this agent. */
  answers?: Name;
  line: Line;
  /** For each agent: its wakes, what its running turn is told, and whether the line counts as addressed to it. */
  expected: Partial<Record<Name, string>>;
}

const bot = 'ext:api:0123456789:Scout';
const contact = 'ext:tg:42:Kim';
const important = { priority: 'important' } as const;
const trusted = { meta: { bridge: { trusted: true } } };

/** What becomes of a line to the only agent of a chat, by when its level reaches that. A silent one alone wakes nobody. */
const reached = { 'at once': 'wake urgent addressed', 'next step': 'wake steer addressed', idle: 'wake addressed' };
const ofEachLevel = messageLevels.map((level): [string, Case] => {
  const ben = level === 'silent' ? 'quiet' : reached[lineLevels[level].reaches];
  return [`a person's line that is ${level}`, { agents: ['ben'], line: storedLevel(level), expected: { ben } }];
});

// Mara manages Ben and Ida, and leads; Theo reports to nobody here.
// biome-ignore format: a table
const cases: Record<string, Case> = {
  'reports sleep while their manager is in the chat': { line: {}, expected: { mara: 'wake nudge hear steer', ben: 'hear', ida: 'hear' } },
  'every top agent wakes': { agents: ['mara', 'ben', 'theo'], line: {}, expected: { mara: 'wake nudge hear steer', ben: 'hear', theo: 'wake hear steer' } },
  'without their manager the reports wake': { agents: ['ben', 'ida'], line: {}, expected: { ben: 'wake nudge hear steer', ida: 'wake hear steer' } },
  '"all" wakes a report, "mentions" does not even hear': { modes: { ben: 'all', ida: 'mentions' }, line: {}, expected: { mara: 'wake nudge hear steer', ben: 'wake hear steer' } },
  'a lead on the old word for "mentions" is only nudged': { modes: { mara: 'events' }, line: {}, expected: { mara: 'nudge', ben: 'hear', ida: 'hear' } },
  'a mention wakes only the named': { modes: { ben: 'mentions' }, line: { body: '@ben please' }, expected: { mara: 'hear', ben: 'wake hear steer addressed', ida: 'hear' } },
  'a reply addresses the agent it answers': { answers: 'ida', line: {}, expected: { mara: 'hear', ben: 'hear', ida: 'wake hear steer addressed' } },
  'a mention wins over the reply': { answers: 'ida', line: { body: '@Ben?' }, expected: { mara: 'hear', ben: 'wake hear steer addressed', ida: 'hear' } },
  'an important line wakes everybody urgently': { agents: ['mara', 'ben'], line: important, expected: { mara: 'wake hear urgent addressed', ben: 'wake hear urgent addressed' } },
  'a quiet line waits for idle agents': { agents: ['mara', 'ben'], line: { silent: true }, expected: { mara: 'quiet', ben: 'quiet' } },
  'a quiet mention wakes without steering': { line: { silent: true, body: '@Ben later' }, expected: { ben: 'wake addressed' } },
  'a line to a colleague wakes nobody, however important': { line: { body: '@Ann look', ...important }, expected: {} },
  'nor does one to an outside agent': { line: { body: '@Scout look' }, expected: {} },
  'a colleague is routed like the owner': { agents: ['ben'], line: { by: 'ann' }, expected: { ben: 'wake steer addressed' } },
  'an undelivered line wakes nobody': { line: { deliver: false }, expected: {} },
  'an agent wakes the other of two': { agents: ['ben', 'ida'], owner: false, line: { by: 'ben' }, expected: { ida: 'wake steer' } },
  'but not silently': { agents: ['ben', 'ida'], owner: false, line: { by: 'ben', silent: true }, expected: {} },
  "an agent's silent mention steers": { line: { by: 'mara', body: '@Ida', silent: true }, expected: { ida: 'wake steer' } },
  "a report's open line goes to the manager, without a nudge": { line: { by: 'ben' }, expected: { mara: 'wake steer' } },
  "an agent's important line": { line: { by: 'ben', body: '@You', ...important }, expected: { mara: 'wake urgent', ida: 'wake urgent' } },
  "an agent's line to the owner": { line: { by: 'ben', body: 'Done, @CEO' }, expected: {} },
  "an agent's ask is for people": { line: { by: 'ben', body: '```ui\n{"type":"choice","question":"Red?","options":["Yes","No"]}\n```' }, expected: {} },
  "an agent's spoken line": { line: { by: 'ben', meta: { via: 'voice' } }, expected: {} },
  'an outside agent wakes only whom it names': { line: { by: 'bot' }, expected: {} },
  'and is not important untrusted': { line: { by: 'bot', body: '@Ben', ...important }, expected: { ben: 'wake steer' } },
  'an outside contact is placed, without a nudge': { line: { by: 'contact', ...important }, expected: { mara: 'wake steer' } },
  'and important when trusted': { agents: ['ben'], line: { by: 'contact', ...important, ...trusted }, expected: { ben: 'wake urgent addressed' } },
};

test.each([...Object.entries(cases), ...ofEachLevel])(
  '%s',
  async (_, { agents = ['mara', 'ben', 'ida'], owner, modes, answers, line, expected }) => {
    const told: [string, string][] = [];
    const tell = (what: string) => (agentId: string) => told.push([agentId, what]) > 0;
    const company = await testCompany({
      turns: {
        async offer(agentId, _, level, { isOverheard } = {}) {
          const { reaches } = lineLevels[level];
          if (reaches !== 'idle') tell(isOverheard ? 'hear' : reaches === 'at once' ? 'urgent' : 'steer')(agentId);
        },
      },
      dispatcher: { quietArrived: (agentIds) => agentIds.map(tell('quiet')) },
    });
    const { services, ann, say } = company;
    const replyModes: ChatSettings['replyModes'] = {};
    for (const name of agents) if (modes?.[name]) replyModes[company[name]] = modes[name];
    const ids = agents.map((name) => company[name]);
    const chat = company.chat(ids, { humans: owner, lead: ids[0], settings: { replyModes } });
    if (owner !== false) services.chats.setMembers(chat, { add: [ann, bot] }, 'human');
    const replyTo = answers && say(chat, 'Earlier', { authorId: company[answers], deliver: false }).id;

    const { by, ...fields } = line;
    const outside = by === 'bot' ? bot : by === 'contact' ? contact : undefined;
    const author = outside
      ? { authorId: outside, authorKind: 'external' as const }
      : by && { authorId: company[by as Name] };
    const { seq } = say(chat, 'How far are we?', { replyTo, ...fields, ...author });

    const outcome = agents.map((name) => {
      const id = company[name];
      const wakes = services.wakes.list(id).map(({ reason }) => (reason === 'message' ? 'wake' : 'nudge'));
      const turn = told.filter(([agentId]) => agentId === id).map(([, what]) => what);
      return [
        name,
        [...wakes, ...turn, ...(addressedSeqs(services, id, chat).has(seq) ? ['addressed'] : [])].join(' '),
      ];
    });
    expect(Object.fromEntries(outcome.filter(([, what]) => what))).toEqual(expected);
    const isNudged = outcome.some(([, what]) => what?.includes('nudge'));
    const notes = ids.flatMap((id) => services.wakes.list(id).map(({ note }) => note));
    if (!isNudged) expect(notes.join()).not.toContain('the lead checks');
    expect(services.log.problems()).toEqual([]);
  },
);

test("the lead's nudge is due after five minutes, unless any agent writes first", async () => {
  const { services, chat, say, mara, ben } = await testCompany();
  const room = chat([ben, mara]);
  say(room, 'Who takes this?');
  const [wake, nudge] = services.wakes.list(mara);
  expect(wake?.note).toMatch(/^The newest line here names none of us/);
  // In an earlier version's words.
  expect(besideUnaddressed(wake?.note?.replace('none of us', 'no one'))).toEqual([]);
  expect(nudge).toMatchObject({ reason: 'review', dueAt: services.clock.now() + 300_000 });
  expect(nudge?.note).toMatch(/^Line #1 here names none of us/);

  say(room, '@You mine', { authorId: ben });
  expect(services.wakes.list(mara)).toEqual([wake]);
});

test('an archived lead leaves the nudge to an agent that can answer', async () => {
  const { services, chat, say, woken, mara, ben } = await testCompany();
  const room = chat([mara, ben]);
  services.agents.archive(mara);
  say(room, 'Who takes this?');
  expect(woken()).toEqual({ Ben: 'message review' });
});

test('an answer beside archived agents alone waits for none of them', async () => {
  const { services, chat, say, woken, mara, ben } = await testCompany();
  const room = chat([mara, ben]);
  services.agents.archive(mara);
  say(room, 'It is done', { authorId: ben });
  services.agents.restore(mara);
  expect(woken()).toEqual({});
});

test('a line that names an archived agent alone goes to whoever has its matter now', async () => {
  const { services, chat, say, woken, mara, ben, ida } = await testCompany();
  const room = chat([mara, ben, ida]);
  services.agents.archive(mara, { successorId: ben });
  say(room, '@Mara What is late?', { mentions: [mara] });
  expect(woken()).toEqual({ Ben: 'message review' });
  const notes = services.wakes.list(ben).map(({ note }) => note);
  for (const note of notes) expect(note).toMatch(/^(The newest line|Line #1) here names nobody .*\(Mara left\)/);
  expect(besideUnaddressed(notes[0])).toEqual([]);
});

test('"auto" is stored as absence, and only agents of the chat have a mode', async () => {
  const { services, chat, mara, ben } = await testCompany();
  const room = chat([mara]);
  expect(setReplyMode(services, room, mara, 'all', 'human').settings).toEqual({ replyModes: { [mara]: 'all' } });
  expect(setReplyMode(services, room, mara, 'auto', 'human').settings).toEqual({});
  expect(() => setReplyMode(services, room, ben, 'all', 'human')).toThrow('Only an agent member');
});

function giveTasks({ services }: TestCompany, tasks: Task[]): void {
  for (const task of tasks) services.tasks.repo.insert(task);
}

const waitsOnOwner = { status: 'waiting', waitingOn: { on: 'who', who: 'human', why: 'Budget', since: 1 } } as const;

test("in a task's room its agent wakes for the task, the others for their steps", async () => {
  const company = await testCompany();
  const { services, chat, say, mara, ben, ida, theo } = company;
  giveTasks(company, [
    sampleTask('quest', { kind: 'quest', assigneeId: ben }),
    sampleTask('finished', { parentId: 'quest', assigneeId: ida, status: 'done' }),
    sampleTask('next', { parentId: 'quest', assigneeId: ida, sort: 1 }),
    sampleTask('asks', { parentId: 'quest', assigneeId: theo, ...waitsOnOwner }),
  ]);
  const room = chat([mara, ben, ida, theo], { id: 'quest' });
  const taskIds = () => [mara, ben, ida, theo].map((id) => services.wakes.list(id).map(({ taskId }) => taskId));

  say(room, 'Any news?');
  expect(taskIds()).toEqual([[], ['quest'], [], ['asks']]);
  say(room, '@Ida and you?');
  expect(taskIds()).toEqual([[], ['quest'], ['next'], ['asks']]);
});

test('what an agent answers to a person who named it wakes none of the others', async () => {
  const { services, chat, say, takeWakes, mara, ben } = await testCompany();
  const room = chat([mara, ben]);
  say(room, '@Ben, how far are you?');
  say(room, 'Half way', { authorId: ben });
  expect(services.wakes.list(mara)).toEqual([]);
  say(room, 'The oven broke', { authorId: ben });
  expect(takeWakes(mara)).toHaveLength(1);
  const thanks = say(room, '@Ben, thanks');
  services.chats.markRead(room, ben, thanks.seq);
  say(room, 'The fridge broke too', { authorId: ben });
  expect(takeWakes(mara)).toHaveLength(1);
});

test('nor do the closing words of the turn that took a line up, in which it is read by then', async () => {
  const { services, chat, say, takeWakes, mara, ben } = await testCompany();
  const room = chat([mara, ben]);
  const closeTurn = (body: string) => {
    services.clock.advance(1000);
    const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message', conversationId: room });
    services.chats.markRead(room, ben, services.chats.require(room).lastSeq);
    services.clock.advance(1000);
    services.runs.end(runId, { status: 'done' });
    say(room, body, { authorId: ben, runId });
    return takeWakes(mara).length;
  };
  say(room, '@Ben, how far are you?');
  expect([closeTurn('Half way'), closeTurn('The oven broke')]).toEqual([0, 1]);
});

test('nor do those of the next turn, when the agent was still at another one', async () => {
  const { services, chat, say, takeWakes, mara, ben } = await testCompany();
  const room = chat([mara, ben]);
  const startTurn = () => services.runs.start({ agentId: ben, trigger: 'message', conversationId: room }).id;
  const endTurn = (runId: string) => {
    services.clock.advance(1000);
    services.runs.end(runId, { status: 'done' });
  };
  const busy = startTurn();
  services.clock.advance(1000);
  say(room, '@Ben, how far are you?');
  endTurn(busy);
  const runId = startTurn();
  services.chats.markRead(room, ben, services.chats.require(room).lastSeq);
  endTurn(runId);
  say(room, 'Half way', { authorId: ben, runId });
  expect(takeWakes(mara)).toEqual([]);
});

test('the closing words of the turn that finished a task do not wake its giver a second time', async () => {
  const company = await testCompany();
  const { services, chat, say, takeWakes, mara, ben } = company;
  const result = { summary: 'Baked', evidence: [], verification: 'claimed_by_agent' as const, runId: 'run_baked' };
  giveTasks(company, [sampleTask('cake', { assigneeId: ben, status: 'done', result })]);
  const room = chat([mara, ben], { id: 'cake' });
  const tell = (runId: string) => say(room, 'The cake is in the fridge', { authorId: ben, runId });
  services.wakes.wake({ wokenBy: ownersWords, agentId: mara, reason: 'child', taskId: 'cake' });
  tell('run_baked');
  expect(takeWakes(mara)).toMatchObject([{ reason: 'child' }]);
  // She has begun to work with the news, and would never read what comes after it.
  tell('run_baked');
  expect(takeWakes(mara)).toHaveLength(1);
  tell('run_later');
  expect(takeWakes(mara)).toHaveLength(1);
});

test('in a one-to-one chat a line answers the one task that waits on its author', async () => {
  const company = await testCompany();
  const { services, say, ben, ida } = company;
  const waiting = (id: string, assigneeId: string) => sampleTask(id, { assigneeId, ...waitsOnOwner });
  giveTasks(company, [waiting('only', ben), waiting('one', ida), waiting('another', ida)]);
  for (const agentId of [ben, ida]) say(openDirectChat(services, 'human', agentId), 'Yes, go ahead');
  expect(services.wakes.list(ben)).toMatchObject([{ taskId: 'only' }]);
  expect(services.wakes.list(ida).map(({ taskId }) => taskId)).toEqual([undefined]);
});
