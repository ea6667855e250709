import { appendFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { callCostUsd } from '../../../../common/calls/call-cost.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { asObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { CallTasks, type Name, names, voiceAnswer } from './call-tasks.test-support.ts';
import { type CallingPc, threePcs } from './three-pcs.test-support.ts';

const often = [
  'says',
  'says',
  'says',
  'Ann says',
  'Ann says',
  'reads an answer',
  'reads an answer',
  'agents work',
  'speaks with a live voice',
  'an agent comes or goes',
  'an agent comes or goes',
];

/**
 * A call of the owner, who has two PCs, and a colleague at hers, with three agents that work. Gives the rules that it broke,
 * and its steps. Each plays out the same whenever it is played: whatever is random draws from numbers of its own.
 */
async function play(seed: number): Promise<string[]> {
  const upTo = randomNumbers(seed * 7919);
  const thinksUpTo = randomNumbers(seed * 104_729);
  const idsUpTo = randomNumbers(seed * 1_299_709);
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((array) => (array as Uint8Array).map(() => idsUpTo(256)));
  const tasks = new CallTasks();
  let count = 0;
  const waits: (() => void)[] = [];
  const { company, pcs, home, office, anns, ann, agents, meet } = await threePcs({
    async answer(text, signal) {
      if (thinksUpTo(3) === 0 && !text.includes('The call has ended. Nothing'))
        await new Promise<void>((resolve) => {
          waits.push(resolve);
          signal.addEventListener('abort', () => resolve());
        });
      return voiceAnswer(text);
    },
    turnEnded: (turn, isDone) => tasks.turnEnded(turn, isDone),
  });
  const own = [home, office];
  const other = (pc: CallingPc) => (pc === home ? office : home);
  const nameOf = (agentId: string) => names.find((name) => agents[name] === agentId)!;

  const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
  const faults = new Set<string>();
  const steps: string[] = [];
  const played = new Set<string>();
  /** Of them, nobody expects anything any more. */
  const gone = new Set<Name>();
  let costUsd = 0;

  const { chats } = home.services;
  const chatId = chats.create({ title: 'Launch', agentIds: Object.values(agents), createdBy: humanId }).id;
  chats.setMembers(chatId, { add: [ann] }, humanId);
  await company.settle(300);
  const callId = String(asObject(await pick(own).ask('calls.start', { conversationId: chatId })).callId);
  await company.settle(300);

  const enter = (pc: CallingPc, how = {}) => pc.ask('calls.start', { conversationId: chatId, callId, ...how });
  const isIn = (pc: CallingPc) => pc.services.calls.log.isIn(callId, 'pc');
  const stateAt = ({ services }: CallingPc) => services.calls.live.hub.get(callId)?.state;
  /** Two that lost each other may both hold the call, each with agents that come and go. */
  const holders = () => own.filter(stateAt);
  const holder = () => holders()[0];
  const state = () => holders().map(stateAt)[0];
  const thereIn = (call: ReturnType<typeof stateAt>) =>
    (call?.agents ?? []).flatMap(({ agentId, role }) => (role === 'in' || role === 'listening' ? nameOf(agentId) : []));
  const there = () => thereIn(state());
  const isAtAll = (id: string) => holders().every(({ services }) => services.chats.message(id) !== undefined);
  const look = () => tasks.look(holders().map(stateAt).flatMap(thereIn), isAtAll);

  async function says(pc: CallingPc): Promise<string> {
    if (there().length === 0 || !isIn(pc)) return 'in vain';
    const [by, task] = [pick(there()), String(++count)];
    const body = `${by}, do ${task}.`;
    const speech = { source: 'endpoint', live: true, call: callId };
    const heard = pc.hearLive(callId, body, task);
    const line = heard ? { id: heard } : await pc.ask('messages.send', { conversationId: chatId, body, speech });
    tasks.add(task, by, String(asObject(line).id));
    look();
    return body;
  }

  async function reads(pc: CallingPc): Promise<string> {
    const isToRead = ({ id, state: written, meta }: ReturnType<typeof chats.messages>[number]) =>
      meta.call?.voice === 'talker' && !meta.call.spoken && written === 'final' && !played.has(id);
    const line = pc.services.chats.messages(chatId).find(isToRead);
    if (!line || !isIn(pc)) return 'in vain';
    // What a colleague hears, the owner has not heard, unless they have left.
    if (pc !== anns || !own.some(isIn)) played.add(line.id);
    for (const on of [true, false]) {
      await pc.ask('calls.reading', { callId, messageId: line.id, on });
      await company.settle(100);
    }
    return line.body;
  }

  async function isKilled(pc: CallingPc): Promise<string> {
    await pc.kill();
    for (const one of pcs) if (one !== pc) pc.played.cut(one.played);
    const goesOn = pc !== anns && upTo(2) === 0;
    try {
      if (goesOn) await enter(other(pc), { takeover: true });
    } finally {
      await company.settle(500);
      look();
      pc.start();
      await meet();
    }
    return `${pc.name}${goesOn ? ', and the other one goes on' : ''}`;
  }

  const moves: Record<string, (pc: CallingPc) => unknown> = {
    says,
    'says it at the other PC': (pc) => says(other(pc)),
    'Ann says': () => says(anns),
    'Ann comes': () => enter(anns, { join: true }),
    'Ann goes': () => anns.ask('calls.end', { callId }),
    'Ann is called': (pc) => pc.ask('calls.invite', { callId, people: [ann] }),
    'comes at the other PC too': (pc) => enter(other(pc), { join: true }),
    'goes there': (pc) => isIn(other(pc)) && other(pc).ask('calls.end', { callId }),
    moves: (pc) => enter(other(pc), { takeover: true }),
    'speaks with a live voice': (pc) => pc.speakLive(callId),
    'the model answers': () => {
      for (const go of waits.splice(0)) go();
    },
    'has no window for a moment': async (pc) => {
      pc.loseWindow();
      await company.settle(5000);
      await enter(pc);
    },
    'an agent comes or goes': async (pc) => {
      const [name, role] = [pick(names), pick(['in', 'listening', 'out'])];
      await pc.ask('calls.role', { callId, agentId: agents[name], role });
      return `${name} ${role}`;
    },
    'an agent leaves the chat or the company': ({ services }) => {
      const name = pick(names);
      gone.add(name);
      if (upTo(2) === 0) services.agents.archive(agents[name]);
      else services.chats.setMembers(chatId, { remove: [agents[name]] }, humanId);
      return name;
    },
    stops: (pc) => pc.ask('calls.stop', { callId }),
    async continues(pc) {
      const wasStopped = state()?.stop !== undefined;
      const { resumed } = asObject(await pc.ask('calls.resume', { callId }));
      if (wasStopped !== (resumed as string[]).length > 0) faults.add('what was stopped cannot be continued');
    },
    'a voice is booked': () => {
      const usd = upTo(100) / 1000;
      costUsd += usd;
      const { log } = pick(own.filter((pc) => pc.services.calls.log.openRow(callId))).services.calls;
      log.addToShare(callId, { costUsd: usd });
    },
    'reads an answer': reads,
    'reads an answer at the other PC': (pc) => reads(other(pc)),
    'Ann reads an answer': () => reads(anns),
    'agents work': () => {
      for (const pc of pcs) pc.work();
    },
    'two PCs lose each other': () => {
      const [a, b] = pick([own, [home, anns], [office, anns]]) as [CallingPc, CallingPc];
      a.played.cut(b.played);
      return `${a.name} ${b.name}`;
    },
    'all PCs meet': meet,
    sleeps: async (pc) => {
      pc.power('suspend');
      for (const one of pcs) if (one !== pc) pc.played.cut(one.played);
      await company.settle(500);
      look();
      pc.power('resume');
      await meet();
    },
    'a PC is killed': () => isKilled(pick(pcs)),
    'an agent fails': () => {
      const turn = pcs.flatMap(({ turns }) => [...turns])[0];
      turn?.fail();
      return turn ? nameOf(turn.agentId) : 'in vain';
    },
    'an agent goes to another PC': async (pc) => {
      const [name, to] = [pick(names), pick(own)];
      await pc.ask('agents.update', { id: agents[name], patch: { deviceId: to.played.id } });
      return `${name} to ${to.name}`;
    },
    'all work is stopped': async (pc) => {
      await pc.ask('work.stop', {});
      tasks.giveUp();
    },
    'all work goes on': (pc) => pc.ask('work.resume', {}).then(() => {}),
  };

  if (upTo(2) === 0) await enter(anns, { join: true });
  await company.settle(300);
  for (let step = 0, pc = holder(); step < 16 && pc; step++, pc = holder()) {
    const name = pick([...Object.keys(moves), ...often]);
    steps.push(`${pc.name} ${name}`);
    try {
      const about = await moves[name]?.(pc);
      if (typeof about === 'string') steps.push(`(${about})`);
    } catch (error) {
      if (!(error instanceof OstrelError)) throw error;
      steps.push(`(${error.message})`);
    }
    look();
    await company.settle(pick([100, 300, 1500]));
    look();
  }
  await meet();
  look();
  await home.ask('work.resume', {});
  for (const pc of [anns, ...own]) if (isIn(pc)) await pc.ask('calls.end', { callId });
  for (let round = 0; round < 4; round++) {
    for (const go of waits.splice(0)) go();
    await company.settle(1500);
    for (const pc of pcs) pc.work();
    await company.settle(100);
    // What failed is tried again some minutes later.
    company.clock.advance(10 * minuteMs);
    for (const pc of own) pc.tryAgain();
  }

  const lines = chats.messages(chatId, { limit: 500 });
  const staysStopped = lines.some(({ body }) => body.includes('stays stopped'));
  for (const fault of tasks.faults(nameOf, (by) => staysStopped || gone.has(by))) faults.add(fault);
  for (const { name, services } of own) {
    const { record } = services.calls.log.row(chatId, callId);
    if (record.endedAt === undefined) faults.add(`the call never ends at ${name}`);
    const written = record.lines.map(({ messageId }) => messageId);
    for (const { id, body, kind, meta } of lines)
      if (kind === 'text' && meta.call?.id === callId && !written.includes(id))
        faults.add(`the transcript at ${name} lacks "${body}"`);
    if (Math.abs((callCostUsd(record) ?? 0) - costUsd) > 1e-9) faults.add('the cost is not what was booked');
    for (const id of Object.values(agents))
      if (services.dispatcher.release(id, `call-stop:${callId}`)) faults.add('an agent is held after the call');
  }
  for (const { id, meta } of lines)
    if (meta.call?.voice === 'talker' && meta.call.spoken && !meta.call.unheard && !played.has(id))
      faults.add('a line counts as heard that no device played');
  return [...faults].map((fault) => `${fault}: ${steps.join(', ')}`);
}

// A long run: `MOVING_CALLS=1000 FIRST_CALL=4001 MOVING_LOG=/tmp/4001.log`. Several may run side by side, each from its own call on.
const { MOVING_CALLS = '8', FIRST_CALL = '1', MOVING_LOG } = process.env;
const [runs, firstRun] = [Number(MOVING_CALLS), Number(FIRST_CALL)];
const tell = (text: string) => MOVING_LOG && appendFileSync(MOVING_LOG, `${text}\n`);
const seeds = Array.from({ length: runs }, (_, at) => firstRun + at);

/** What was asked for is done once or told as undone, and nobody reads, hears or pays for what was not there. */
test.each(seeds)(
  'a call that moves between PCs keeps the rules, whoever speaks, and whatever is cut off or killed: %i',
  async (seed) => {
    const found = await play(seed);
    for (const fault of found) tell(`${seed}: ${fault}`);
    if ((seed - firstRun + 1) % 20 === 0) tell(`played up to ${seed}`);
    expect(found).toEqual([]);
  },
  60_000,
);
