import { expect, onTestFinished, test, vi } from 'vitest';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { agentId, PlayedCompany, type PlayedPc } from './played-pcs.test-support.ts';

// Of 1000 companies one or two still do a reminder twice: when the agent is moved to and fro at the moment it is due.
// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/sync/moves/random-moves
const [count, first] = [Number(process.env.RUNS ?? 15), Number(process.env.FIRST_RUN ?? 60)];

interface Step {
  what: string;
  a: number;
  b: number;
  r: number;
}

const bag =
  'wake wake wake remind move move cut link link kill sleep rouse rouse night pass pass pass pass run run run run run run run run tick'.split(
    ' ',
  );
const rounds = () => new Promise(setImmediate);

function stepsOf(seed: number): { steps: Step[]; offsets: number[] } {
  const random = randomNumbers(seed * 7919);
  const steps = Array.from({ length: 15 + random(60) }, () => ({
    what: bag[random(bag.length)] ?? '',
    a: random(3),
    b: random(3),
    r: random(1000),
  }));
  return { steps, offsets: [0, 1, 2].map(() => (random(9) - 4) * hourMs) };
}

async function play({ steps, offsets }: ReturnType<typeof stepsOf>): Promise<{ faults: string[]; story: string[] }> {
  const company = new PlayedCompany(offsets);
  const { pcs } = company;
  const wanted = new Set<string>();
  const linkAll = () => {
    for (const a of pcs) for (const b of pcs) if (a.n < b.n) company.link(a, b);
  };
  const run = async (times: number, r = 0) => {
    for (let i = 0; i < times; i++) {
      const [letter] = company.letters.splice(r % Math.max(1, company.letters.length), 1);
      letter?.go();
      pcs[(r + i) % 3]?.step();
      await rounds();
    }
  };
  const drain = async () => {
    for (let i = 0; i < 3000 && (company.letters.length > 0 || pcs.some(({ turn }) => turn)); i++) await run(1, i);
  };
  const wait = async (ms: number) => {
    company.time += ms;
    vi.advanceTimersByTime(ms);
    await Promise.all(pcs.map((pc) => pc.pass(ms)));
  };
  const pass = () => {
    for (const pc of pcs.filter(({ isAwake }) => isAwake)) pc.fireReminders();
  };
  linkAll();
  await drain();
  for (const { what, a: first, b: second, r } of steps) {
    const [a, b] = [pcs[first], pcs[second]] as [PlayedPc, PlayedPc];
    company.time += secondMs;
    const token = `${what === 'remind' ? 'r' : 'w'}${wanted.size + 1}`;
    if (what === 'wake' && a.isAwake) {
      wanted.add(token);
      company.log(`${a.id} wakes the agent for ${token}`);
      a.services.wakes.wake({ wokenBy: ownersWords, agentId, reason: 'task', taskId: `task${r % 3}`, note: token });
    }
    if (what === 'remind' && a.isAwake && a.row().on === a.n) {
      wanted.add(token);
      company.log(`${a.id} sets the reminder ${token}`);
      const at = a.now() + (5 + (r % 60)) * secondMs;
      const plan = { spec: { at }, payload: {}, active: true, nextAt: at, runs: 0, createdAt: a.now() };
      a.schedules().insert({ id: `sch_${token}`, ownerId: agentId, kind: 'reminder', title: token, ...plan });
      a.tellAll();
    }
    if (what === 'move' && a.isAwake && a.row().on !== b.n && (a === b || company.linkOf(a, b) !== undefined)) {
      company.log(`${a.id} moves the agent to ${b.id}`);
      a.moveTo(b.id);
    }
    if (what === 'cut') {
      company.log(`${a.id} and ${b.id} lose each other`);
      company.cut(a, b);
    }
    if (what === 'link' && a !== b && !a.isAsleep && !b.isAsleep) {
      a.start();
      b.start();
      company.log(`${a.id} and ${b.id} link up`);
      company.link(a, b);
    }
    if (what === 'kill') {
      company.log(`${a.id} is killed`);
      a.kill();
    }
    if (what === 'sleep' && a.isAwake) {
      company.log(`${a.id} falls asleep`);
      a.fallAsleep();
    }
    if (what === 'rouse' && a.isAsleep) {
      company.log(`${a.id} wakes up`);
      a.wakeUp();
    }
    for (let i = 0; what === 'night' && i < r % 30; i++) {
      // A PC that hangs is waited for no longer than that.
      await run(30, r);
      await wait(20 * secondMs);
    }
    if (what === 'pass') pass();
    if (what === 'run') await run(1 + (r % 9), r);
    if (what === 'tick') await wait((r % 40) * secondMs);
    await rounds();
  }
  company.log('In the end all link up.');
  for (let i = 0; i < 8; i++) {
    for (const pc of pcs) {
      pc.start();
      pc.wakeUp();
    }
    linkAll();
    await drain();
    company.time += i === 4 ? 10 * hourMs : 50 * secondMs;
    await wait(minuteMs);
    pass();
    await rounds();
    await drain();
  }
  const faults = new Set(company.faults);
  if (new Set(pcs.map((pc) => pc.row().on)).size > 1) faults.add('the PCs disagree');
  for (const token of wanted) {
    const times = company.done.get(token) ?? 0;
    const mayRepeat = company.firedApart.has(token) || company.takenBack.has(token);
    if (times !== 1 && !(times > 1 && mayRepeat)) faults.add(`${token} was done ${times} times`);
  }
  for (const pc of pcs) for (const problem of pc.log.problems()) faults.add(problem);
  for (const pc of pcs) pc.kill();
  return { faults: [...faults], story: company.story };
}

test(
  'an agent that moves between PCs does each thing once, however they lose each other or end',
  async () => {
    useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ids = vi.spyOn(crypto, 'getRandomValues');
    onTestFinished(() => ids.mockRestore());
    for (let seed = first; seed < first + count; seed++) {
      // Ids decide what goes first, so each company gets the same ones in every run.
      const random = randomNumbers(seed);
      ids.mockImplementation((bytes) => (bytes as Uint8Array<ArrayBuffer>).map(() => random(256)) as never);
      const { faults, story } = await play(stepsOf(seed));
      expect(faults, `seed ${seed}:\n${story.join('\n')}`).toEqual([]);
    }
  },
  timeForRuns(count),
);
