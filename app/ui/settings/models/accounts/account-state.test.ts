import { expect, test } from 'vitest';
import { anAccount } from '../../../../../runtime/models/accounts/account.test-support.ts';
import { stateLabel, stateTone } from './account-state.ts';

test('an account that rested is connected from that minute on, and one without credit stays without', () => {
  const rested = anAccount({ state: 'cooling', coolingUntil: 1000 });
  const unpaid = { ...rested, hold: { reason: 'credit', since: 1 } as const };
  const shown = [999, 1000].flatMap((now) => [rested, unpaid].map((a) => [stateLabel(a, now), stateTone(a, now)]));
  expect(shown).toEqual([
    ['Paused briefly', 'warn'],
    ['No credit', 'warn'],
    ['Connected', 'ok'],
    ['No credit', 'warn'],
  ]);
});
