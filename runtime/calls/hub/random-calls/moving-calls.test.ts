import { expect, test } from 'vitest';
import { callCostUsd } from '../../../../common/calls/call-cost.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { settled } from '../../../../tests/support/test-turns.ts';
import type { TestPc } from '../../../sync/kinds/two-pcs.test-support.ts';
import { repairNotesOf } from '../../../turns/repair-notes.ts';
import { callingPcs } from './two-pcs.test-support.ts';

const order = /(?:read|was stopped): do (\d+)/g;
const verdict = /act on: does ([\d ]+)/g;

/** Who is asked for what, as in "Ben, do 7." */
const asked = /(Mara|Ben|Ida), do (\d+)\./g;

type Name = 'Mara' | 'Ben' | 'Ida';

interface Asked {
  by: Name;
  /** The agents that were there to hear it. */
  there: Name[];
}

/** The model of the calls: it passes on what it hears, and says after a call what it did not. */
function modelOf(isSlow: () => boolean, waits: (() => void)[]) {
  return async (text: string, { signal }: { signal: AbortSignal }): Promise<string> => {
    if (text.includes('The call has ended. Nothing')) {
      const undone = [...text.matchAll(asked)].filter(([, , task]) => !text.includes(`"Yes, ${task} it is.`));
      const of = (name: string) => undone.flatMap(([, who, task]) => (who === name ? task : []));
      const verdicts = ['Mara', 'Ben', 'Ida'].map(
        (name) => `${name}: ${of(name).length > 0 ? `yes – does ${of(name).join(' ')}` : 'no'}`,
      );
      return [...verdicts, 'Summary: Things to do.'].join('\n');
    }
    if (isSlow()) {
      await new Promise<void>((resolve) => {
        waits.push(resolve);
        signal.addEventListener('abort', () => resolve());
      });
    }
    const said = text.slice(text.search(/^.* said: /m));
    const parts = Array.from(
      said.matchAll(asked),
      ([, name, task]) => `<as name="${name}">Yes, ${task} it is. <main next>do ${task}</main>`,
    );
    return parts.join(' ') || '<silent/>';
  };
}

/** Calls that move between two PCs while the person, a colleague and three agents take part, and links are cut. */
async function movingCalls() {
  let upTo = randomNumbers(1);
  const waits: (() => void)[] = [];
  const { pcs, home, meet, agents, ann, ask, cutLink } = await callingPcs(modelOf(() => upTo(3) === 0, waits));
  const names = Object.keys(agents) as Name[];
  let tasks = 0;

  /** The rules that the call broke, and its steps. */
  return async function play(seed: number): Promise<string[]> {
    upTo = randomNumbers(seed * 7919);
    const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
    const faults = new Set<string>();
    const steps: string[] = [];
    const all = new Map<string, Asked>();
    const read = new Map(names.map((name) => [name, [] as string[]]));
    const played = new Set<string>();
    const holders = new Set<TestPc>();
    let costUsd = 0;
    const chatId = home.chats.create({ title: `Call ${seed}`, agentIds: Object.values(agents), createdBy: humanId }).id;
    home.chats.setMembers(chatId, { add: [ann] }, humanId);
    await meet();
    const callId = String((await ask(pick(pcs), 'calls.start', { conversationId: chatId })).callId);
    await meet();

    const holder = () => pcs.find((pc) => pc.calls.live.hub.get(callId));
    const state = () => holder()?.calls.live.hub.need(callId).state;
    const roles = () => state()?.agents.map(({ name, role }) => ({ name: name as Name, role })) ?? [];
    const sentence = () => {
      const there = roles().flatMap(({ name, role }) => (role === 'out' ? [] : name));
      const by = there.length > 0 ? pick(there) : undefined;
      if (!by) return undefined;
      const task = String(++tasks);
      all.set(task, { by, there });
      return `${by}, do ${task}.`;
    };
    /** Agents whose work is not stopped read what waits for them. */
    const work = (isOver = false) => {
      const stopped = isOver ? [] : (state()?.stop?.agents ?? []);
      for (const pc of pcs)
        for (const name of names) {
          const id = agents[name];
          if (stopped.includes(id)) continue;
          const wakes = pc.wakes.claim(id);
          pc.wakes.done(wakes.map((wake) => wake.id));
          read.get(name)?.push(...wakes.map(({ note = '' }) => note));
        }
    };
    const moves: Record<string, (pc: TestPc) => unknown> = {
      async says(pc) {
        const body = sentence();
        const speech = { source: 'endpoint', live: true };
        if (body) await ask(pc, 'messages.send', { conversationId: chatId, body, speech });
      },
      'a colleague says'() {
        const body = sentence();
        const call = { id: callId, participant: 'device:pc', name: 'Ann', relay: true } as const;
        if (body) home.chats.send({ conversationId: chatId, authorId: ann, body, silent: true, meta: { call } });
      },
      'the model answers'() {
        for (const go of waits.splice(0)) go();
      },
      'has no link for a moment': async (pc) => {
        await cutLink(pc, 5);
        await ask(pc, 'calls.start', { conversationId: chatId, callId });
      },
      'an agent comes or goes': (pc) =>
        ask(pc, 'calls.role', { callId, agentId: agents[pick(names)], role: pick(['in', 'listening', 'out']) }),
      moves: (pc) =>
        ask(pcs.find((other) => other !== pc)!, 'calls.start', { conversationId: chatId, callId, takeover: true }),
      stops: (pc) => ask(pc, 'calls.stop', { callId }),
      async continues(pc) {
        const wasStopped = state()?.stop !== undefined;
        const { resumed } = await ask(pc, 'calls.resume', { callId });
        if (wasStopped !== (resumed as string[]).length > 0) faults.add('what was stopped cannot be continued');
      },
      'a voice is booked'() {
        const usd = upTo(100) / 1000;
        costUsd += usd;
        pick([...holders]).calls.log.addToShare(callId, { costUsd: usd });
      },
      async 'an answer is read'(pc) {
        const line = pc.chats
          .messages(chatId)
          .find(
            ({ id, state: written, meta }) => meta.call?.voice === 'talker' && written === 'final' && !played.has(id),
          );
        if (!line || line.meta.call?.spoken) return;
        played.add(line.id);
        await ask(pc, 'calls.reading', { callId, messageId: line.id, on: true });
        await ask(pc, 'calls.reading', { callId, messageId: line.id, on: false });
      },
      'agents work': () => work(),
    };

    for (let step = 0; step < 14 && holder(); step++) {
      const pc = holder()!;
      holders.add(pc);
      for (const { clock } of pcs) clock.advance(100);
      const name = pick(Object.keys(moves));
      steps.push(`${pc === home ? 'home' : 'laptop'} ${name}`);
      try {
        await moves[name]?.(pc);
      } catch (error) {
        if (!(error instanceof OstrelError)) throw error;
        steps.push(error.message);
      }
      await settled();
      await meet();
    }
    const last = holder()!;
    if (upTo(4) === 0) await cutLink(last, 11);
    else await ask(last, 'calls.end', { callId });
    for (const go of waits.splice(0)) go();
    await settled();
    await meet();
    work(true);
    await settled();

    const lines = home.chats.messages(chatId, { limit: 500 });
    const staysStopped = lines.some(({ body }) => body.includes('stays stopped'));
    const woken = [...read.values()].flat().join('\n');
    const begun = [...woken.matchAll(order), ...woken.matchAll(verdict)].flatMap(([, some = '']) =>
      some.trim().split(' '),
    );
    for (const [task, { by, there }] of all) {
      const times = begun.filter((one) => one === task).length;
      if (times > 1) faults.add(`${task} is done ${times} times`);
      // Of an explanation, whoever was stopped reads it.
      if (times === 0 && !woken.includes(`do ${task}`) && !staysStopped)
        faults.add(`${task} is never done by ${by}, and nobody says so`);
      for (const name of names) {
        const notes = pcs.flatMap((pc) => repairNotesOf(pc, agents[name], 'main'));
        const isRead = [...(read.get(name) ?? []), ...notes].some((text) => text.includes(`, do ${task}.`));
        if (isRead && !there.includes(name)) faults.add(`${name} reads ${task} without being there`);
      }
    }
    for (const pc of pcs) for (const name of names) pc.kv.delete('repair_notes', `${agents[name]}:main`);
    for (const pc of pcs) {
      const { record } = pc.calls.log.row(chatId, callId);
      if (Math.abs((callCostUsd(record) ?? 0) - costUsd) > 1e-9) faults.add('the cost is not what was booked');
      for (const id of Object.values(agents))
        if (pc.dispatcher.release(id, `call-stop:${callId}`)) faults.add('an agent is held after the call');
    }
    for (const { id, meta } of lines)
      if (meta.call?.voice === 'talker' && meta.call.spoken && !meta.call.unheard && !played.has(id))
        faults.add('a line counts as heard that no device played');
    return [...faults].map((fault) => `${fault}: ${steps.join(', ')}`);
  };
}

const [runs, firstRun] = [Number(process.env.MOVING_CALLS ?? 8), Number(process.env.FIRST_RUN ?? 1)];

test(
  'calls that move between PCs keep the rules, whoever speaks and whatever link is cut',
  async () => {
    const play = await movingCalls();
    const found: string[] = [];
    for (let seed = firstRun; seed < firstRun + runs; seed++)
      found.push(...(await play(seed)).map((fault) => `${seed}: ${fault}`));
    expect(found).toEqual([]);
  },
  60_000 + runs * 10_000,
);
