import { expect, test } from 'vitest';
import { OstrelError } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { isClosedStatus } from '../../common/tasks/task-state.ts';
import { dayMs, hourMs, minuteMs } from '../../common/time/durations.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import { ringPerson } from '../calls/ring/ring-request.ts';
import { hasLeftChat } from '../calls/words/voice-agent.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { aPart } from '../splits/splits.test-support.ts';
import { ownersWords } from '../visibility/whose-words.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/turns/random-removals
const [count, first] = [Number(process.env.RUNS ?? 6), Number(process.env.FIRST_RUN ?? 1)];

/** More turns than the team can have a cause for while the clock stands still. */
const maxAtOnce = 60;
const broken = { stop: 'error', error: { code: 'internal', message: 'Broken.' } } as const;

async function playRemovals(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  // Every other one on a model that hears nothing while it works.
  const company = await testTurns(seed % 2 === 0 ? {} : { engine: { steer: async () => false } });
  const { services, chat, say, attempts, pass, crash, restart, answers, ann, heard } = company;
  const { agents, chats, tasks, scheduler } = services;
  const notices = heard('notify');
  services.settings.update({ security: { mode: 'secure' } });
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  const pick = <T>(from: readonly T[]) => from[random(from.length)];
  const team = () => agents.list().map(({ id }) => id);
  const groups = () => chats.list().filter(({ settings }) => !settings.direct);
  const open = () => tasks.list().filter(({ status }) => !isClosedStatus(status));
  let words = 0;

  const steps: Record<string, () => unknown> = {
    urgent() {
      const agentId = pick(team());
      if (agentId)
        say(openDirectChat(services, agentId, humanId), `Now: matter ${++words}!`, { priority: 'important' });
    },
    annSays() {
      const room = pick(groups().filter(({ members }) => members.some(({ memberId }) => memberId === ann)))?.id;
      if (room) say(room, `Please look into matter ${++words}.`, { authorId: ann });
    },
    annComes() {
      const room = pick(groups())?.id;
      if (room) chats.setMembers(room, { add: [ann] }, humanId);
    },
    annGoes: () => random(3) === 0 && services.people.revoke(ann),
    step() {
      const [turn] = attempts;
      if (turn) void turn.callTool('shell.exec', { command: 'touch a.txt' }, `c${++words}`).catch(() => {});
    },
    allow() {
      const request = pick(services.security.requests());
      if (request) void services.security.answer(request.id, pick(['once', 'decline']) ?? 'once');
    },
    say() {
      const room = pick(groups())?.id;
      if (room) say(room, `Please look into matter ${++words}.`);
    },
    sayTo() {
      const agentId = pick(team());
      if (agentId) say(openDirectChat(services, agentId, humanId), `And how is matter ${++words}?`);
    },
    newChat: () => chat([pick(team()), pick(team())].filter((id, at, all) => id && all.indexOf(id) === at) as string[]),
    remind() {
      const room = pick(chats.list());
      const ownerId = pick(room?.members.filter(({ kind }) => kind === 'agent') ?? [])?.memberId;
      if (!room || !ownerId) return;
      const taskId = random(3) === 0 ? pick(open())?.id : undefined;
      const at = services.clock.now() + random(180) * minuteMs;
      const spec = random(2) === 0 ? { at } : { everyMs: (1 + random(24)) * hourMs };
      const payload = { note: `Matter ${++words}`, ...(random(3) === 0 && { behind: [ann] }) };
      log.push(`  ${ownerId} in ${room.id} on ${taskId}: ${JSON.stringify(spec)}`);
      scheduler.create({ kind: 'reminder', ownerId, conversationId: room.id, taskId, title: 'Note', payload, spec });
    },
    give: () => tasks.create({ title: `Matter ${++words}`, assigneeId: pick(team()), createdBy: humanId }),
    answer: () => attempts.shift()?.end(pick(['Done. <idle/>', 'I am on it.', '<idle/>']) ?? ''),
    fail: () => attempts.shift()?.end(broken),
    async ring() {
      const room = pick(chats.list());
      const agentId = pick(team().filter((id) => room?.members.some(({ memberId }) => memberId === id)));
      const wanted = { whose: ownersWords, why: `Matter ${++words}`, devices: 'auto', alert: 'sound' } as const;
      if (room && agentId) await ringPerson(services, { ...wanted, agentId, conversationId: room.id });
    },
    split() {
      const [turn] = attempts;
      const run = turn && services.runs.get(turn.runId);
      if (!run || run.splitId) return;
      const caller = { agentId: run.agentId, runId: run.id, thread: 'main', conversationId: run.conversationId };
      services.splits.create(caller, { goal: 'The trip', parts: [aPart('the train'), aPart('the room')] });
    },
    deleteChat() {
      const room = pick(chats.list());
      if (room) chats.remove(room.id);
    },
    takeOut() {
      const room = pick(groups());
      const gone = pick(room?.members ?? [])?.memberId;
      if (room && gone) chats.setMembers(room.id, { remove: [gone] }, humanId);
    },
    takeIn() {
      const [room, agentId] = [pick(groups()), pick(team())];
      if (room && agentId) chats.setMembers(room.id, { add: [agentId] }, humanId);
    },
    deleteLine() {
      const line = pick(chats.messages(pick(chats.list())?.id ?? '', { limit: 20 }));
      if (line) chats.removeMessage(line.id, humanId);
    },
    deleteTask() {
      const task = pick(tasks.list());
      if (task) tasks.remove(task.id, humanId);
    },
    deleteNote() {
      const note = pick(scheduler.list());
      if (note) scheduler.remove(note.id);
    },
    archive: () => team().length > 2 && agents.archive(pick(team()) ?? ''),
    restore() {
      const archived = pick(agents.list({ includeArchived: true }).filter(({ archivedAt }) => archivedAt));
      if (archived) agents.restore(archived.id);
    },
    pause: () => agents.update(pick(team()) ?? '', { status: 'paused' }),
    resume: () => agents.update(pick(team()) ?? '', { status: 'idle' }),
    crash,
    restart,
    pass: () => pass(random(90) * minuteMs),
    sleep: () => pass(random(30) * hourMs),
    /** The clock was wrong, and is set right. */
    async clockAhead() {
      const ms = random(48) * hourMs;
      await pass(ms);
      await pass(-ms);
    },
  };
  /** While the clock stands still, whatever there is to do comes to an end. */
  const finish = async () => {
    const texts: string[] = [];
    for (let turn = attempts.shift(); turn; turn = attempts.shift()) {
      texts.push(`${agents.get(turn.agentId)?.name}: ${turn.text.slice(0, 300)}`);
      if (texts.length > maxAtOnce) expect.fail(trouble(`Turns without end: ${texts.slice(-4).join('\n---\n')}`));
      await turn.end('Done. <idle/>');
    }
    return texts;
  };

  const often =
    'say say sayTo ring answer answer answer remind remind pass urgent annSays annSays step allow newChat'.split(' ');
  const names = [...often, ...Object.keys(steps)];
  for (let n = 0; n < 100; n++) {
    const name = pick(names) ?? '';
    log.push(name);
    try {
      await steps[name]?.();
    } catch (error) {
      // Such as work that is given to an agent who was archived meanwhile.
      if (!(error instanceof OstrelError) || error.code === 'internal') throw error;
      log.push(`  refused: ${error.message}`);
    }
    await settled();
    const { conversationId = '', agents: ringing = [] } = services.calls.rings.ringing() ?? {};
    const gone = ringing.filter((id) => hasLeftChat(services, conversationId, id));
    expect(gone, trouble('Nobody rings who was taken away')).toEqual([]);
    if (random(8) === 0) await finish();
  }

  log.push('All is quiet now.');
  for (const id of team()) agents.update(id, { status: 'idle' });
  for (let hour = 0; hour < 24; hour++) {
    await finish();
    await pass(hourMs);
  }
  await finish();
  for (const agentId of team()) {
    const room = openDirectChat(services, agentId, humanId);
    say(room, 'Are you there?');
    await settled();
    await finish();
    const name = agents.get(agentId)?.name;
    expect(answers(room).at(-1), trouble(`${name} answers`)).toMatchObject({ state: 'final', body: 'Done.' });
    expect(chats.messages(room).at(-1)?.authorId, trouble(`${name} answers last`)).toBe(agentId);
  }

  const stuck = notices.filter(({ title }) => /does not get on|takes a rest/.test(title));
  expect(stuck, trouble('Nobody is stuck')).toEqual([]);
  for (const { id } of scheduler.list()) scheduler.remove(id);
  for (const { id } of tasks.list()) tasks.remove(id, humanId);
  for (let day = 0; day < 4; day++) {
    await pass(dayMs);
    const turns = await finish();
    if (day > 1) expect(turns, trouble('Nobody works without a cause')).toEqual([]);
  }
}

test(
  'whatever is taken away, every agent answers in the end, and none works without a cause',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playRemovals(seed);
  },
  timeForRuns(count),
);
