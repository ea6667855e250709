import { expect, test } from 'vitest';
import { newId } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { callers, callMethod } from '../../../../tests/support/call-method.ts';
import { addColleague } from '../../../../tests/support/colleague.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { colleagueUpload } from './colleague-upload.ts';

async function company() {
  const all = await testCompany();
  const { services, ben } = all;
  const shop = services.agents.spaces.save({ name: 'Shop' }).id;
  services.agents.update(ben, { spaceId: shop });
  const join = (input: Parameters<typeof addColleague>[1]) => {
    const { id, scope } = addColleague(services, input);
    const call = <Name extends string>(method: Name, params?: unknown) => callMethod(services, method, params, scope);
    const outcome = (method: string, params?: unknown) =>
      call(method, params).then(
        () => 'ok',
        ({ message }) => message,
      );
    return { id, call, outcome };
  };
  return {
    ...all,
    join,
    pia: join({ name: 'Pia', scopes: { spaces: [shop] } }),
    carl: join({ name: 'Carl', role: 'ceo' }),
  };
}

test('a colleague starts chats within their scopes; the owner is in them only when named', async () => {
  const { services, ben, theo, pia, join } = await company();
  const refusals: [object, string][] = [
    [{ agentIds: [], people: ['human'] }, 'at least one agent or person'],
    [{ agentIds: [theo] }, 'You may not work with this agent.'],
    [{ agentIds: ['ag_missing0'] }, 'You may not work with this agent.'],
    [{ agentIds: [ben], people: ['per_missing0'] }, 'This person is not in the organisation.'],
  ];
  for (const [params, text] of refusals) expect(await pia.outcome('chats.create', params)).toContain(text);
  const guest = join({ name: 'Gil', scopes: { spaces: 'all', startChats: false } });
  expect(await guest.outcome('chats.create', { agentIds: [ben] })).toContain('You may not start chats here.');

  const membersOf = ({ id }: Conversation) => services.chats.members(id).map(({ memberId }) => memberId);
  const own = await pia.call('chats.create', { agentIds: [ben], firstMessage: 'Hello' });
  expect([own.createdBy, own.settings, membersOf(own)]).toEqual(['human', {}, [pia.id, ben]]);
  expect(services.chats.messages(own.id)).toMatchObject([{ authorId: pia.id }]);
  expect(membersOf(await pia.call('chats.create', { agentIds: [], people: ['owner'] }))).toEqual(['human', pia.id]);
});

test('nobody takes the place of a line that the app is about to write', async () => {
  const { services, ben, pia, chat } = await company();
  const conversationId = chat([ben], { people: [pia.id] });
  const ofApp = { conversationId, clientId: 'sch:1.1.9:1798444800000' };
  const sent = { ...ofApp, body: 'First' };
  expect(await pia.outcome('messages.send', sent)).toBe('ok');
  const open = chat([ben]);
  await callMethod(services, 'messages.send', { ...sent, conversationId: open }, callers.script);
  for (const id of [conversationId, open]) {
    const line = services.chats.send({ ...ofApp, conversationId: id, authorId: 'human', body: 'Stand-up' });
    expect(line.body).toBe('Stand-up');
    // Nor is a script shown the person's line under its id.
    if (id === open) {
      const answer = await callMethod(
        services,
        'messages.send',
        { ...sent, conversationId: id, clientId: line.id },
        callers.script,
      );
      expect(answer.body).toBe('First');
    }
  }
});

test('who may change the members of a chat', async () => {
  const { services, mara, ben, theo, ann, pia, carl, chat } = await company();
  const by = (createdBy: string) => chat([mara], { createdBy, people: [pia.id, ann] });
  const orphaned = by(ann);
  services.chats.setMembers(orphaned, { remove: [ann] }, ann);
  const notYours = 'Only the one who started this chat changes its members. You can leave it.';
  const cases: [typeof pia, chatId: string, object, string][] = [
    [pia, by('human'), { remove: ['human'] }, 'ok'],
    [pia, by('human'), { remove: ['human'], lead: null }, notYours],
    [pia, by('human'), { remove: ['owner'] }, notYours],
    [pia, by(mara), { add: [ben] }, notYours],
    [pia, by(ann), { add: [ben] }, notYours],
    [pia, orphaned, { add: [ben], lead: ben }, 'ok'],
    [pia, by(pia.id), { add: [theo] }, 'You may not work with this agent.'],
    [pia, by(pia.id), { add: ['ext:api:0123456789:Bot'] }, 'You may not work with this agent.'],
    [pia, by(pia.id), { lead: mara }, 'You may not work with this agent.'],
    [carl, by('human'), { remove: [pia.id] }, 'ok'],
    [carl, by('human'), { remove: ['owner'] }, 'The owner leaves chats only by himself.'],
  ];
  for (const [who, id, change, outcome] of cases) {
    expect(await who.outcome('chats.members', { id, ...change }), JSON.stringify(change)).toBe(outcome);
  }
});

test("a colleague's line is checked key by key, and only a line that is posted makes a CEO a member", async () => {
  const { services, mara, carl, chat } = await company();
  const conversationId = chat([mara]);
  const refused: [object, string][] = [
    [{ model: 'auto' }, '"params.model"'],
    [{ body: ' ' }, 'text or an attachment'],
    [{ body: 7 }, '"body"'],
    [{ mentions: 'owner' }, '"mentions"'],
    [{ priority: 'important', silent: true }, '"silent"'],
    [{ speech: 'yes' }, 'speech'],
    [{ ultra: 1 }, '"ultra"'],
  ];
  const line = { conversationId, body: 'Hello' };
  for (const [params, text] of refused)
    expect(await carl.outcome('messages.send', { ...line, ...params })).toContain(text);
  await carl.call('chats.markRead', { id: conversationId, seq: 1 });
  expect(services.chats.isMember(conversationId, carl.id)).toBe(false);

  const sent = await carl.call('messages.send', { ...line, mentions: ['owner'] });
  expect([sent.authorId, sent.mentions]).toEqual(['human', ['owner']]);
  expect(services.chats.message(sent.id)).toMatchObject({ authorId: carl.id, mentions: ['human'] });
  services.chats.archive(conversationId);
  expect(await carl.outcome('messages.send', line)).toBe('This chat is archived.');
});

test('a line from before joining answers like a missing one', async () => {
  const { services, mara, pia, chat, say } = await company();
  const conversationId = chat([mara]);
  const early = say(conversationId, 'Budget').id;
  services.clock.advance(1);
  services.chats.setMembers(conversationId, { add: [pia.id] }, 'human');
  const outcomes = async (id: string) => [
    await pia.outcome('messages.list', { conversationId, before: id }),
    await pia.outcome('messages.edit', { id, body: 'Mine' }),
    await pia.outcome('messages.delete', { id }),
  ];
  expect(await outcomes(early)).toEqual(await outcomes('msg_missing0'));
  expect(await pia.call('chats.search', { text: 'budget' })).toEqual([]);
  expect(await pia.call('chats.get', { id: conversationId })).not.toHaveProperty('last');
});

test('pages are filled with what was said while the colleague was in the chat', async () => {
  const { services, mara, pia, chat, say } = await company();
  const conversationId = chat([mara]);
  const move = (change: { add?: string[]; remove?: string[] }) => {
    services.clock.advance(1);
    services.chats.setMembers(conversationId, change, 'human', { quiet: true });
  };
  const sayAll = (...lines: string[]) => lines.forEach((line) => void say(conversationId, line));
  const pages = async () => {
    const list = (page: object) => pia.call('messages.list', { conversationId, limit: 2, ...page });
    return (await Promise.all([list({}), list({ afterSeq: 0 })])).map((lines) => lines.map(({ body }) => body));
  };
  sayAll('Early', 'Earlier plans', 'Early end');
  move({ add: [pia.id] });
  sayAll('Welcome');
  expect(await pages()).toEqual([['Welcome'], ['Welcome']]);
  move({ remove: [pia.id] });
  sayAll('Away', 'Still away', 'Away yet');
  move({ add: [pia.id] });
  sayAll('Again');
  expect(await pages()).toEqual([
    ['Welcome', 'Again'],
    ['Welcome', 'Again'],
  ]);
});

test('a colleague attaches a file only after uploading it into that chat, under the name they gave it', async () => {
  const { services, mara, pia, chat } = await company();
  const [own, other, closed] = [chat([mara], { people: [pia.id] }), chat([mara], { people: [pia.id] }), chat([mara])];
  const bytes = Buffer.from('abc');
  const stored = await services.files.put(bytes, 'salaries.txt');
  const upload = (conversationId: string) =>
    colleagueUpload(services, services.people.require(pia.id), 'dev_1', {
      uploadId: newId('up'),
      index: 0,
      bytes,
      final: true,
      name: '../up/con.a?b.pdf. ',
      conversationId,
    });
  const attaching = (conversationId: string, fileId = stored.id) => ({
    conversationId,
    body: '',
    attachments: [{ fileId }],
  });

  const hidden = await pia.outcome('messages.send', attaching(own));
  expect(hidden).toContain('files of your own chats');
  expect(await pia.outcome('messages.send', attaching(own, 'b'.repeat(64)))).toBe(hidden);
  await expect(upload(closed)).rejects.toThrow('Chat not found.');
  const name = '_con.a_b.pdf';
  expect((await upload(own)).file).toEqual({ ...stored, name, createdAt: services.clock.now() });
  expect(await pia.outcome('messages.send', attaching(other))).toBe(hidden);
  expect(await pia.call('messages.send', attaching(own))).toMatchObject({ attachments: [{ name }] });
  expect(await pia.call('messages.send', attaching(other))).toMatchObject({ attachments: [{ name }] });
});
