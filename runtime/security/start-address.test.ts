import { expect, test } from 'vitest';
import { callMethod } from '../../tests/support/call-method.ts';
import { danasCompany } from '../../tests/support/test-company.ts';

const needsAddress = 'has to be sure that it is you';

test('with a key from before this start, a browser allows steps, but neither for good nor an export', async () => {
  const { services, ben } = await danasCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const pin = { id: 'pin', label: 'PIN', kind: 'password' } as const;
  await services.secrets.save({ ...pin, value: 'hush-hush', route: 'payment' });
  const before = { kind: 'owner', person: true, deviceId: 'dev_browser1' } as const;
  const call = (method: string, params: object, scope = before) => callMethod(services, method, params, scope);
  const ask = (more: { capability: 'commands' | 'accounts'; eachTime?: true }) => {
    const step = { agentId: ben, runId: undefined, summary: 'Run it', fingerprint: more.capability };
    const answer = services.security.gate({ ...step, ...more });
    return { answer, id: services.security.requests().at(-1)!.id };
  };

  const listing = ask({ capability: 'commands' });
  await expect(call('security.answer', { id: listing.id, answer: 'setting' })).rejects.toThrow(needsAddress);
  await call('security.answer', { id: listing.id, answer: 'once' });
  expect((await listing.answer).ok).toBe(true);

  const exporting = ask({ capability: 'accounts', eachTime: true });
  await expect(call('security.answer', { id: exporting.id, answer: 'once' })).rejects.toThrow(needsAddress);
  await expect(call('secrets.save', { ...pin, route: 'logins' })).rejects.toThrow(needsAddress);

  const since = { ...before, sinceStart: true } as const;
  await call('security.answer', { id: exporting.id, answer: 'once' }, since);
  expect((await exporting.answer).ok).toBe(true);
});
