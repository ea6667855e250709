import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { anAccount, aWindow } from '../../accounts/account.test-support.ts';

test('the accounts in their order, each with its state, what is left of it and what runs on it', async () => {
  const { services, ben } = await testCompany();
  const now = services.clock.now();
  const limits = { windows: [{ ...aWindow('weekly', 40, now + 3 * dayMs), windowMinutes: 7 * 24 * 60 }], readAt: now };
  const plan = { provider: 'claude', auth: 'cli', createdAt: now } as const;
  for (const account of [
    { ...plan, id: 'a', label: 'Mine', limits, priority: 2 },
    { ...plan, id: 'b', label: 'Off', enabled: false, hold: { reason: 'billing', since: now, message: 'Pay a@b.co' } },
    { ...plan, id: 'c', label: 'Bad', state: 'error', checkMessage: 'no answer' },
  ] as const)
    services.accounts.save(anAccount(account));
  services.turns.accountsInUse = () => new Map([['a', 2]]);
  expect((await toolsOf(services, ben)('accounts.update', {})).text).toMatchInlineSnapshot(`
    "The order routing uses (first runs first):
    claude: 1. Mine (a) – ok, 60 % left, week resets in 3 days, running now · 2 turns, priority 2; 2. Bad (c) – error: no answer, priority 0; 3. Off (b) – switched off: payment problem (billing) since 09:00 – Pay [address], priority 0"
  `);
});
