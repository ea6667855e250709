import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { admitColleague } from '../../../tests/support/test-server.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { ensureDemoAccount } from '../../models/accounts/start-accounts.ts';
import { aModel } from '../../models/catalog/catalog.test-support.ts';
import { nextModelChoice } from '../../models/next-model.ts';
import { needOfCall } from '../../security/agent-need.ts';
import { buildRpcRegistry } from '../registrars.ts';

async function demoCompany() {
  const company = await testCompany();
  await ensureDemoAccount(company.services);
  await company.services.catalog.refresh();
  return { ...company, demo: company.services.catalog.list()[0]! };
}

test('a pin is signed once, shows in the preview, and can take effect at once', async () => {
  const { services, ben, demo, chat } = await demoCompany();
  const pinTo = (pin: string, more = {}) =>
    callMethod(services, 'models.setPolicy', {
      agentId: ben,
      policy: { pin, pinBy: { name: 'Forged', at: 1 } },
      ...more,
    });
  const pinBy = { name: 'the person', at: services.clock.now() };
  await pinTo(demo.id);
  services.clock.advance(1000);
  await pinTo(demo.id, { now: true });
  expect(services.agents.require(ben).modelPolicy).toEqual({ pin: demo.id, pinBy });
  expect(nextModelChoice(services.kv, ben, undefined, () => false)).toMatchObject({ modelId: demo.id, now: true });

  expect(await callMethod(services, 'routing.preview', { agentId: ben })).toMatchObject({ by: 'pin' });
  expect(await callMethod(services, 'routing.preview', { agentId: ben, ignorePin: true })).toMatchObject({
    by: 'rules',
  });

  await callMethod(services, 'models.setPolicy', { agentId: ben, policy: { ceilingTier: 'small' }, keep: true });
  await pinTo('auto', { keep: true });
  const { pin, ceilingTier } = services.agents.require(ben).modelPolicy;
  expect([pin, ceilingTier]).toEqual([undefined, 'small']);

  const conversationId = chat([ben]);
  await pinTo('other', { agentId: undefined, conversationId });
  expect(services.chats.require(conversationId).settings.models).toEqual({ [ben]: 'other' });
});

test('whoever changes a policy by whichever method signs what they settled, and nobody else’s name', async () => {
  const { services, ben, demo } = await demoCompany();
  const { personId, tokenId, deviceId } = admitColleague(services, 'Lea', 'ceo');
  const forged = { name: 'Forged', at: 1 };
  const by = async (scope: CallerScope, pin: string | undefined) => {
    const patch = { modelPolicy: { pin, ceilingTier: 'small', pinBy: forged } };
    await callMethod(services, 'agents.update', { id: ben, patch }, scope);
    return services.agents.require(ben).modelPolicy.pinBy;
  };
  const at = services.clock.now();
  expect(await by(callers.colleague(personId, 'ceo', { deviceId, tokenId }), 'a:b')).toEqual({ name: 'Lea', at });
  expect(await by(callers.agent(ben), demo.id)).toEqual({ name: 'Ben', at, self: true });
  expect(await by(callers.window, undefined)).toEqual({ name: 'the person', at });
  await expect(by(callers.window, 'x'.repeat(201))).rejects.toThrow('Enter a valid model');
  // The tiers are the person's, also where an agent changes itself.
  const { agent } = buildRpcRegistry().ruleOf('agents.update')!;
  expect(needOfCall(agent!, { id: ben, patch: { modelPolicy: {} } }, ben)).toBe('setup');
});

test("the company's model is set from a trusted place only, and can be taken away again", async () => {
  const { services } = await demoCompany();
  const set = (policy: object, scope: CallerScope = callers.window) =>
    callMethod(services, 'models.setPolicy', { policy }, scope);
  await expect(set({ pin: 'a:b' }, callers.lanPhone)).rejects.toMatchObject({
    code: 'forbidden',
    details: { key: 'pin' },
  });
  await set({ effort: 'low' }, callers.lanPhone);
  await expect(set({ floorTier: 'frontier', ceilingTier: 'small' })).rejects.toThrow('a tier not above ceilingTier');
  await expect(set({ model: 'x' })).rejects.toThrow('"policy.model"');

  await set({ pin: 'a:b' });
  expect(services.settings.get().routing.work).toBe('a:b');
  await set({ pin: 'auto' });
  expect(services.settings.get().routing.work).toBe('auto');
});

test('the report of uses says what runs, what is gone, and what would cost money', async () => {
  const { services, demo } = await demoCompany();
  services.accounts.save(anAccount());
  const set = async (use: string, value: string) =>
    (await callMethod(services, 'models.setUse', { use, value })).find((entry) => entry.use === use);

  expect(await set('work', 'gone:model')).toMatchObject({ kind: 'model', modelId: demo.id, gone: 'gone:model' });
  expect(await set('work', demo.model)).not.toHaveProperty('gone');
  expect(await set('decision', 'auto')).toMatchObject({ state: 'setup', action: { target: 'decision' } });
  expect(await set('image', 'off')).toMatchObject({ kind: 'off', state: 'off' });
  expect(await set('stt', 'groq:whisper')).toMatchObject({ stored: 'groq:whisper', state: 'setup' });
  expect(await set('embeddings', 'openai:embed')).toMatchObject({
    kind: 'none',
    note: expect.stringContaining('costs money'),
  });
  await expect(set('work', 'off')).rejects.toThrow('work cannot be turned off.');
});

test('spending is booked when it is sound, and listed newest first', async () => {
  const { services, ben, ida } = await testCompany();
  const book = (agentId: string, amount: number, currency = 'usd') => {
    services.clock.advance(1);
    return services.spend.record({ agentId, amount, currency, kind: 'purchase', ref: 'r'.repeat(400) });
  };
  const [first, , , last] = [book(ben, 1), book(ben, 0), book(ida, 2), book(ben, 0.125)];
  expect(() => book(ben, Number.NaN)).toThrow('non-negative');
  expect(() => book(ben, 1, 'US$')).toThrow('ISO currency');

  expect(last).toMatchObject({ currency: 'USD', ref: 'r'.repeat(300) });
  expect(await callMethod(services, 'spend.list', { agentId: ben })).toEqual([last, first]);
  expect(await callMethod(services, 'spend.list', { since: last?.createdAt })).toEqual([last]);
});

test('a colleague who picks a model for dictation learns nothing of the accounts', async () => {
  const { services } = await demoCompany();
  const refused = { acc_owner: 'its server says “no”' };
  const model = aModel('openai:whisper', { functions: ['stt'], accounts: ['acc_owner'], refused });
  vi.spyOn(services.catalog, 'list').mockReturnValue([model]);
  const { personId, tokenId, deviceId } = admitColleague(services, 'Ann');
  const listed = await callMethod(
    services,
    'models.list',
    {},
    callers.colleague(personId, 'member', { deviceId, tokenId }),
  );
  expect(listed).toMatchObject([{ id: 'openai:whisper' }]);
  expect(JSON.stringify(listed)).not.toMatch(/acc_owner|its server/);
});
