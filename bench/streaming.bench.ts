import { on, once } from 'node:events';
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import type { Message } from '../common/records/message.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import { gate } from '../fakes/model-server/steps.ts';
import type { RpcClient } from '../tests/support/rpc-client.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { bareRelay } from './bare-relay.ts';
import { percentile, report, timeOf } from './measure.ts';
import { withBareServer, withFolder } from './with-runtime.ts';

const rounds = 31;
const agents = 50;

interface Setup {
  model: ModelServer;
  runtime: RuntimeProcess;
  client: RpcClient;
  conversationId: string;
}

export async function run(): Promise<void> {
  const model = await ModelServer.start({ models: [modelOfWire.chat] });
  await withFolder(async (data) => {
    const runtime = await RuntimeProcess.start({ data, fake: false });
    try {
      await connectScriptedModel(runtime, model);
      const client = await runtime.connect();
      const conversationId = (await client.call('chats.list')).find(({ settings }) => settings.direct)!.id;
      await client.subscribe('org', `chat:${conversationId}`);
      for (const measure of [firstText, longAnswers, manyAgents])
        await measure({ model, runtime, client, conversationId });
    } finally {
      await runtime.stop('SIGKILL');
      await model.close();
    }
  });
}

async function firstText({ model, client, conversationId }: Setup): Promise<void> {
  const medianDelay = async (ask: () => unknown, shown: () => Promise<unknown>) => {
    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const [start, rest] = [gate(), gate()];
      model.reply([start, 'First', rest, ' words <idle/>']);
      await ask();
      const request = await model.nextRequest();
      await sleep(20);
      times.push(await timeOf(() => Promise.all([shown(), start.open()])));
      rest.open();
      await request.closed;
      await sleep(50);
    }
    return percentile(times, 50);
  };
  const ours = await medianDelay(
    () => client.call('messages.send', { conversationId, body: 'Hello' }),
    () => lineHeard(client, ({ body }) => body === 'First'),
  );
  const bare = await withBareServer([bareRelay, model.baseUrl, model.key ?? ''], async ({ port }) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`);
    await once(socket, 'open');
    const shown = async () => {
      for await (const piece of on(socket, 'message')) if (String(piece).includes('First')) return;
    };
    return medianDelay(() => socket.send('Hello'), shown).finally(() => socket.terminate());
  });
  report(
    'ms',
    { label: 'from the model’s first text to the client', value: ours },
    { label: 'a bare relay', value: bare },
  );
}

/** The model writes at a steady pace, so the cost is the runtime's processor time, and what it sends. */
async function longAnswers({ model, runtime, client, conversationId }: Setup): Promise<void> {
  const cost = async (length: number, times: number) => {
    let bytes = 0;
    const count = (frame: Buffer) => (bytes += frame.length);
    client.socket.on('message', count);
    const before = processorMs(runtime);
    for (let n = 0; n < times; n++) {
      model.reply([{ text: 'and so on '.repeat(length / 10), pieceLength: 20, paceMs: 2 }, '<idle/>']);
      const answered = lineHeard(client, ({ state }) => state === 'final');
      await Promise.all([answered, client.call('messages.send', { conversationId, body: 'Go on' })]);
    }
    client.socket.off('message', count);
    return { ms: processorMs(runtime) - before, kb: bytes / 1024 };
  };
  const [short, long] = [await cost(6000, 10), await cost(60_000, 1)];
  const beside = (label: string, unit: 'ms' | 'kb') =>
    report(unit, { label, value: long[unit] }, { label: 'ten answers of a tenth', value: short[unit] });
  beside('processor time for an answer of 60,000 characters', 'ms');
  beside('sent to the client for it', 'kb');
}

async function manyAgents({ model, client }: Setup): Promise<void> {
  const chatIds: string[] = [];
  for (let n = 0; n < agents; n++) {
    const agent = await client.call('agents.create', { name: `Writer ${n}` });
    chatIds.push((await client.call('chats.create', { title: `Story ${n}`, agentIds: [agent.id] })).id);
  }
  await client.subscribe(`chat:${chatIds[0]}`);
  client.onEvent = () => {};
  const callTime = async () => {
    const times: number[] = [];
    for (let n = 0; n < 200; n++) {
      times.push(await timeOf(() => client.call('messages.list', { conversationId: chatIds[0] })));
      await sleep(13);
    }
    return percentile(times, 50);
  };
  const idle = await callTime();
  const before = model.requests.length;
  model.respond = () => ({ text: 'and so on '.repeat(2000), pieceLength: 8, paceMs: 30 });
  for (const conversationId of chatIds) await client.call('messages.send', { conversationId, body: 'Write' });
  for (let waited = 0; model.requests.length < before + agents && waited < 300; waited++) await sleep(100);
  const label = `a call while ${model.requests.length - before} agents stream`;
  report('ms', { label, value: await callTime() }, { label: 'idle', value: idle });
}

function lineHeard(client: RpcClient, test: (line: Message) => boolean): Promise<void> {
  return new Promise((resolve) => {
    client.onEvent = ({ event, data }) => {
      const line = event.startsWith('message.') ? (data as Message) : undefined;
      if (line?.authorKind === 'agent' && test(line)) resolve();
    };
  });
}

/** Linux counts it in hundredths of a second. */
function processorMs({ child }: RuntimeProcess): number {
  const [user, system] = readFileSync(`/proc/${child.pid}/stat`, 'utf8').split(' ').slice(13, 15);
  return (Number(user) + Number(system)) * 10;
}
