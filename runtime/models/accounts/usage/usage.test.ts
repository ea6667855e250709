import { expect, test } from 'vitest';
import { mergeUsage } from '../../../../common/models/accounts/merge-usage.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import { aWindow } from '../account.test-support.ts';
import { claudeLimitInfo, claudeUsage } from './claude-usage.ts';
import { codexUsage } from './codex-usage.ts';

const shown = (limits?: UsageLimits) =>
  limits?.windows.map(({ name, usedPercent, resetsAt }) => [name, usedPercent, resetsAt]);

test("Codex's limits become named windows, and what is malformed is left out", () => {
  const window = (windowDurationMins: number, usedPercent: unknown, resetsAt?: unknown) => ({
    windowDurationMins,
    usedPercent,
    resetsAt,
  });
  const credit = (id: string, expiresAt?: number, status = 'available') => ({ id, expiresAt, status });
  const limits = codexUsage(
    {
      rateLimitsByLimitId: {
        codex: { primary: window(300, 40, 7), secondary: window(10_080, 80, null) },
        mini: { limitName: 'GPT-5 Codex Mini', primary: window(2880, 1), secondary: window(61, 101) },
        other: { primary: window(61, 2), secondary: window(60, 2, 'soon') },
        'no id': { primary: window(300, 1) },
      },
      rateLimitResetCredits: {
        availableCount: 2,
        credits: [credit('open'), credit('used', 1, 'redeemed'), credit('dated', 9)],
      },
    },
    5,
  );
  expect(shown(limits)).toEqual([
    ['5h', 40, 7000],
    ['weekly', 80, undefined],
    ['2d-gpt-5-codex-mini', 1, undefined],
    ['61m-other', 2, undefined],
  ]);
  expect(limits?.resets).toEqual({ available: 2, credits: [{ id: 'dated', expiresAt: 9000 }, { id: 'open' }] });
  expect(codexUsage({ rateLimits: {} }, 5)).toBeUndefined();
});

test.each([
  [{ rateLimitType: 'five_hour', utilization: 0.42, resetsAt: 9 }, [['5h', 42, 9000]], undefined],
  [{ rateLimitType: 'seven_day_opus', utilization: 1 }, [['weekly-opus', 99, undefined]], undefined],
  [{ rateLimitType: 'seven_day_new', status: 'rejected' }, [['weekly', 100, undefined]], undefined],
  [{ rateLimitType: 'overage', isUsingOverage: true }, [], 18_000_005],
  [{ rateLimitType: 'five_hour' }, undefined, undefined],
])("an event of Claude's stream: %j", (info, windows, overageUntil) => {
  const { limits } = claudeLimitInfo({ rate_limit_info: info }, 5);
  expect([shown(limits), limits?.overageUntil]).toEqual([windows, overageUntil]);
});

test('a partial reading adds to what is stored; a full one replaces the general windows', () => {
  const resets = { available: 2, credits: [{ id: 'old', expiresAt: 3 }, { id: 'good' }] };
  const stored = { windows: [aWindow('weekly', 10), aWindow('5h-mini', 20)], readAt: 1, overageUntil: 9, resets };
  const partial = mergeUsage(stored, { windows: [aWindow('5h', 30)], readAt: 5, partial: true });
  expect(partial).toEqual({ ...stored, windows: [...stored.windows, aWindow('5h', 30)], readAt: 5 });

  const answer = { rate_limits_available: true, rate_limits: { five_hour: { utilization: 7 } } };
  const { limits = stored } = claudeUsage(answer, 5);
  expect(mergeUsage(stored, { ...limits, resets: { available: 1 } })).toEqual({
    windows: [aWindow('5h-mini', 20), aWindow('5h', 7)],
    readAt: 5,
    resets: { available: 1, credits: [{ id: 'good' }] },
  });
});
