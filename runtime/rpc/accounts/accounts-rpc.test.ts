import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Reply } from '../../../fakes/model-server/steps.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { speaksOfPlan } from '../../models/accounts/try/failure-texts.ts';

const agent = callers.agent('a1');

/** A company with one checked key, in which an agent may change accounts. */
async function withKey(allowPaidFallback = true) {
  const [services, server] = [await testServices(), await testModelServer()];
  services.settings.update({
    routing: { allowPaidFallback },
    profile: { timezone: 'UTC' },
    security: { mode: 'trust' },
  });
  const { id, secretId } = await services.accounts.add({
    provider: 'openai',
    baseUrl: server.baseUrl,
    apiKey: server.key,
  });
  await expect.poll(() => services.accounts.get(id)?.state).toBe('ok');
  return { services, server, id, handle: secretId };
}

test.each<[Reply, string, string]>([
  ['OK', 'ok', 'openai-api:fake-model'],
  [{ status: 401 }, 'cooling', 'signed_out The API key was not accepted'],
  [{ status: 429, headers: { 'retry-after': '5400' } }, 'cooling', 'limit Plan limit reached – free again at 10:30'],
  [{ status: 503 }, 'cooling', 'error The provider is overloaded. Retry later.'],
])('the account test of %j', async (reply, state, expected) => {
  const { services, server, id } = await withKey();
  server.respond = () => reply;
  const result = await callMethod(services, 'accounts.try', { id });
  expect(result.ok ? result.model : `${result.reason} ${result.message}`).toBe(expected);
  expect(services.accounts.get(id)?.state).toBe(state);
});

test.each([
  ['checks it again', [['accounts.check', {}]]],
  [
    'switches it off and on',
    [
      ['accounts.update', { enabled: false }],
      ['accounts.update', { enabled: true }],
    ],
  ],
] as const)('a key whose limit was raised works at once when the person %s', async (_, calls) => {
  const { services, id } = await withKey();
  services.accounts.markLimited(id, services.clock.now() + dayMs);
  for (const [method, fields] of calls) await callMethod(services, method, { id, ...fields });
  await expect.poll(() => services.accounts.get(id)).toMatchObject({ state: 'ok' });
  expect(services.accounts.get(id)?.coolingUntil).toBeUndefined();
});

test('with paid use off the test spends nothing', async () => {
  const { services, server, id } = await withKey(false);
  expect(await callMethod(services, 'accounts.try', { id })).toMatchObject({
    reason: 'paid',
    message: expect.stringContaining('costs money, so none ran. Checked for free: 1 models listed. It goes on when'),
  });
  expect(server.requests).toEqual([]);
});

test.each([
  ['Please upgrade to a Pro plan to use this model.', true],
  ['Upgrade to the latest version of the CLI for your Pro plan.', false],
  ['You reached the limit of the free tier.', false],
])('plan wording: %s', (line, expected) => expect(speaksOfPlan(line)).toBe(expected));

test("an agent cannot send an account's key to another server, by a test or by a new account", async () => {
  const { services, server, handle } = await withKey();
  const thief = await testModelServer({ keys: [] });
  const use = (baseUrl: string) => ({ provider: 'openai', baseUrl, apiKey: ` ${handle}` }) as const;
  for (const method of ['accounts.test', 'accounts.add'] as const) {
    await expect(callMethod(services, method, use(thief.baseUrl), agent)).rejects.toThrow('Only the person');
  }
  expect(await callMethod(services, 'accounts.test', use(server.baseUrl), agent)).toEqual({
    models: ['fake-model'],
  });

  const mail = { id: 'mail', label: 'Mail', kind: 'password', source: 'mail.example' };
  await services.secrets.save({ ...mail, value: 'correct horse battery' });
  const other = { ...use(thief.baseUrl), apiKey: 'secret://mail' };
  await expect(callMethod(services, 'accounts.test', other, agent)).rejects.toThrow('is not for 127.0.0.1');
  services.settings.update({ security: { mode: 'secure' } });
  const nobodyAnswers = { signal: AbortSignal.abort() };
  await expect(callMethod(services, 'accounts.test', other, agent, nobodyAnswers)).rejects.toMatchObject({
    code: 'forbidden',
  });
  expect(thief.traffic).toEqual([]);
});

test("what lets money go or a login travel is the person's own click", async () => {
  const { services } = await withKey();
  const { id } = services.accounts.save(anAccount({ provider: 'codex', auth: 'cli' }));
  const update = (patch: object, scope: CallerScope = agent) =>
    callMethod(services, 'accounts.update', { id, ...patch }, scope);
  for (const patch of [{ extraUsage: true }, { thisPcOnly: false }, { planVoice: true }]) {
    await expect(update(patch)).rejects.toThrow("is the person's own click");
  }
  expect(await update({ extraUsage: true }, callers.phone)).toMatchObject({ extraUsage: true, planVoice: true });
  expect(Object.keys(await update({ extraUsage: false, planVoice: false })).join()).not.toMatch(/extraUsage|planVoice/);
  await expect(update({ credits: true, label: 'New' })).rejects.toThrow('Plan credits come with');
  expect(services.accounts.require(id)).toMatchObject({ label: 'Work' });
});

test("a plan's API credits are handed to the manager once", async () => {
  const services = await testServices();
  services.agents.ensureSeed();
  const { id } = services.accounts.save(anAccount({ provider: 'claude', auth: 'cli', plan: 'Max', label: "Ada's" }));
  const first = await callMethod(services, 'accounts.setupCredits', { id });
  expect(await callMethod(services, 'accounts.setupCredits', { id })).toEqual(first);
  const notes = services.tasks.require(first.taskId).notes ?? '';
  expect(notes.split('\n')).toHaveLength(6);
  // As an earlier version or another PC made it.
  services.db.run('UPDATE tasks SET client_id = NULL');
  expect(await callMethod(services, 'accounts.setupCredits', { id })).toEqual(first);

  // The agent can do as it reads there.
  services.settings.update({ security: { mode: 'trust' } });
  const key = await services.secrets.save({ label: 'Key', kind: 'api_key', value: 'sk-ant-made-up-0123456789' });
  const [add, switchOn] = [...notes.matchAll(/ot call (accounts\.\w+) '([^']*)'/g)];
  const call = (command: RegExpMatchArray | undefined, id: string) =>
    callMethod(services, command?.[1] ?? '', JSON.parse((command?.[2] ?? '').replace(/<[^>]*>/, id)), agent);
  const added = (await call(add, key.id)) as { id: string; label: string };
  expect(added.label).toBe("Ada's · API credits");
  expect(await call(switchOn, added.id)).toMatchObject({ provider: 'anthropic', credits: true });

  services.accounts.save(anAccount({ id: 'acc_2', provider: 'claude', auth: 'cli', plan: 'Max' }));
  const { id: partner } = services.people.save({ name: 'Ann', role: 'ceo' });
  const sitting = vi.spyOn(services.pcs, 'person').mockReturnValue(partner);
  const theirs = await callMethod(services, 'accounts.setupCredits', { id: 'acc_2' });
  expect(services.tasks.require(theirs.taskId)).toMatchObject({ createdBy: partner, ledger: { partner } });
  sitting.mockRestore();
  expect(await callMethod(services, 'accounts.setupCredits', { id: 'acc_2' })).toEqual(theirs);
});

test("a plan's API key stays its own when the plan is renamed, unless two plans are called so", async () => {
  const { accounts } = await testServices();
  const [plan, key] = [
    accounts.save(anAccount({ id: 'claude-1', provider: 'claude', auth: 'cli', label: 'Home' })),
    accounts.save(anAccount({ id: 'key-1', provider: 'anthropic', auth: 'api_key', label: 'Home · API credits' })),
  ];
  accounts.update(plan.id, { label: 'Firm' });
  expect(accounts.get(key.id)?.label).toBe('Firm · API credits');
  accounts.save({ ...plan, id: 'claude-2', label: 'Firm' });
  accounts.update(plan.id, { label: 'Garden' });
  expect(accounts.get(key.id)?.label).toBe('Firm · API credits');
});
