import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { anAccount } from '../account.test-support.ts';
import { reportSignedOut } from '../marks/report-signed-out.ts';

async function signedOutPlan() {
  const { services, mara } = await testCompany();
  const { accounts } = services;
  for (const { id } of accounts.list()) accounts.store.save({ ...accounts.require(id), enabled: false });
  const plan = anAccount({ id: 'acc_plan', provider: 'codex', auth: 'cli', label: 'Codex · ann@example.com' });
  const lapse = () => {
    reportSignedOut(services, accounts.save({ ...plan, state: 'needs_login' }));
    return services.relogin.openWork(plan.id)!;
  };
  return { services, accounts, plan, lapse, mara };
}

test('a lapsed login is the work of an agent three times a day, then of the person, and closes itself', async () => {
  const { services, accounts, plan, lapse } = await signedOutPlan();
  const alone = lapse();
  expect(alone).toMatchObject({
    title: 'Sign in to Codex again',
    assigneeKind: 'human',
    notes: expect.stringContaining('No other model account'),
  });
  expect(lapse().id).toBe(alone.id);
  accounts.save(plan);
  expect(services.tasks.get(alone.id)).toMatchObject({ status: 'done', result: { summary: 'Codex works again.' } });

  accounts.save(anAccount());
  const holderAfterLapse = () => {
    const { assigneeKind } = lapse();
    accounts.save(plan);
    return assigneeKind;
  };
  expect([holderAfterLapse(), holderAfterLapse(), holderAfterLapse()]).toEqual(['agent', 'agent', 'human']);
  services.clock.advance(dayMs);
  const { id, assigneeKind } = lapse();
  accounts.update(plan.id, { enabled: false });
  expect([assigneeKind, services.tasks.get(id)?.status]).toEqual(['agent', 'dropped']);
});

test('a login that lapsed here is no work for an agent on another PC', async () => {
  const { services, accounts, lapse, mara } = await signedOutPlan();
  accounts.save(anAccount());
  services.pcs.store.upsert(testDevice('tower', { pairedAt: 1 }));
  services.agents.update(mara, { deviceId: 'tower' });
  const { assigneeKind, assigneeId } = lapse();
  expect([assigneeKind, assigneeId === mara]).toEqual(['agent', false]);
});

test('an agent sees the order of the accounts, pauses one, and starts only a sign-in that is needed', async () => {
  const { services, accounts, lapse, mara } = await signedOutPlan();
  const call = toolsOf(services, mara);
  accounts.save(anAccount({ state: 'cooling', coolingUntil: services.clock.now() + 90_000 }));
  expect((await call('accounts.update')).text).toContain(
    'openai: 1. Work (acc_1) – waits, free again in 2 min, priority 0',
  );
  expect(await call('accounts.update', { accountId: 'acc_1' })).toMatchObject({ isError: true });
  expect((await call('accounts.update', { accountId: 'acc_1', enabled: false })).text).toContain(
    '(acc_1) – switched off',
  );

  expect((await call('accounts.sign_in')).text).toBe('No account needs a sign-in right now.');
  lapse();
  accounts.login = async () => ({ started: true, url: 'https://example.com/in' });
  expect((await call('accounts.sign_in')).text).toMatch(
    /^Started the official codex sign-in for Codex on this PC.\nSign-in page: https/,
  );
});
