import type { Message } from '../common/records/message.ts';
import { companionOn } from '../tests/support/play-companion.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { writeNotes } from './many-notes.ts';
import { medianTime, percentile, report } from './measure.ts';
import { fillWithWork } from './much-work.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const starts = 5;
const turns = 15;

export async function run(): Promise<void> {
  const empty = await withFolder(measure);
  const large = await withFolder(async (data) => {
    await withServices(data, fillWithWork);
    return measure(data);
  });
  const beside = (label: string, figure: keyof typeof empty) =>
    report('ms', { label, value: large[figure] }, { label: 'an empty company', value: empty[figure] });
  beside('start with 10,000 open tasks, until a call is answered', 'start');
  beside('from a line to the fake engine’s answer there', 'turn');
  beside('the same from an agent that holds 500 of them', 'busyTurn');
  for (const count of [0, 10_000]) await withFolder((data) => reportCompanion(data, count));
}

/** The fake engine answers a look at once: what shows is the runtime's own work, and a real model's time comes on top. */
async function reportCompanion(data: string, count: number): Promise<void> {
  writeNotes(data, count);
  const off = await withRuntimeOn(data, turnTime);
  const on = await withRuntimeOn(data, turnTime, { env: companionOn });
  const label = `a turn with the companion and ${count.toLocaleString('en')} notes`;
  report('ms', { label, value: on }, { label: 'without it', value: off });
}

async function measure(data: string) {
  const times: number[] = [];
  for (let n = 0; n < starts; n++) {
    const began = performance.now();
    await withRuntimeOn(data, async (runtime) => {
      await runtime.call('agents.list');
      times.push(performance.now() - began);
    });
  }
  return {
    start: percentile(times, 50),
    turn: await withRuntimeOn(data, turnTime),
    busyTurn: await withRuntimeOn(data, (runtime) => turnTime(runtime, 'Agent 1')),
  };
}

/** The client follows the company as a page does, so each turn's start and end tell it who has open work. */
async function turnTime(runtime: RuntimeProcess, name?: string): Promise<number> {
  const client = await runtime.connect();
  const agents = await client.call('agents.list');
  const agent =
    agents.find((known) => known.name === (name ?? known.name)) ?? (await client.call('agents.create', { name }));
  const conversationId = (await client.call('chats.create', { title: 'Bench', agentIds: [agent.id] })).id;
  await client.subscribe('org');
  await client.subscribe(`chat:${conversationId}`);
  return medianTime(turns, () => {
    const answered = new Promise<void>((resolve) => {
      client.onEvent = ({ event, data }) => {
        const line = event.startsWith('message.') ? (data as Message) : undefined;
        if (line?.authorKind === 'agent' && line.state === 'final') resolve();
      };
    });
    return Promise.all([
      answered,
      client.call('messages.send', { conversationId, body: 'Which customer has an overdue invoice?' }),
    ]);
  });
}
