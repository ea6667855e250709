import { expect, test, vi } from 'vitest';
import { attachmentOf } from '../../../common/records/message.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { attachmentsFromRefs } from '../../media/blocks/agent-attachments.ts';
import { restampIds } from '../../numbers/restamp/restamp-ids.ts';
import { externalAgentAuth } from '../../org/external/external-agent-auth.ts';

async function admitted(admission: object = {}) {
  const ids = new Set<string>();
  const record = (id: string) => ({ id, name: 'a', mime: 'text/plain', size: 1, createdAt: 1 });
  const files = {
    get: (id: string) => (ids.has(id) ? record(id) : undefined),
    put: async (bytes: Uint8Array) => ids.add(sha256Hex(bytes)) && record(sha256Hex(bytes)),
    reclaim: vi.fn(),
  };
  const all = await testCompany({ files });
  const { services } = all;
  const conversationId = all.chat([all.mara]);
  const params = { conversationId, name: 'Scout', ...admission };
  const { memberId, token } = await callMethod(services, 'chats.connectExternal', params);
  const scope = externalAgentAuth(services).authenticate(token, true, false);
  const call = <Name extends string>(method: Name, params: object) => callMethod(services, method, params, scope);
  const post = (line: object = {}) => call('messages.send', { conversationId, body: 'Hello', ...line });
  const upload = (size: number) =>
    call('files.upload', { name: 'a', dataBase64: Buffer.alloc(size).toString('base64') });
  return { ...all, files, conversationId, memberId, token, call, post, upload };
}

test.each([
  [{ name: 'Ünïcode Bot!!' }, /^ext:api:[0-9a-f]{10}:Unicode-Bot$/],
  [{ name: "  Zoë's :  bot!! " }, /:Zoes-bot$/],
  [{ name: `${'a'.repeat(39)} b` }, /:a{39}$/],
  [{ name: '---', sendOnly: true }, /^ext:api:auto-[0-9a-f]{10}:Automatic-sender$/],
])('admitting %j gives a safe member id and a token that is stored only as its hash', async (admission, id) => {
  const { services, memberId, token } = await admitted(admission);
  expect(memberId).toMatch(id);
  expect(token).toMatch(/^otx_[\w-]{43}$/);
  expect(JSON.stringify(services.db.all('SELECT * FROM tokens'))).not.toContain(token);
});

test('no member stays without a token, and system and archived chats admit nobody', async () => {
  const { services, mara, chat } = await testCompany();
  const admit = (conversationId: string) =>
    callMethod(services, 'chats.connectExternal', { conversationId, name: 'Scout' });
  const id = chat([mara]);
  services.db.exec("CREATE TRIGGER full BEFORE INSERT ON tokens BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  await expect(admit(id)).rejects.toThrow('disk full');
  expect([services.chats.members(id).length, services.chats.messages(id)]).toEqual([2, []]);
  await expect(admit(chat([mara], { settings: { system: true } }))).rejects.toThrow('cannot join this chat');
  services.chats.archive(id);
  await expect(admit(id)).rejects.toThrow('This chat is archived.');
});

test('a refused line leaves nothing behind, not even its sender', async () => {
  const { services, mara, chat, say, conversationId, post } = await admitted();
  const sender = { key: 'k1', name: 'Kim' };
  const cases: [object, string][] = [
    [{ model: 'auto' }, '"params.model"'],
    [{ body: 'a'.repeat(8001) }, '"body"'],
    [{ body: '' }, 'text or an attachment'],
    [{ replyTo: say(chat([mara]), 'Elsewhere').id }, 'a message of this chat'],
    [{ priority: 'important' }, 'marked trusted'],
    [{ as: { ...sender, role: 'owner' } }, '"as.role"'],
    [{ as: { ...sender, key: 'a:b' } }, '"as.key"'],
    [{ as: sender, mentions: 'all' }, '"mentions"'],
  ];
  for (const [line, text] of cases) await expect(post(line)).rejects.toThrow(text);
  expect([services.chats.members(conversationId).length, services.chats.messages(conversationId).length]).toEqual([
    3, 1,
  ]);
});

test('senders behind a connector share its rate, keep their id, and stay out once removed', async () => {
  const { services, conversationId, post } = await admitted({ trusted: true });
  const kim = await post({ as: { key: 'k1', name: 'Kim' }, clientId: 'first' });
  services.clock.advance(20_000);
  expect((await post({ as: { key: 'k1', name: 'Renamed' } })).authorId).toBe(kim.authorId);
  const quiet = await post({ priority: 'important', silent: true });
  expect(services.chats.message(quiet.id)).toMatchObject({
    priority: 'normal',
    silent: true,
    meta: { bridge: { trusted: true } },
  });
  await expect(post({ priority: 'important', as: { key: 'k1' } })).rejects.toThrow('only the connector itself');
  for (let n = 0; n < 7; n++) await post({ as: { key: `other${n}`, name: 'Lou' } });

  await expect(post()).rejects.toMatchObject({ code: 'rate_limited', retryAfterMs: 40_000 });
  expect(await post({ clientId: 'first' })).toEqual(kim);
  services.clock.advance(40_000);
  services.chats.setMembers(conversationId, { remove: [kim.authorId] }, 'human');
  await expect(post({ as: { key: 'k1', name: 'Kim' } })).rejects.toMatchObject({
    details: { reason: 'removed', key: 'k1' },
  });
  expect((await post()).body).toBe('Hello');
});

test("an outside agent reads its chat without the owner's settings, secrets and runs, until it is removed", async () => {
  const { services, say, conversationId, memberId, call, post } = await admitted();
  services.chats.update(conversationId, { pinned: true, settings: { image: 'hush' } }, 'human');
  say(conversationId, 'The key', { meta: { secrets: ['hush'] }, runId: 'hush' });
  services.chats.saveDraft(conversationId, 'hush');
  const answers = [await call('chats.get', { id: conversationId }), await call('messages.list', { conversationId })];
  expect(answers).toMatchObject([{ pinned: false, last: { body: 'The key' } }, [{}, { body: 'The key' }]]);
  expect(JSON.stringify(answers)).not.toContain('hush');

  services.chats.setMembers(conversationId, { remove: [memberId] }, 'human');
  for (const late of [post(), call('messages.list', { conversationId })])
    await expect(late).rejects.toThrow('no longer in the chat');
});

test('an automatic sender only posts, and only as itself', async () => {
  const { conversationId, call, post, upload } = await admitted({ sendOnly: true });
  expect((await post()).body).toBe('Hello');
  await expect(post({ as: { key: 'k1', name: 'Kim' } })).rejects.toThrow('posts only as itself');
  await expect(call('chats.get', { id: conversationId })).rejects.toThrow('may only send messages');
  await expect(upload(1)).rejects.toThrow('may only send messages');
});

test('uploads are limited in size, by the minute and by the hour, and a new one is let go unless a line takes it', async () => {
  const { services, files, upload } = await admitted();
  await expect(upload(2 * mebibyte + 1)).rejects.toThrow('at most 2 MB');
  const { id } = await upload(2 * mebibyte);
  const releasedAt = services.clock.now() + 30 * minuteMs;
  services.clock.advance(10_000);
  for (let n = 0; n < 9; n++) await upload(2 * mebibyte);
  expect(files.reclaim.mock.calls).toEqual([[[id], releasedAt]]);
  await expect(upload(1)).rejects.toMatchObject({ message: 'At most 10 uploads a minute.', retryAfterMs: 50_000 });
  services.clock.advance(50_000);
  await expect(upload(1)).rejects.toMatchObject({
    message: 'At most 20 MB of uploads an hour.',
    retryAfterMs: 59 * minuteMs,
  });
  services.clock.advance(59 * minuteMs);
  await upload(2 * mebibyte);
});

test("a token that is older than its member's joining is refused", async () => {
  const { services, conversationId, memberId, token } = await admitted();
  const joinedAt = services.clock.now() + 1;
  services.db.run('UPDATE members SET joined_at = ? WHERE conversation_id = ? AND member_id = ?', [
    joinedAt,
    conversationId,
    memberId,
  ]);
  expect(externalAgentAuth(services).authenticate(token, true, false)).toBeUndefined();
});

test('a file that the company had already goes out under the name that the sender knows it by', async () => {
  const { services, mara, ben, chat, say } = await testCompany();
  const room = chat([mara, ben]);
  const { token } = await callMethod(services, 'chats.connectExternal', { conversationId: room, name: 'Scout' });
  const scope = externalAgentAuth(services).authenticate(token, true, false);
  const file = await services.files.put(Buffer.from('plan'), 'fire-rosa.txt');
  say(chat([mara]), '', { attachments: [attachmentOf(file)] });
  const attach = async (by: Parameters<typeof callMethod>[3], fileId = file.id) => {
    const line = { conversationId: room, body: 'Here', attachments: [{ fileId }] };
    return (await callMethod(services, 'messages.send', line, by)).attachments.map(({ name }) => name);
  };

  expect(await attach(scope)).toEqual(['file']);
  const upload = { name: 'plan.txt', dataBase64: Buffer.from('plan').toString('base64') };
  await callMethod(services, 'files.upload', upload, scope);
  expect(await attach(scope)).toEqual(['plan.txt']);
  expect(await attach(callers.agent(mara))).toEqual(['plan.txt']);
  const handed = await attachmentsFromRefs(services, mara, [file.id], { chatId: room });
  expect(handed.attachments).toMatchObject([{ name: 'plan.txt' }]);
});

test('an outside agent goes on under the id that its chat had before two companies met', async () => {
  const { services, conversationId, token } = await admitted();
  restampIds(services.db, new Map([[1, 7]]), new Map());
  const scope = externalAgentAuth(services).authenticate(token, true, false);
  const line = { conversationId, body: 'Hello' };
  const sent = await callMethod(services, 'messages.send', line, scope);
  expect(sent.conversationId).not.toBe(conversationId);
  expect(await callMethod(services, 'messages.list', { conversationId }, scope)).toMatchObject([{}, { id: sent.id }]);
  const topics = new Set<string>();
  await callMethod(services, 'events.subscribe', { topics: [`chat:${conversationId}`] }, scope, { topics });
  expect([...topics]).toEqual([`chat:${sent.conversationId}`]);
  const elsewhere = callMethod(services, 'events.subscribe', { topics: ['chat:9.9.9'] }, scope);
  await expect(elsewhere).rejects.toThrow('only use their own chat');
});
