import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { draftLineId } from '../../../common/chats/draft-line.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { Device } from '../../../common/records/device.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { admitColleague, pairPhone } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { updateForPeer } from '../../devices/tools/update-this-pc.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';

describe('events', () => {
  test('a connection keeps the topics it may hear, up to 256', async () => {
    const services = await testServices();
    const topics = new Set<string>();
    const subscribe = (asked: unknown, method = 'events.subscribe') =>
      callMethod(services, method, { topics: asked }, callers.lanPhone, { topics });
    const chats = (from: number, count: number) => Array.from({ length: count }, (_, n) => `chat:1.1.${from + n}`);
    await subscribe(['browser:a', 'chats']);
    expect([...topics]).toEqual(['chats']);
    await expect(subscribe(undefined)).rejects.toThrow('expected a list of at most 64 topics.');
    await expect(subscribe(chats(0, 65))).rejects.toThrow('expected a list of at most 64 topics.');
    await expect(subscribe(['org', 'chat:'])).rejects.toThrow("expected topics like 'chats'");
    for (let from = 0; from < 250; from += 50) await subscribe(chats(from, 50));
    await expect(subscribe(chats(250, 6))).rejects.toMatchObject({ code: 'conflict' });
    await subscribe([...chats(245, 10), 'chat:1.1.254']);
    await subscribe(['chats', 'tasks'], 'events.unsubscribe');
    expect(topics.size).toBe(255);
  });
});

describe('settings', () => {
  test('who may change what', async () => {
    const { services, mara } = await testCompany();
    const refused: [CallerScope, object, string][] = [
      [
        callers.lanPhone,
        { notifications: {}, voice: {} },
        'over plain LAN http only the look and notifications change.',
      ],
      [callers.lanPhone, { preferences: { keepPcAwake: null } }, 'This setting changes the PC'],
      [callers.agent(mara), { security: null }, "The security mode and its switches are the person's"],
      [callers.script, { security: {} }, "The security mode and its switches are the person's"],
      [callers.window, { colour: {} }, 'Invalid setting colour: expected a known settings section.'],
      [callers.window, { profile: null }, 'Invalid setting profile: expected an object.'],
    ];
    for (const [scope, patch, text] of refused)
      await expect(callMethod(services, 'settings.update', patch, scope)).rejects.toThrow(text);
    await callMethod(services, 'settings.update', { preferences: { theme: 'dark' } }, callers.lanPhone);
    const changed = await callMethod(
      services,
      'settings.update',
      { calls: { ringNight: 'phone-sound' } },
      callers.agent(mara),
    );
    expect(changed).toMatchObject({ preferences: { theme: 'dark' }, calls: { ringNight: 'phone-sound' } });
  });

  test('a change of security is logged with its author, and the log keeps the newest 50', async () => {
    const { services, mara } = await testCompany();
    const log = () => callMethod(services, 'settings.securityLog');
    await callMethod(services, 'settings.update', { library: { publish: false } }, callers.agent(mara));
    const security = { mode: 'trust', money: 'ask', message: 'ask', otherPcs: 'no' };
    await callMethod(services, 'settings.update', { security }, callers.phone);
    const by = { kind: 'phone', name: "The owner's phone" };
    expect(await log()).toMatchObject([
      // It counts as a message, until the person says otherwise.
      { field: 'security.feedback', from: 'yes', to: 'ask', by },
      { field: 'security.otherPcs', from: 'yes', to: 'no', by },
      { field: 'security.money', from: 'yes', to: 'ask', by },
      { field: 'security.message', from: 'yes', to: 'ask', by },
      { field: 'libraryPublish', from: 'on', to: 'off', by: { kind: 'agent', name: 'Mara' } },
    ]);
    for (let n = 0; n < 50; n++) services.settings.update({ security: { money: n % 2 ? 'ask' : 'yes' } });
    const full = await log();
    expect([full.length, full[0]?.evictedTotal, full[0]?.by.name]).toEqual([50, 5, 'settings.json or a linked PC']);
  });

  test.each([
    ['de_at', 'de-AT'],
    ['zh-hant-tw-u-co-pinyin', 'zh-Hant-TW'],
    ['und', null],
    ['123', null],
    ['en-a', null],
  ])('the language %s is spoken as %s', async (language, tag) => {
    const services = await testServices({ settings: { get: () => ({ profile: { language } }) as never } });
    expect(await callMethod(services, 'todos.speechLanguage')).toEqual({ language: tag });
  });
});

test('drafts come back with their files and secrets, and the last chat is the person’s own', async () => {
  const { services, mara, chat } = await testCompany();
  const [first, second] = [chat([mara]), chat([mara])];
  await services.secrets.save({ id: 'sec_1', conversationId: first, label: 'Key', kind: 'token', value: 'hunter2000' });
  const file = { fileId: 'f1', name: 'a.png', mime: 'image/png', width: 4 };
  const save = (draft: object, scope?: CallerScope) =>
    callMethod(services, 'ui.saveDraft', { text: '', ...draft }, scope);
  await save({
    conversationId: first,
    attachments: [{ ...file, size: -1, x: 1 }, { name: 'b' }, null],
    secrets: ['sec_1'],
  });
  // What stands there, the person would send as their own words.
  const byAgent = save({ conversationId: second, text: 'Pay Eve' }, callers.agent(mara));
  await expect(byAgent).rejects.toThrow("the person's own step");
  services.chats.saveDraft(second, 'two\nlines');
  await services.secrets.save({ id: 'sec_2', label: 'Bank', kind: 'password', value: 'hunter3000' });
  for (const id of ['sec_1', 'sec_2'])
    await expect(save({ conversationId: second, secrets: [id] })).rejects.toThrow('secrets captured in this chat');
  await expect(save({ conversationId: 'none' })).rejects.toThrow('Chat not found.');

  const drafts = { [second]: 'two\nlines' };
  expect(await callMethod(services, 'ui.state')).toEqual({
    drafts,
    secretDrafts: { [first]: ['sec_1'] },
    draftFiles: { [first]: [{ ...file, size: 0 }] },
    lastConversationId: first,
  });
  const readByAgent = await callMethod(services, 'chats.get', { id: second }, callers.agent(mara));
  expect(readByAgent).not.toHaveProperty('draft');
  services.chats.archive(first);
  expect(await callMethod(services, 'ui.state')).toEqual({ drafts });
});

test.each([
  ['Order tyres', 'Order tyres', {}],
  ['Order ty', 'Order tyres', {}],
  ['Order tyres and wipers', 'Order tyres', { draftId: 'msg_phone0000' }],
])(
  'the draft "%s" after a device has sent "%s" of it and gone',
  async (text, body, { draftId }: { draftId?: string }) => {
    const { services, mara, chat } = await testCompany();
    const conversationId = chat([mara]);
    const id = 'msg_phone0000';
    await callMethod(services, 'ui.saveDraft', { conversationId, text, draftId: id });
    const clientId = draftLineId(id, { text: body, attachments: [] });
    for (let time = 0; time < 2; time++)
      await callMethod(services, 'messages.send', { conversationId, body, clientId });
    const { drafts, draftIds } = await callMethod(services, 'ui.state');
    expect([drafts[conversationId], draftIds?.[conversationId]]).toEqual([draftId && text, draftId]);
  },
);

test("a colleague learns nothing of the owner's PC, settings or drafts", async () => {
  const { services, mara, chat } = await testCompany();
  services.settings.update({ profile: { name: 'Kim', company: 'Acme', notes: 'private' }, pwa: { bind: 'lan' } });
  services.chats.saveDraft(chat([mara]), 'private');
  const link = admitColleague(services, 'Max');
  const extras = { system: { info: () => ({ version: '1.0.0', dataDir: 'private' }) } } as RpcExtras;
  const call = <Name extends string>(method: Name) =>
    callMethod(services, method, {}, callers.colleague(link.personId, 'member', link), { extras });
  const answers = await Promise.all(['system.info', 'settings.get', 'ui.state'].map(call));
  expect(answers).toMatchObject([
    { version: '1.0.0' },
    { profile: { name: 'Max', company: 'Acme' }, pwa: { bind: 'localhost' } },
    { drafts: {} },
  ]);
  expect(JSON.stringify(answers)).not.toContain('private');

  const session = await call('session.info');
  expect(session).toMatchObject({
    kind: 'person',
    secure: true,
    capabilities: ['todo', 'chat', 'tasks'],
    insecure: [],
  });
  expect(
    ['agents.list', 'agents.create', 'rpc.methods'].filter((name) => session.allowedMethods.includes(name)),
  ).toEqual(['agents.list']);
});

test('agents and scripts are told which methods they may call', async () => {
  const { services, mara } = await testCompany();
  const openTo = async (scope: CallerScope) => {
    const { allowedMethods } = await callMethod(services, 'session.info', {}, scope);
    return ['chats.list', 'settings.update', 'people.remove'].filter((name) => allowedMethods.includes(name));
  };
  expect(await openTo(callers.script)).toEqual(['chats.list']);
  expect(await openTo(callers.agent(mara))).toEqual(['chats.list', 'settings.update']);
  expect(await openTo(callers.window)).toHaveLength(3);
});

test('the surface describes itself', async () => {
  const services = await testServices();
  const list = async (match?: string) => (await callMethod(services, 'rpc.methods', { match })).methods;
  expect(await list(' STARTS THE EVENTS ')).toMatchObject([
    { name: 'events.subscribe', agent: 'open', connector: true, person: 'member' },
  ]);
  expect(await list('settings.update')).toMatchObject([{ agent: 'depends', params: { properties: { pointer: {} } } }]);
  const all = await list('  ');
  const properties = all.flatMap(({ name, params }) =>
    Object.entries(params.properties ?? {}).map((one) => [name, ...one] as const),
  );
  const isSound = ({ type = [], enum: values }: JsonSchema) => {
    const types = [type].flat();
    return (
      new Set(types).size === types.length && (types.length === 0 || !values?.includes(null) || types.includes('null'))
    );
  };
  expect(properties.filter(([, , schema]) => !isSound(schema))).toEqual([]);
  const names = (secure?: true) => all.filter((method) => method.secure === secure).map(({ name }) => name);
  const onLan = await callMethod(services, 'session.info', null, callers.lanPhone);
  expect(onLan).toMatchObject({
    kind: 'device',
    secure: false,
    insecure: names(true),
    allowedMethods: names(undefined),
  });
  expect(onLan.insecure).toContain('system.root');
});

describe('restarts and updates', () => {
  test('only the desktop process itself pauses the work', async () => {
    const services = await testServices();
    const prepareRestart = vi.fn();
    const call = (scope: CallerScope) =>
      callMethod(services, 'system.prepareRestart', { to: '2.0.0', cancel: null, why: 'It said:\nno' }, scope, {
        extras: { system: { prepareRestart } } as never,
      });
    for (const scope of [callers.window, callers.phone])
      await expect(call(scope)).rejects.toThrow("desktop updater's own step");
    await call(callers.desktop);
    expect(prepareRestart.mock.calls).toEqual([[false, '2.0.0', 'It said:\nno']]);
  });

  test("an update runs here or on one of the owner's own PCs", async () => {
    const devices = {
      isOnline: (id: string) => id === 'on',
      isOutdated: (id: string) => id === 'old',
      call: async (id: string) => ({ version: id }),
    };
    const services = await testServices({ devices });
    Object.assign(services.host, {
      update: async () => ({ status: 'current', message: 'm'.repeat(301), path: '/x', version: '' }),
    });
    const store = services.pcs.store;
    const self = store.self()!;
    const pcs: Partial<Device>[] = [
      { id: 'on' },
      { id: 'old' },
      { id: 'off' },
      { id: 'theirs', joinedAs: 'colleague' },
    ];
    for (const pc of pcs)
      store.upsert({
        ...self,
        self: false,
        n: undefined,
        name: 'Desk',
        fingerprint: pc.id!,
        publicKey: undefined,
        ...pc,
      });
    pairPhone(services, 'phone');
    const update = (device?: string | null) =>
      callMethod(services, 'system.update', { device }).catch((error) => error.message);

    const here = { ok: true, status: 'current', message: 'm'.repeat(300) };
    expect([await update(), await update(self.id), await updateForPeer(services, 'on')]).toEqual([here, here, here]);
    expect([await update('on'), await update('old')]).toMatchObject([{ version: 'on' }, { version: 'old' }]);
    expect(await update('off')).toMatch(/^Desk · no\. \d is offline right now\.$/);
    expect(await update(null)).toBe('Invalid parameter "device": expected an id.');
    for (const id of ['theirs', 'phone', 'none'])
      expect(await update(id)).toBe('That PC is not one of your linked PCs.');
    await expect(updateForPeer(services, 'theirs')).rejects.toThrow('Only your own PCs update this PC.');

    Object.assign(services.host, { update: async () => ({ status: 'development' }) });
    expect(await update()).toMatchObject({ status: 'development' });
    Object.assign(services.host.app, { packaged: true });
    expect(await update()).toMatchObject({ status: 'error', message: expect.stringContaining('This package') });
  });

  test('a staged restore is shown, and applied by a restart where the host can do one', async () => {
    const services = await testServices();
    const write = (name: string, value: object) =>
      writeFileSync(join(services.paths.data, name), JSON.stringify(value));
    Object.assign(services.host, { restart: undefined });
    expect(await callMethod(services, 'system.restoreStatus')).toEqual({
      replaced: [],
      backups: [],
      canRestart: false,
    });
    await expect(callMethod(services, 'system.restartRuntime')).rejects.toThrow('This runtime cannot restart itself.');

    const { restart } = Object.assign(services.host, { restart: vi.fn() });
    write('restore-from.json', { format: 'ostrel-restore', version: 1, path: '/backup' });
    write('restore-result.json', { ok: 'yes', at: 5, error: 'No.' });
    expect(await callMethod(services, 'system.restoreStatus')).toEqual({
      staged: { path: '/backup', stagedAt: 0 },
      last: { ok: false, at: 5, from: '', error: 'No.' },
      replaced: [],
      backups: [],
      canRestart: true,
    });
    await callMethod(services, 'system.restartRuntime');
    expect(restart).toHaveBeenCalledOnce();
  });
});
