import type { Run } from '../common/records/run.ts';
import { type WireName, wireNames } from '../fakes/model-server/model-request.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import type { Services } from '../runtime/services.ts';
import { cachedText, repeatedChars } from '../tests/support/cached-text.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { medianTime, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

export async function run(): Promise<void> {
  for (const wire of wireNames) {
    const texts = await withTalk(wire, 0, async (turn, model) => {
      for (let count = 0; count < 10; count++) await turn(count);
      return model.requests.map(cachedText);
    });
    const shares = texts.slice(1).map((text, index) => (100 * repeatedChars(texts[index] ?? '', text)) / text.length);
    const mean = shares.reduce((sum, share) => sum + share) / shares.length;
    const label = `${wire}: repeats the request before (least ${Math.min(...shares).toFixed(0)} %)`;
    report('%', { label, value: mean }, { label: 'the aim', value: 90 });
  }

  const turnTime = (items: number) => withTalk('chat', items, (turn) => medianTime(30, turn));
  const [young, old] = [await turnTime(0), await turnTime(100_000)];
  report('ms', { label: 'a turn after 100,000 folded items', value: old }, { label: 'a new agent', value: young });
}

type Work<T> = (turn: (count: number) => Promise<unknown>, model: ModelServer) => Promise<T>;

async function withTalk<T>(wire: WireName, oldItems: number, work: Work<T>): Promise<T> {
  const model = await ModelServer.start({ models: [modelOfWire[wire]] });
  const withRuntime = async <R>(data: string, use: (runtime: RuntimeProcess) => Promise<R>) => {
    const runtime = await RuntimeProcess.start({ data, fake: false });
    return use(runtime).finally(() => runtime.stop());
  };
  return withFolder(async (data) => {
    await withRuntime(data, (runtime) => connectScriptedModel(runtime, model, wire));
    if (oldItems > 0) await withServices(data, (services) => addFoldedItems(services, oldItems));
    return withRuntime(data, async (runtime) => work(await turnsOn(runtime, model), model));
  }).finally(() => model.close());
}

/** Every other turn makes a tool call. */
async function turnsOn(runtime: RuntimeProcess, model: ModelServer) {
  const client = await runtime.connect();
  const chat = (await client.call('chats.list')).find(({ settings }) => settings.direct)!;
  await client.subscribe(`runs:${chat.members.find(({ kind }) => kind === 'agent')?.memberId}`);
  return (count: number) => {
    if (count % 2 === 0) model.reply(['I look.', { tool: 'agents.list', args: {} }]);
    model.reply(`${'Here is what I found. '.repeat(20)}<idle/>`);
    const ended = new Promise<void>((resolve) => {
      client.onEvent = ({ event, data }) => event === 'run.upserted' && (data as Run).endedAt && resolve();
    });
    return Promise.all([ended, client.call('messages.send', { conversationId: chat.id, body: `Question ${count}` })]);
  };
}

function addFoldedItems({ db, agents, ledger }: Services, count: number): void {
  const fields = {
    kind: 'message',
    createdAt: 1,
    tokens: 50,
    title: 'Old',
    state: 'hidden',
    applied: 'hidden',
  } as const;
  db.tx(() => {
    for (const { id } of agents.list()) {
      const store = ledger.store(id, 'main');
      for (let order = 1; order <= count; order++)
        store.insert({ ...fields, itemId: `m${order}`, order }, { text: 'Old' });
      store.reindex([]);
    }
  });
}
