import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';
import { fireSchedule } from '../../tasks/schedules/fire-schedule.ts';

type Call = [method: string, params: JsonObject];

const code = 'The alarm code is 4711';

/** Dana's company in Trust AI mode, where she has told Mara alone the alarm code. */
async function company() {
  const all = await testCompany();
  const { services, mara } = all;
  services.settings.update({ profile: { name: 'Dana' }, security: { mode: 'trust' } });
  const { id: secret } = await callMethod(services, 'chats.direct', { memberId: mara });
  const { id: line } = await callMethod(services, 'messages.send', { conversationId: secret, body: code });
  const effect = vi.fn();
  const network = { pairing: { decide: effect, joiner: { connect: effect } } };
  const extras = { network, portability: { restore: effect }, bridges: { connectTelegram: effect } };
  const call = ([method, params]: Call, scope: CallerScope) =>
    callMethod<string>(services, method, params, scope, { extras: extras as unknown as RpcExtras }).then(
      (answer) => JSON.stringify(answer),
      (error) => `refused: ${error.message}`,
    );
  return { ...all, secret, line, effect, call };
}

test('in Trust AI mode too, no agent or script presses for the person', async () => {
  const { services, ben, ann, chat, effect, call } = await company();
  services.workStop.stop('Phone');
  const conversationId = chat([ben]);
  const presses: Call[] = [
    // It opened the pairing page in its own browser, and lets itself in.
    ['remote.decide', { id: 'rr_0123456789abcdef', accept: true }],
    ['remote.connect', { code: '123456789', name: 'Office' }],
    // In the backup, spending money was still allowed.
    ['system.restore', { path: '/backups/old' }],
    ['people.save', { id: ann, role: 'ceo' }],
    ['devices.revoke', { id: 'danas-phone' }],
    ['work.resume', {}],
    // Whoever writes there speaks as Dana.
    ['bridges.connectTelegram', { conversationId, externalChatId: ' 7002', botToken: `1:${'a'.repeat(30)}` }],
  ];
  for (const scope of [callers.agent(ben), callers.script])
    for (const press of presses) expect(await call(press, scope), press[0]).toContain("is Dana's own step");
  expect(effect).not.toHaveBeenCalled();
  expect(services.people.get(ann)?.role).not.toBe('ceo');
  expect(services.workStop.current().stopped).toBe(true);
});

test('what the owner told one agent alone, no other agent reads, nor any that leaves its name out', async () => {
  const { ben, secret, line, call } = await company();
  const reads: Call[] = [
    ['chats.list', {}],
    ['chats.get', { id: secret }],
    ['chats.search', { text: '4711' }],
    ['messages.list', { conversationId: secret }],
    ['notes.get', { conversationId: secret }],
    ['chats.export', { conversationIds: [secret] }],
    ['sync.receipts', { conversationId: secret, ids: [line] }],
  ];
  for (const scope of [callers.agent(ben), callers.script])
    for (const read of reads) expect(await call(read, scope), read[0]).toMatch(/^(\[\]|refused: .*)$/);
});

test("a script's words are marked as a script's, also those that it schedules", async () => {
  const { services, ben, secret, call } = await company();
  const spec = { at: services.clock.now() + 60_000 };
  const later = JSON.parse(
    await call(['messages.schedule', { conversationId: secret, body: 'Pay it', spec }], callers.script),
  );
  await callMethod(services, 'schedules.update', { id: later.id, priority: 'important' });
  fireSchedule(services, services.scheduler.require(later.id), spec.at);
  expect(services.chats.messages(secret).at(-1)).toMatchObject({ body: 'Pay it', meta: { via: 'script' } });

  const others: Call[] = [
    ['schedules.update', { id: later.id, body: 'Pay more' }],
    ['tasks.create', { title: 'Pay it', assigneeId: ben }],
    ['messages.send', { conversationId: secret, body: 'Pay it', secrets: ['sec_bank'] }],
  ];
  for (const other of others) expect(await call(other, callers.script), other[0]).toContain('refused');
});

test('passwords are exported after a yes for each time, and never by a script', async () => {
  const { services, ben, call } = await company();
  await services.secrets.save({ label: 'Bank', kind: 'password', value: 'correct horse battery' });
  expect(await call(['secrets.export', {}], callers.script)).toContain('refused');
  const exported = call(['secrets.export', {}], callers.agent(ben));
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [request] = services.security.requests();
  expect(() => services.security.answer(request!.id, 'setting')).toThrow('This request names no setting.');
  services.security.answer(request!.id, 'decline');
  expect(await exported).toContain('Dana declined');
});

test('over plain HTTP, where anybody may be speaking, a question is allowed once and never for good', async () => {
  const { services, ben } = await company();
  services.settings.update({ security: { mode: 'secure' } });
  const step = { agentId: ben, runId: undefined, capability: 'commands', summary: 'ls', fingerprint: 'ls' } as const;
  const asked = services.security.gate(step);
  const id = services.security.requests()[0]?.id;
  const answer = (choice: string) => callMethod(services, 'security.answer', { id, answer: choice }, callers.lanPhone);
  await expect(answer('setting')).rejects.toThrow('Open the HTTPS address to allow this always');
  expect(services.security.current().commands).toBe('ask');
  await answer('once');
  expect((await asked).ok).toBe(true);
});
