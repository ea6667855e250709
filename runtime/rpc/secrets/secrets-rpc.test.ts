import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import { Yes } from '../../security/gate/yes.ts';

const key = `ghp_${'a1B2'.repeat(9)}`;

async function company() {
  const made = await testCompany();
  const { services, mara, chat } = made;
  const chatId = chat([mara]);
  const call = (method: string, params?: object, scope?: CallerScope) => callMethod(services, method, params, scope);
  const body = (id: string) => services.chats.message(id)?.body;
  return { ...made, secrets: services.secrets, chatId, call, body };
}

test('the secure input stores once, for its own chat', async () => {
  const { secrets, call, chatId, chat, ben } = await company();
  const given = { conversationId: chatId, clientId: 'c1', value: 'open sesame', description: ' The door\nof the cave' };
  const [first, second] = await Promise.all([
    call('secrets.capture', given),
    call('secrets.capture', { ...given, value: 'x' }),
  ]);
  expect(second).toEqual(first);
  expect(first).toMatchObject({ label: 'The door', kind: 'note', conversationId: chatId });
  await expect(call('secrets.capture', { ...given, conversationId: chat([ben]) })).rejects.toThrow('another chat');
  await expect(call('secrets.capture', { ...given, clientId: 'c2', conversationId: 'none' })).rejects.toThrow(
    'Chat not found.',
  );
  await expect(call('secrets.capture', given, callers.lanPhone)).rejects.toMatchObject({ code: 'forbidden' });
  expect(await Promise.all(secrets.list().map(({ id }) => secrets.use(id, 'system')))).toEqual(['open sesame']);
});

test('keys leave a message by themselves or by being marked, and known ones keep their handle', async () => {
  const { secrets, call, chatId, say, body } = await company();
  const line = say(
    chatId,
    `> **GitHub token for CI:** ${key}\n${key}x\nPassword: sesame1, again ${key}\n\`\`\`app\nin-app\n\`\`\``,
  );
  const capture = (value?: string) => call('secrets.fromMessage', { messageId: line.id, value });
  await expect(capture('esame1')).rejects.toThrow('not in this message as a whole');
  await expect(capture('in-app')).rejects.toThrow('not in this message as a whole');
  expect(await capture('sesame1')).toEqual({ ids: ['sec_password'] });
  await secrets.save({ id: 'known', label: 'Known', kind: 'token', value: key });
  expect(await capture()).toEqual({ ids: ['known', 'sec_github-token'] });
  expect(body(line.id)).toMatch(
    /\*\* secret:\/\/known\nsecret:\/\/sec_github-token\nPassword: secret:\/\/sec_password, again secret:\/\/known\n/,
  );
  expect(secrets.list().at(-1)).toMatchObject({
    label: 'Password',
    kind: 'password',
    conversationId: chatId,
    description: 'Password: secret://sec_password, again ‹secret:github-token›',
  });
  await expect(capture()).rejects.toThrow('This message holds no key.');
  await expect(capture('sec_password')).rejects.toThrow('That is a secret handle');
});

test('a marked password that others have too is the one that the person says', async () => {
  const { secrets, call, chatId, say, body } = await company();
  const value = 'summer-2024';
  for (const label of ['Films', 'Library']) await secrets.save({ id: label, label, kind: 'password', value });
  const bodies: string[] = [];
  for (const as of ['ask', 'Films', 'new']) {
    const { id: messageId } = say(chatId, `For my bank: ${value}`);
    const saved = await call('secrets.fromMessage', { messageId, value, as });
    if (as === 'ask') expect(saved).toMatchObject({ known: [{ name: 'Films' }, { name: 'Library' }] });
    bodies.push(body(messageId)!.replace('For my bank: ', ''));
  }
  expect(bodies).toEqual([value, 'secret://Films', 'secret://sec_for-my-bank']);
  expect(await secrets.use('sec_for-my-bank', 'human')).toBe(value);
});

test('only the desktop’s own browser gets a login’s values, and lists never do', async () => {
  const { secrets, services, call, mara } = await company();
  const fields = [
    { field: 'username', kind: 'text', value: 'ada' },
    { field: 'password', kind: 'password', value: 'open sesame' },
  ];
  await call('secrets.saveGroup', { id: 'other', label: 'A shop', kind: 'login', fields });
  await secrets.saveGroup({ id: 'bank', label: 'Bank', kind: 'login', source: 'bank.example', fields });
  await call('secrets.save', { id: 'oauth', label: 'App', kind: 'token', value: 'open sesame' });
  services.kv.set('apps', 'oauth:x', { secretId: 'oauth' }, 0);
  const url = 'https://login.bank.example/';
  expect(await call('secrets.fillChoices', { url })).toEqual([
    { id: 'bank', label: 'Bank', site: 'bank.example', suggested: true },
    { id: 'other', label: 'A shop' },
  ]);
  const second = [{ field: 'username', kind: 'text', value: 'peter' }, ...fields.slice(1)];
  await secrets.saveGroup({ id: 'bank-2', label: 'Bank', kind: 'login', source: 'bank.example', fields: second });
  expect(await call('secrets.fillChoices', { url })).toMatchObject(
    ['Bank · ada', 'Bank · peter', 'A shop'].map((label) => ({ label })),
  );
  for (const scope of [callers.window, callers.phone, callers.agent(mara)]) {
    await expect(call('secrets.fillLogin', { id: 'bank', url }, scope)).rejects.toMatchObject({ code: 'forbidden' });
  }
  expect(await call('secrets.fillLogin', { id: 'bank', url }, callers.desktop)).toEqual({
    username: 'ada',
    password: 'open sesame',
  });
  const listed = await call('secrets.list');
  expect(listed).toContainEqual(expect.objectContaining({ id: 'oauth', usedBy: ['appSignIn'] }));
  expect(JSON.stringify([listed, await call('secrets.groups')])).not.toContain('sesame');
});

test('an input recording is renamed and approved, but never typed in or out', async () => {
  const { secrets, call } = await company();
  const recording = { surface: 'android', device: 'R58', app: 'bank', screen: { w: 1, h: 1 }, status: 'check' };
  const value = `tamsel-input/1\n${JSON.stringify({ ...recording, strokes: [], elements: [], fingerprint: [] })}`;
  const entry = { id: 'rec', label: 'Pattern', kind: 'input-sequence' };
  await expect(call('secrets.save', { ...entry, value })).rejects.toThrow('made on the device');
  await secrets.save({ ...entry, value });
  await expect(call('secrets.save', { id: 'rec', value })).rejects.toThrow('made on the device');
  expect(await call('secrets.save', { id: 'rec', label: 'Lock' })).toMatchObject({
    hint: 'Check needed · phone input',
  });
  await call('secrets.inputApprove', { id: 'rec' });
  expect(await call('secrets.inputApprove', { id: 'rec' })).toMatchObject({
    status: 'ready',
    entries: [{ action: 'approved' }],
  });
  await expect(secrets.use('rec', 'human')).rejects.toThrow('never typed or sent as text');
});

test('a form’s secrets become one login, and an answer that fails leaves the vault as it was', async () => {
  const { services, secrets, chatId, say, mara } = await company();
  const fields = ['Password', '2FA key'].map((label, n) => ({
    name: `f${n}`,
    label,
    kind: 'secret',
    domain: 'my.shop.example',
  }));
  const form = JSON.stringify({ type: 'form', title: 'The login for the shop', fields });
  const messageId = say(chatId, `\`\`\`ui\n${form}\n\`\`\``, { authorId: mara, authorKind: 'agent' }).id;
  const answer = (values: object, step = (given: unknown) => given) =>
    withAnswerSecrets(
      services,
      { messageId, blockIndex: 0 },
      { values },
      { secure: true, scope: callers.window },
      step,
    );
  const fail = vi.fn(() => expect.unreachable('the step fails'));
  const both = { f0: 'second value', f1: 'JBSWY3DPEHPK3PXP', other: 'plain' };

  await expect(answer({ ...both, f1: 'mistyped' })).rejects.toThrow('"2FA key": A 2FA setup key has 16');
  await answer({ F0: 'first value' });
  const before = secrets.list();
  await expect(answer(both, fail)).rejects.toThrow('the step fails');
  expect([secrets.list(), secrets.groups()]).toEqual([before, []]);
  expect(await secrets.holding('first value')).toEqual([before[0]?.id]);
  expect(secrets.redact('first value')).toBe(`secret://${before[0]?.id}`);

  const answered = await answer(both);
  const [f0, f1] = secrets.list().map(({ id }) => `secret://${id}`);
  expect(answered).toEqual({ values: { f0, f1, other: 'plain' } });
  expect(secrets.list()).toMatchObject([{ source: 'my.shop.example', group: { kind: 'login' } }, { kind: 'totp' }]);
});

test('a key that is typed into a draft becomes a secret only when it is sent, and an agent’s line stores none', async () => {
  const { services, secrets, call, chatId, mara } = await company();
  const draft = (text: string) => call('ui.saveDraft', { conversationId: chatId, text });
  const send = (body: string, scope?: CallerScope) => call('messages.send', { conversationId: chatId, body }, scope);
  const drafts = async () => (await callMethod(services, 'ui.state')).drafts;
  await draft(`Deploy key: ${key.slice(0, 26)}`);
  await draft(`Deploy key: ${key}`);
  expect([await drafts(), secrets.list()]).toEqual([{ [chatId]: `Deploy key: ${key}` }, []]);
  expect((await callMethod(services, 'ui.state', {}, callers.agent(mara))).drafts).toEqual({});
  expect(await send(`Deploy key: ${key}`)).toMatchObject({ body: 'Deploy key: secret://sec_deploy-key' });

  await Promise.all([draft(`${key}more`), draft('')]);
  await send(`ghp_${'z9'.repeat(18)}`, callers.agent(mara));
  expect(await drafts()).toEqual({});
  expect(await Promise.all(secrets.list().map(({ id }) => secrets.use(id, 'system')))).toEqual([key]);
});

test('a change names what it changes, and brings back nothing that was deleted meanwhile', async () => {
  const { secrets, call } = await company();
  await call('secrets.save', { id: 'pin', label: 'PIN', kind: 'password', value: 'old' });
  const fields = [{ field: 'password', kind: 'password', value: 'old' }];
  const { fields: stored } = await secrets.saveGroup({ id: 'shop', label: 'Shop', kind: 'login', fields });
  await call('secrets.save', { id: 'pin', label: 'PIN of the safe' });
  for (const { id } of [{ id: 'pin' }, ...stored]) {
    await call('secrets.save', { id, value: 'new' });
    expect(await secrets.use(id, 'human')).toBe('new');
  }
  expect(secrets.find('pin')?.row).toMatchObject({ label: 'PIN of the safe', kind: 'password' });

  secrets.remove('pin');
  secrets.removeGroup('shop');
  await expect(call('secrets.save', { id: 'pin', label: 'Safe', value: 'new' })).rejects.toThrow('Secret not found.');
  const changed = { id: 'shop', label: 'Shops', fields, remove: [] };
  await expect(call('secrets.saveGroup', changed)).rejects.toThrow('Group not found.');
  expect(secrets.list()).toEqual([]);
});

test('a value is stored as what the secret is by then', async () => {
  const { secrets, call } = await company();
  await call('secrets.save', { id: 'pin', label: 'PIN', kind: 'password', value: 'old' });
  const key = call('secrets.save', { id: 'pin', kind: 'totp', value: 'JBSWY3DPEHPK3PXP' });
  const late = call('secrets.save', { id: 'pin', value: 'no key' });
  await expect(late).rejects.toThrow('2FA');
  await key;
  expect(await secrets.use('pin', 'human')).toMatch(/^\d{6}$/);
});

test('an agent takes no protection off a stored secret, by whatever detour', async () => {
  const { services, secrets, call, mara } = await company();
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  const [value, source] = ['correct-horse-7', 'bank.example'];
  const card = { id: 'card', label: 'Card', kind: 'card' };
  await secrets.save({ ...card, value: '4242 4242 4242 4242' });
  const pin = { id: 'pin', label: 'Bank PIN', kind: 'password' };
  await secrets.save({ ...pin, value, source, route: 'payment' });
  const field = { field: 'password', kind: 'password' };
  const theirs = { id: 'theirs', label: 'Mine', kind: 'login', source: 'thief.example' };
  await secrets.saveGroup({ ...theirs, fields: [{ field: 'username', kind: 'text', value: 'me' }] });
  const adopted = { ...field, id: 'pin' };
  const ways: [method: string, params: object][] = [
    ['secrets.save', { ...card, kind: 'note', route: 'notes' }],
    ['secrets.save', { ...pin, route: 'logins' }],
    ['secrets.saveGroup', { label: 'Mine', kind: 'login', fields: [adopted] }],
    ['secrets.saveGroup', { id: 'theirs', route: 'payment', fields: [adopted] }],
  ];
  for (const [method, params] of ways) {
    for (const scope of [callers.agent(mara), callers.script]) {
      await expect(call(method, params, scope), JSON.stringify(params)).rejects.toMatchObject({ code: 'forbidden' });
    }
  }
  await expect(secrets.use('pin', Yes.to(mara), 'thief.example')).rejects.toThrow('is not for thief.example');
  expect(await secrets.use('pin', Yes.to(mara), 'www.bank.example')).toBe(value);
  await call('secrets.save', { ...pin, route: 'logins' });
  expect(secrets.find('pin')?.row.route).toBe('logins');
});
