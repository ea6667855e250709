import { on, once } from 'node:events';
import { WebSocket } from 'ws';
import type { Message } from '../common/records/message.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import type { RpcClient } from '../tests/support/rpc-client.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { bareRelay } from './bare-relay.ts';
import { percentile, report, timeOf } from './measure.ts';
import { residentMb, withBareServer, withFolder } from './with-runtime.ts';

const rounds = 41;
const linesOfMinute = 10;
const answer = ['At nine, as always. ', 'I bring the cake, and Ben has the keys.'];

/** A call with the free voice, whose model answers at once. */
export async function run(): Promise<void> {
  const model = await ModelServer.start({ models: [modelOfWire.chat] });
  model.respond = () => answer;
  await withFolder(async (data) => {
    const runtime = await RuntimeProcess.start({ data, fake: false });
    try {
      await connectScriptedModel(runtime, model);
      await runtime.call('settings.update', { voice: { engine: 'talker' } });
      const say = await call(await runtime.connect());
      await times(say);
      const ours = percentile(await times(say), 50);
      report(
        'ms',
        { label: 'from the words to the first sentence to be read', value: ours },
        { label: 'a bare relay', value: await bareTime(model) },
      );
      const before = residentMb(runtime.child.pid ?? 0);
      for (let line = 0; line < 10 * linesOfMinute; line++) await say();
      report(
        'MB',
        { label: 'memory after ten more minutes of the call', value: residentMb(runtime.child.pid ?? 0) },
        { label: 'before', value: before },
      );
    } finally {
      await runtime.stop('SIGKILL');
      await model.close();
    }
  });
}

/** Gives what says a line, waits until its answer was read out, and tells how long its first sentence took. */
async function call(client: RpcClient): Promise<() => Promise<number>> {
  const conversationId = (await client.call('chats.list')).find(({ settings }) => settings.direct)?.id;
  await client.subscribe(`chat:${conversationId}`);
  const { callId } = await client.call('calls.start', { conversationId });
  const speech = { source: 'endpoint', live: true, call: callId };
  const heard: Partial<Record<Message['state'], (line: Message) => void>> = {};
  client.onEvent = ({ event, data }) => {
    const line = event.startsWith('message.') ? (data as Message) : undefined;
    if (line?.meta.call?.voice === 'talker' && !line.meta.call.spoken) heard[line.state]?.(line);
  };
  const next = (state: Message['state']) =>
    new Promise<Message>((resolve) => {
      heard[state] = resolve;
    });
  return async () => {
    const [first, whole] = [next('streaming'), next('final')];
    const send = () => client.call('messages.send', { conversationId, body: 'When do we meet?', speech });
    const ms = await timeOf(() => Promise.all([first, send()]));
    const messageId = (await whole).id;
    for (const isOn of [true, false]) await client.call('calls.reading', { callId, messageId, on: isOn });
    return ms;
  };
}

async function times(say: () => Promise<number>): Promise<number[]> {
  const all: number[] = [];
  for (let round = 0; round < rounds; round++) all.push(await say());
  return all;
}

function bareTime(model: ModelServer): Promise<number> {
  return withBareServer([bareRelay, model.baseUrl, model.key ?? ''], async ({ port }) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`);
    await once(socket, 'open');
    const say = () =>
      timeOf(async () => {
        socket.send('Hello');
        for await (const piece of on(socket, 'message')) if (String(piece).includes('nine')) return;
      });
    const all = await times(say);
    socket.terminate();
    return percentile(all, 50);
  });
}
