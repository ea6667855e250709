// Many clients on one chat, beside a bare WebSocket server that only answers and passes each line on to all.
import { setTimeout as sleep } from 'node:timers/promises';
import { RpcClient } from '../tests/support/rpc-client.ts';
import { percentile, report, timeOf } from './measure.ts';
import { residentMb, withBareServer, withRuntime } from './with-runtime.ts';

const loadMs = 60_000;
const pauseMs = 250;

const bareRelay = `
  const server = new (require('ws').WebSocketServer)({ host: '127.0.0.1', port: 0 }, () => console.log(server.address().port));
  server.on('connection', (socket) => socket.on('message', (text) => {
    const { id, method, params } = JSON.parse(text);
    if (method === 'messages.send') {
      const frame = JSON.stringify({ event: 'message.created', data: params });
      for (const client of server.clients) client.send(frame);
    }
    if (id) socket.send(JSON.stringify({ id, result: params }));
  }));`;

interface Server {
  port: number;
  pid: number;
  token?: string;
  chatId: string;
}

export async function run(): Promise<void> {
  await withRuntime(async (runtime) => {
    const [chat] = await runtime.call('chats.list');
    const [agent] = await runtime.call('agents.list');
    // The agent's answers are not what is measured.
    await runtime.call('agents.update', { id: agent!.id, patch: { status: 'paused' } });
    const ours = { port: runtime.port, pid: runtime.child.pid!, token: runtime.token, chatId: chat!.id };
    await withBareServer([bareRelay], (bare) => compare(ours, { ...bare, chatId: chat!.id }));
  });
}

async function compare(ours: Server, bare: Server): Promise<void> {
  const beside = (unit: string, label: string, value: number, baseline: number) =>
    report(unit, { label, value }, { label: 'a bare relay', value: baseline });

  beside('ms', 'from a posted line to its event at the last of 50 clients', await fanOut(ours), await fanOut(bare));

  const [ourLoad, bareLoad] = [await load(ours), await load(bare)];
  for (const percent of [50, 99, 100]) {
    const label = `64 clients for a minute, ${ourLoad.length} calls: ${percent} % answered in`;
    beside('ms', label, percentile(ourLoad, percent), percentile(bareLoad, percent));
  }
  beside('MB', 'memory after it', residentMb(ours.pid), residentMb(bare.pid));
}

function fanOut(server: Server): Promise<number> {
  return withClients(server, 50, async (clients) => {
    const times: number[] = [];
    for (let n = 0; n < 300; n++) {
      const heard = clients.map((client) => new Promise((resolve) => (client.onEvent = resolve)));
      times.push(await timeOf(() => Promise.all([...heard, post(clients[0]!, server)])));
    }
    return percentile(times, 50);
  });
}

/** Every client posts a few lines a second and hears those of all others. Gives the latency of each call. */
function load(server: Server): Promise<number[]> {
  return withClients(server, 64, async (clients) => {
    const latencies: number[] = [];
    const end = performance.now() + loadMs;
    const talk = async (client: RpcClient, index: number) => {
      client.onEvent = () => {};
      await sleep((index * pauseMs) / clients.length);
      while (performance.now() < end) {
        latencies.push(await timeOf(() => post(client, server)));
        await sleep(pauseMs);
      }
    };
    await Promise.all(clients.map(talk));
    return latencies;
  });
}

function post(client: RpcClient, { chatId }: Server): Promise<unknown> {
  const line = { conversationId: chatId, body: 'Please send me the update today.', clientId: crypto.randomUUID() };
  return client.call('messages.send', line);
}

async function withClients<T>(server: Server, count: number, work: (clients: RpcClient[]) => Promise<T>): Promise<T> {
  const clients: RpcClient[] = [];
  try {
    while (clients.length < count) {
      const client = await RpcClient.connect(server.port, { token: server.token });
      clients.push(client);
      await client.subscribe(`chat:${server.chatId}`);
    }
    return await work(clients);
  } finally {
    for (const client of clients) client.socket.close();
    await Promise.all(clients.map(({ closed }) => closed));
  }
}
