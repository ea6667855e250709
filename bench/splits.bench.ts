import type { SplitGroupView } from '../common/records/split.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import type { Step } from '../fakes/model-server/steps.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { medianTime, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const runs = 3;
const steps = 5;
/** A fifth of a second for each answer of the model, as a fast one writes it. */
const paced = (text: string): Step => ({ text, pieceLength: 10, paceMs: 20 });
const thought = 'Let me look at that. '.repeat(5);

export async function run(): Promise<void> {
  const alone = await partsTime(1);
  for (const count of [8, 100]) {
    const together = { label: `${count} parts of ${steps} steps each, side by side`, value: await partsTime(count) };
    report('ms', together, { label: 'one part', value: alone });
  }
}

/** From the end of the turn that splits until the last part has come back. */
async function partsTime(count: number): Promise<number> {
  const model = await ModelServer.start({ models: [modelOfWire.chat] });
  const parts = Array.from({ length: count }, (_, index) => ({ title: `P${index}`, brief: 'Look', needs: 'check' }));
  model.respond = ({ input, news, entries }) => {
    if (news.includes('Split it'))
      return { tool: 'tools.call', args: { name: 'agents.split', args: { goal: 'All', parts } } };
    if (!/My part #\d+ of/.test(input)) return 'Good. <idle/>';
    const done = entries.filter(({ role }) => role === 'call').length;
    return done < steps ? [paced(thought), { tool: 'files.list', args: {} }] : paced(thought);
  };
  return withFolder(async (data) => {
    const runtime = await RuntimeProcess.start({ data, fake: false });
    try {
      await connectScriptedModel(runtime, model);
      await runtime.call('settings.update', { ai: { partsAtOnce: count } });
      return await medianTime(runs, () => splitOnce(runtime));
    } finally {
      await runtime.stop('SIGKILL');
      await model.close();
    }
  });
}

async function splitOnce(runtime: RuntimeProcess): Promise<void> {
  const client = await runtime.connect();
  const [agent] = await client.call('agents.list');
  const chat = await client.call('chats.create', { title: 'Bench', agentIds: [agent!.id] });
  await client.subscribe(`runs:${agent!.id}`);
  const settled = new Promise<void>((resolve) => {
    client.onEvent = ({ event, data }) => {
      if (event === 'split.upserted' && (data as SplitGroupView).status === 'gathered') resolve();
    };
  });
  await client.call('messages.send', { conversationId: chat.id, body: 'Split it' });
  await settled;
}
