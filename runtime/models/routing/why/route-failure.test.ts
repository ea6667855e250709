import { expect, test } from 'vitest';
import type { Account } from '../../../../common/records/account.ts';
import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { boundWords } from '../../helper-calls/bound-words.ts';
import { routeRuntimePrompt } from '../../helper-calls/route-runtime-prompt.ts';
import { usableModels } from '../../tools/list/models-prompt-line.ts';
import { now, type RouteCase, routerFor, week } from '../router.test-support.ts';

const planOnly = (plan: Partial<Account>): RouteCase => ({ accounts: { plan, key: null, pc: null } });
const paidOff = expect.stringMatching(
  /^Paid use is off \(paid_fallback_off\): no plan or local model can run this now/,
);
const all = ['claude:opus-2', 'claude:sonnet-2', 'claude:sonnet-1', 'claude:haiku', 'openai:gpt', 'ollama:llama'];
const allBut = (kept: string) => all.filter((id) => id !== kept);

// biome-ignore format: one case in two lines
const failures: [string, RouteCase, object][] = [
  ['nothing connected', { models: Object.fromEntries(all.map((id) => [id, { available: false }])) },
    { message: 'No model is connected. Add an account in Settings → Models.' }],
  ['a server that is off', { models: Object.fromEntries(all.map((id) => [id, { available: false }])),
      accounts: { pc: { state: 'unreachable' } } }, { message: 'Ollama is not running.' }],
  ['everything tried', { exclude: all }, { message: 'No other model is available right now.' }],
  ['a missing capability', { needs: { computerUse: true } },
    { message: 'No connected model supports computer use.', details: { need: 'computerUse', setup: true } }],
  ['nothing for this work', { exclude: allBut('claude:haiku'), mode: { category: 'coding' } },
    { message: 'No connected model is suitable for coding.', details: { setup: true } }],
  ['nothing in the band', { exclude: allBut('claude:haiku'), policy: { floorTier: 'strong' } },
    { message: 'No connected model fits the model policy of Ben.' }],
  ['a used-up plan', planOnly({ limits: week(100) }), { message: 'Plan used up until 14:00', retryAfterMs: 5 * hourMs }],
  ['a used-up plan with extra usage', planOnly({ limits: week(100), extraUsage: true }),
    { message: paidOff, retryAfterMs: 5 * hourMs, details: { purpose: 'turn', cause: 'extra_usage', quotaWait: true } }],
  ['a plan without a reading', planOnly({ limits: undefined }),
    { message: paidOff, retryAfterMs: undefined, details: { cause: 'extra_usage_unverified', quotaWait: true } }],
  ['only a paid key left', { accounts: { plan: { limits: week(100) }, pc: null } },
    { message: expect.stringContaining('now (Plan used up until 14:00). '), retryAfterMs: 5 * hourMs, details: { cause: 'pay_per_use' } }],
  ['a key without credit', { accounts: { plan: null, pc: null,
      key: { state: 'cooling', coolingUntil: now + hourMs, hold: { reason: 'credit', since: now } } } },
    { message: 'Key without credit', retryAfterMs: hourMs }],
  ['many troubles', { accounts: {
      plan: { coolingUntil: now + 10 * minuteMs }, key: { enabled: false }, pc: { state: 'unreachable' },
      a: { state: 'error', checkMessage: 'No credit.' }, ...Object.fromEntries([...'bcde'].map((id) => [id, { state: 'needs_login' }])) } },
    { message: 'Plan paused until 09:10 · b, c, d +1 with a refused key · a failing: No credit · PC not running · +1 more', retryAfterMs: 10 * minuteMs }],
];

test.each(failures)('no route with %s', async (_, given, error) => {
  await expect((await routerFor(given)).route()).rejects.toMatchObject({ code: 'unavailable', ...error });
});

test('with paid use off, no way of naming a model leads to an account that could cost money', async () => {
  const costly: Record<string, Partial<Account>> = {
    credits: { credits: true },
    cliKey: { provider: 'codex', auth: 'cli', plan: 'api', limits: week(0) },
    unread: { provider: 'codex', auth: 'cli' },
    overage: { provider: 'codex', auth: 'cli', limits: { ...week(0), overageUntil: now + hourMs } },
  };
  const models = { 'codex:gpt-raze-1': { tier: 'frontier', caps: { vision: true } } } as const;
  const { services, request } = await routerFor({ accounts: { ...costly, plan: null }, models });
  for (const modelId of ['openai:gpt', 'codex:gpt-raze-1']) {
    services.settings.update({ routing: { work: modelId, decision: modelId } });
    services.router.helperWatch.medians.set(modelId, 1);
    for (const previous of [
      { modelId },
      { modelId, explicit: true, now: true },
      { modelId, need: { kind: 'stronger', from: 'llama' } as const },
    ]) {
      for (const id of ['ben', 'system']) {
        const agent = { ...request.agent, id, modelPolicy: { pin: modelId, prefer: [modelId] } };
        expect((await services.router.route({ ...request, agent, previous, boundary: false })).accountId).toBe('pc');
      }
    }
  }
});

test('on a member’s PC, an agent of the company and all that serves it run on what the company shares, or not at all', async () => {
  const { services, request } = await routerFor();
  const { agents, kv, clock, router } = services;
  const { id, name } = agents.create({ name: 'Gus', template: 'manager', createdBy: 'human' });
  kv.set('sync.origin', `agents/${id}`, 'dev_office', clock.now());
  const bound = boundWords(services, id);
  const routes = [
    () => router.route({ ...request, agent: { ...request.agent, id, name } }),
    () => routeRuntimePrompt(services, 'companion', bound),
  ];
  for (const route of routes) await expect(route()).rejects.toThrow('runs here only on plans the company shares');
  expect((await router.route(request)).accountId).toBe('plan');

  kv.set('sync.origin', 'accounts/pc', 'dev_office', clock.now());
  for (const route of routes) expect((await route()).accountId).toBe('pc');
  expect(usableModels(services, id).map(({ model }) => model.id)).toEqual(['ollama:llama']);
});
