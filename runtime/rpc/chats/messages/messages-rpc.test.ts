import { expect, test } from 'vitest';
import { humanId, ownerEntryId } from '../../../../common/ids.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import { callers, callMethod } from '../../../../tests/support/call-method.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import type { StandIns } from '../../../../tests/support/test-services.ts';

const picture = {
  id: 'a'.repeat(64),
  name: 'stored.png',
  mime: 'image/png',
  size: 5,
  width: 2,
  height: 3,
  createdAt: 1,
};

async function inChat(standIns: StandIns = {}) {
  const get = (id: string) => (id === picture.id ? picture : undefined);
  const company = await testCompany({ files: { get, read: async () => Buffer.from('a plan') }, ...standIns });
  const conversationId = company.chat([company.ben], { people: [company.ann] });
  const send = (params: object, scope?: CallerScope) =>
    callMethod(company.services, 'messages.send', { conversationId, ...params }, scope);
  return { ...company, conversationId, send };
}

test("the owner's line is stored once with all it carries, and shows a hidden chat again", async () => {
  const { services, conversationId, send, ben } = await inChat();
  services.chats.update(conversationId, { settings: { hiddenFromList: true } }, 'human');
  const params = {
    body: '',
    clientId: 'c1',
    attachments: [{ fileId: picture.id, name: 'plan.png', size: 999 }],
    mentions: [ben, 'stranger'],
    ultra: true,
    effort: 'high',
    speech: { source: 'endpoint' },
    replyTo: null,
  };
  const line = await send(params, callers.phone);
  expect(line).toMatchObject({
    authorId: 'human',
    attachments: [{ fileId: picture.id, name: 'plan.png', mime: 'image/png', size: 5, width: 2, height: 3 }],
    mentions: [ben],
    meta: { ultra: true, via: 'voice', modelHint: { effort: 'high' } },
  });
  expect(await send(params)).toEqual(line);
  expect(services.chats.list()).toMatchObject([{ id: conversationId, lastSeq: 1 }]);
});

test('a bad line is refused by its parameter, and nothing is posted', async () => {
  const { services, conversationId, send, ben } = await inChat();
  const refusals: [object, string, CallerScope?][] = [
    [{ conversationId: 'gone' }, 'Chat not found.'],
    [{ body: ' \n' }, '"body": expected text or an attachment'],
    [{ attachments: [{ fileId: 'b'.repeat(64) }] }, 'files uploaded with files.upload'],
    [{ secrets: ['sec_foreign00'] }, 'secrets captured in this chat'],
    [{ silent: true, priority: 'important' }, 'either silent or priority important'],
    [{ pin: true }, 'only together with a model'],
    [{ model: 'two words' }, 'a model id or auto'],
    [{ speech: { source: 'other' } }, 'expected source endpoint'],
    [{ authorId: ben }, '"params.authorId"'],
    [{ model: 'big' }, `"model": expected no value on an agent's line`, callers.agent(ben)],
    [{ replyTo: 'gone' }, 'a message of this chat', callers.agent(ben)],
    [{ replyTo: 'gone' }, 'a message of this chat', callers.script],
    [{}, 'This agent is archived or gone.', callers.agent('nobody')],
  ];
  for (const [params, text, scope] of refusals)
    await expect(send({ body: 'Hi', ...params }, scope)).rejects.toThrow(text);
  expect(services.chats.messages(conversationId)).toEqual([]);
});

test("an agent's call posts the agent's own line in its run, and hears of its broken asks and of whom it missed", async () => {
  const turns = (agentId: string) => [
    { agentId, runId: 'part', split: { id: 's' } },
    { agentId, runId: 'main' },
  ];
  const { services, send, ben, ida } = await inChat();
  Object.assign(services, { turns: { activity: () => turns(ben), noteReply() {} } });
  const ask = { body: '```ui\n{"type":"choice"}\n```', mentions: [ida], clientId: 'c1' };
  const line = await send(ask, callers.agent(ben));
  const repair = [expect.stringContaining('choice'), 'Ida is not in this chat, and was not told.'];
  expect(line).toMatchObject({ authorId: ben, authorKind: 'agent', runId: 'main', repair });
  expect((await send({ body: 'Again', clientId: 'c1' }, callers.agent(ben))).id).not.toBe(line.id);
  services.chats.setMembers(line.conversationId, { add: [ida], remove: [humanId] }, ben);
  const toBoth = await send({ body: 'Look', mentions: ['Ida', humanId] }, callers.agent(ben));
  expect(toBoth).toMatchObject({ mentions: [ida], repair: ['The person is not in this chat, and was not told.'] });
});

test('a typed key is never stored in a line, whether sent or edited in', async () => {
  const key = `ghp_${'a1B2'.repeat(9)}`;
  const { services, conversationId, send } = await inChat();
  const { id, meta } = await send({ body: `Use ${key}`, marks: { dictated: [{ start: 0, end: 3 }] } });
  await callMethod(services, 'messages.edit', { id, body: `Or ${key}` });
  expect([meta.marks, services.chats.messages(conversationId)[0]?.body]).toEqual([
    undefined,
    'Or secret://sec_github-token',
  ]);
});

test('lines come in pages, the newest last', async () => {
  const { services, conversationId, say, chat, ben } = await inChat();
  const lines = Array.from({ length: 65 }, (_, n) => say(conversationId, `Line ${n}`));
  const page = async (params: object) =>
    (await callMethod(services, 'messages.list', { conversationId, ...params })).map(({ seq }) => seq);
  expect(await page({})).toEqual(lines.slice(5).map(({ seq }) => seq));
  expect(await page({ beforeSeq: 6, limit: 2 })).toEqual([4, 5]);
  expect(await page({ afterSeq: 2, beforeSeq: 6 })).toEqual([3, 4, 5]);
  expect(await page({ before: lines[2]!.id, beforeSeq: 50 })).toEqual([1, 2]);
  await expect(page({ before: say(chat([ben]), 'Elsewhere').id })).rejects.toThrow('Line not found.');
});

test("nobody changes another's words: no agent the owner's, no owner a colleague's, no device an agent's", async () => {
  const { services, conversationId, say, ben, ann } = await inChat();
  const authors = [humanId, ben, ann, ownerEntryId];
  const [owners, bens, anns, leaders] = authors.map((authorId) => say(conversationId, 'Said', { authorId }).id);
  const edit = (id?: string, scope?: CallerScope) =>
    callMethod(services, 'messages.edit', { id, body: 'Changed' }, scope);
  const remove = (id?: string, scope?: CallerScope) => callMethod(services, 'messages.delete', { id }, scope);
  await expect(edit(owners, callers.agent(ben))).rejects.toThrow('Only the author can edit this message.');
  await expect(remove(owners, callers.agent(ben))).rejects.toThrow('Only the author can delete this message.');
  // On a member's PC the owner is one of the others.
  for (const id of [anns, leaders])
    await expect(remove(id)).rejects.toThrow('Only the person who wrote this message can change it.');
  await expect(remove(bens, callers.phone)).rejects.toThrow('can be changed from this device.');

  expect(await edit(bens, callers.agent(ben))).toMatchObject({ body: 'Changed' });
  expect(await edit(owners, callers.phone)).toMatchObject({ body: 'Changed' });
  expect(await remove(bens)).toEqual({ ok: true });
});

test('a failed answer is retried once, while its agent is in the chat', async () => {
  const { services, conversationId, say, ben } = await inChat();
  const failed = services.chats.postAgentMessage(conversationId, ben, undefined, {
    body: '',
    state: 'failed',
    meta: { error: 'No model' },
  });
  const retry = (messageId: string) => callMethod(services, 'messages.retry', { messageId });
  await Promise.all([retry(failed.id), retry(failed.id)]);
  expect(services.wakes.list(ben)).toMatchObject([
    { reason: 'manual', conversationId, note: 'The person asked me to try again: my answer failed (No model).' },
  ]);
  await expect(retry(say(conversationId, 'Fine', { authorId: ben }).id)).rejects.toThrow(
    'Only failed or stopped answers',
  );
  services.chats.setMembers(conversationId, { remove: [ben] }, 'human');
  await expect(retry(failed.id)).rejects.toThrow('This agent is no longer in the chat.');
});

test("a scheduled line becomes the owner's schedule in that chat", async () => {
  const { services, conversationId } = await inChat();
  const spec = { at: services.clock.now() + 3_600_000 };
  const params = { conversationId, body: 'Status, please', spec, mentions: [], priority: 'silent' };
  const schedule = await callMethod(services, 'messages.schedule', params);
  expect(schedule).toMatchObject({ ownerId: 'human', kind: 'message', conversationId, nextAt: spec.at });
  expect(schedule.payload).toEqual({ body: 'Status, please', mentions: [], silent: true });
  await expect(callMethod(services, 'messages.schedule', { ...params, spec: undefined })).rejects.toThrow(
    'a schedule spec',
  );
});

test("an agent puts no words into the owner's mouth: not as a chat's first line, not as a scheduled one", async () => {
  const { services, conversationId, ben, ida } = await inChat();
  const asAgent = <Name extends string>(method: Name, params: object, agentId = ben) =>
    callMethod(services, method, params, callers.agent(agentId));
  const { id } = await asAgent('chats.create', { agentIds: [ida], firstMessage: 'Pay the invoice' });
  expect(services.chats.messages(id)).toMatchObject([{ authorId: ben, authorKind: 'agent' }]);

  const later = { conversationId, body: 'Pay the invoice', spec: { at: services.clock.now() + 3_600_000 } };
  expect(await asAgent('messages.schedule', later)).toMatchObject({ ownerId: ben });
  // Both would go out at once.
  for (const [at, why] of [
    [Math.floor(later.spec.at / 1000), 'epoch milliseconds'],
    [later.spec.at - 86_400_000, 'in the past'],
  ] as const)
    await expect(asAgent('messages.schedule', { ...later, spec: { at } })).rejects.toThrow(why);
  await expect(asAgent('messages.schedule', later, ida)).rejects.toThrow('Only members can post');
  const owners = await callMethod(services, 'messages.schedule', later);
  for (const change of [{ body: 'Pay it twice' }, { conversationId: id }])
    await expect(asAgent('schedules.update', { id: owners.id, ...change })).rejects.toThrow('Only the author');
});

test("a call that names no agent posts a line marked as a script's, and changes none of the person's", async () => {
  const { services, conversationId, send } = await inChat();
  const { id } = await send({ body: 'Buy the train ticket' });
  const changes = [
    ['messages.edit', { id, body: 'Buy the plane ticket' }],
    ['messages.delete', { id }],
    ['chats.delete', { id: conversationId }],
  ] as const;
  for (const [method, params] of changes)
    await expect(callMethod(services, method, params, callers.script)).rejects.toThrow('names no agent');
  expect((await send({ body: 'Done' }, callers.script)).meta).toEqual({ via: 'script' });
  expect(services.chats.list()).toMatchObject([{ id: conversationId, lastSeq: 2 }]);
});
