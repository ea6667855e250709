import type { Run } from '../common/records/run.ts';
import { type WireName, wireNames } from '../fakes/model-server/model-request.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import { cachedText, repeatedChars } from '../tests/support/cached-text.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { medianTime, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const oldItems = 100_000;

export async function run(): Promise<void> {
  for (const wire of wireNames) {
    const texts = await withFolder((data) =>
      withTalk(data, wire, async (turn, model) => {
        for (let count = 0; count < 10; count++) await turn(count);
        return model.requests.map(cachedText);
      }),
    );
    const shares = texts.slice(1).map((text, index) => (100 * repeatedChars(texts[index] ?? '', text)) / text.length);
    const mean = shares.reduce((sum, share) => sum + share) / shares.length;
    const label = `${wire}: repeats the request before (least ${Math.min(...shares).toFixed(0)} %)`;
    report('%', { label, value: mean }, { label: 'the aim', value: 90 });
  }

  const turnTime = (data: string) => withTalk(data, 'chat', (turn) => medianTime(30, turn));
  const young = await withFolder(turnTime);
  const old = await withFolder(async (data) => {
    await (await RuntimeProcess.start({ data, fake: false })).stop();
    await withServices(data, ({ db, org, ledger }) =>
      db.tx(() => {
        for (const { id } of org.list()) {
          const store = ledger.store(id, 'main');
          const fields = {
            kind: 'message',
            createdAt: 1,
            tokens: 50,
            title: 'Old',
            state: 'hidden',
            applied: 'hidden',
          } as const;
          for (let order = 1; order <= oldItems; order++)
            store.insert({ ...fields, itemId: `m${order}`, order }, { text: 'Old' });
          store.reindex([]);
        }
      }),
    );
    return turnTime(data);
  });
  report('ms', { label: 'a turn after 100,000 folded items', value: old }, { label: 'a new agent', value: young });
}

/** Every other turn makes a tool call. */
async function withTalk<T>(
  data: string,
  wire: WireName,
  work: (turn: (count: number) => Promise<unknown>, model: ModelServer) => Promise<T>,
): Promise<T> {
  const model = await ModelServer.start({ models: [modelOfWire[wire]] });
  const runtime = await RuntimeProcess.start({ data, fake: false });
  try {
    await connectScriptedModel(runtime, model, wire);
    const client = await runtime.connect();
    const chat = (await client.call('chats.list')).find(({ settings }) => settings.direct)!;
    await client.subscribe(`runs:${chat.members.find(({ kind }) => kind === 'agent')?.memberId}`);
    return await work((count) => {
      if (count % 2 === 0) model.reply(['I look.', { tool: 'agents.list', args: {} }]);
      model.reply(`${'Here is what I found. '.repeat(20)}<idle/>`);
      const ended = new Promise<void>((resolve) => {
        client.onEvent = ({ event, data }) => event === 'run.upserted' && (data as Run).endedAt && resolve();
      });
      return Promise.all([ended, client.call('messages.send', { conversationId: chat.id, body: `Question ${count}` })]);
    }, model);
  } finally {
    await runtime.stop('SIGKILL');
    await model.close();
  }
}
