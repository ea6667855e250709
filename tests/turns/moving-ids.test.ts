import { once } from 'node:events';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { asObject, asObjects, asText, type JsonObject } from '../../common/json.ts';
import type { NumbersLists } from '../../common/records/numbers.ts';
import { gate } from '../../fakes/model-server/steps.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { talkToModel } from '../support/talk-to-model.ts';

test('a turn that runs while two PCs merge their numbers answers once, in its chat under the new id', async () => {
  const { runtime, model, chatId, agentId, say } = await talkToModel('chat', {
    env: { NODE_OPTIONS: '--inspect-port=0' },
  });
  const [answer, late] = [`<chat to="${chatId}">Halfway.</chat>`, gate()];
  model.reply([answer, late], 'Done.');
  await say('How far are we?');
  const lines = async (id: string) => {
    const all = await runtime.call('messages.list', { conversationId: id });
    return all.filter(({ authorKind }) => authorKind === 'agent').map(({ body }) => body);
  };
  await expect.poll(() => lines(chatId)).toEqual(['Halfway.']);

  const { ids } = await meetOlderPc(runtime);
  const { [chatId]: newChatId = '', [agentId]: newAgentId } = Object.fromEntries(ids);
  late.open();
  await expect.poll(() => lines(newChatId)).toEqual(['Halfway.', 'Done.']);
  const runs = await runtime.call('agents.runs', { id: newAgentId });
  expect(runs.map(({ status, conversationId }) => [status, conversationId])).toEqual([
    ['done', newChatId],
    ['interrupted', newChatId],
  ]);
  const texts = JSON.stringify(model.requests.at(-1)?.body);
  expect([texts.includes(newChatId), texts.includes(`${chatId} `), texts.includes(`"${chatId}`)]).toEqual([
    true,
    false,
    false,
  ]);
  expect(runtime.problems()).toEqual([]);
});

/** An older PC keeps the device number 1, so every id here moves. No method merges numbers yet: the debugger does. */
async function meetOlderPc(runtime: RuntimeProcess): Promise<{ ids: [string, string][] }> {
  const older = {
    n: 1,
    user: 1,
    kind: 'pc',
    name: 'Office',
    key: '',
    ref: 'office',
    commOnly: false,
    addedAt: 0,
  } as const;
  const lists: NumbersLists = { users: [], devices: [older] };
  const debug = await openDebugger(runtime);
  const { result: listener } = await debug('Runtime.evaluate', { expression: "process.listeners('SIGTERM')[0]" });
  const inner = async (of: unknown) => debug('Runtime.getProperties', { objectId: asObject(of).objectId });
  const named = (list: unknown, name: string) => asObject(asObjects(list).find((each) => each.name === name)).value;
  const scopes = asObjects((await inner(named((await inner(listener)).internalProperties, '[[Scopes]]'))).result);
  let handle: unknown;
  for (const { value } of scopes) handle ??= named((await inner(value)).result, 'runtime');
  const { result } = await debug('Runtime.callFunctionOn', {
    objectId: asObject(handle).objectId,
    functionDeclaration: 'function (lists) { return this.services.numbers.exchange(async () => lists); }',
    arguments: [{ value: lists }],
    awaitPromise: true,
    returnByValue: true,
  });
  return asObject(result).value as { ids: [string, string][] };
}

async function openDebugger({ child }: RuntimeProcess) {
  child.kill('SIGUSR1');
  let url: string | undefined;
  while (!url) url = /ws:\S+/.exec(String(await once(child.stderr!, 'data')))?.[0];
  const socket = new WebSocket(url);
  await once(socket, 'open');
  let id = 0;
  return async (method: string, params: JsonObject): Promise<JsonObject> => {
    const request = ++id;
    socket.send(JSON.stringify({ id: request, method, params }));
    for (;;) {
      const [data] = await once(socket, 'message');
      const { id: answered, result, error } = JSON.parse(String(data));
      if (error) throw new Error(asText(error.message));
      if (answered === request) return result;
    }
  };
}
