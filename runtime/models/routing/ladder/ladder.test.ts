import { expect, test } from 'vitest';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { ModelStance, NeedKind } from '../route-request.ts';
import { now, type RouteCase, routerFor, week } from '../router.test-support.ts';

const on = (modelId: string, more?: Partial<ModelStance>) => ({
  previous: { modelId, effort: 'high' as const, ...more },
});
const asks = (modelId: string, from?: string, more?: Partial<ModelStance>) =>
  on(modelId, { explicit: true, asked: 'model', from, ...more });
const needs = (kind: NeedKind, from: string) => asks(from, from, { need: { kind, from }, effort: 'low' });
const paid = { routing: { allowPaidFallback: true } };
const chatGpt: RouteCase = {
  accounts: { chatgpt: { provider: 'codex', auth: 'cli', limits: week(10) } },
  models: { 'codex:gpt-raze-9': { tier: 'small' }, 'codex:gpt-raze-10': { efforts: ['medium'] } },
};
const cloud = ['claude:opus-2', 'claude:sonnet-2', 'claude:sonnet-1', 'claude:haiku', 'openai:gpt'];
const onlyLocal = Object.fromEntries(cloud.map((id) => [id, null]));
const plain = 'chat · not weighed · effort medium';
const executing = `executing runs on the strong tier's best value · ${plain}`;
const paidOff = 'paid use is off (settings.json routing.allowPaidFallback)';

// biome-ignore format: each case reads as what is given, then "model effort decider", then the reason
const ladder: [string, RouteCase, string, string][] = [
  ['a session keeps its model, and names the one that waits', { boundary: false, ...on('sonnet-1'), policy: { pin: 'Opus 2' } },
    'claude:sonnet-1 high previous', 'continues on my model · opus-2 from my next context · chat'],
  ['a session whose account rests gets a stand-in', { boundary: false, ...on('sonnet-2'), accounts: { plan: { coolingUntil: now + 5 * minuteMs } } },
    'ollama:llama medium rules stand-in', `sonnet-2 cannot run now – no account of it can run now (paused until 09:05) · executing runs on the local tier's first choice · ${plain}`],
  ['a session does not go on at a cost that is not allowed', { boundary: false, ...on('gpt') },
    'claude:sonnet-2 medium rules stand-in', `gpt cannot run now – only a pay-per-use key runs it while paid use is off · ${executing}`],
  ['a stand-in stays marked while its session goes on', { boundary: false, ...on('llama', { standIn: true }) },
    'ollama:llama high previous stand-in', 'continues on my model · chat'],
  ['a switch asked for now ends the session', { boundary: false, ...asks('opus-2', 'sonnet-2', { now: true }) },
    'claude:opus-2 high request', 'requested by the agent · chat'],

  ["a person's pin runs outside the band", { policy: { pin: 'opus-2', ceilingTier: 'strong' } },
    'claude:opus-2 medium pin', `my start model · ${plain}`],
  ["the agent's own pin does not", { policy: { pin: 'opus-2', ceilingTier: 'strong', pinBy: { name: 'Ben', at: 1, self: true } } },
    'claude:sonnet-2 medium fallback', `pinned model unsuitable (outside the model policy) · executing runs on the strong tier's first choice · ${plain}`],
  ['a pin does no work that it is not for', { policy: { pin: 'haiku', effort: 'max' }, mode: { category: 'coding' } },
    'claude:sonnet-2 high fallback', "pinned model unsuitable (not for coding) · executing runs on the strong tier's best value · coding"],
  ['a pin spends no money that is not allowed', { policy: { pin: 'gpt' }, routing: { work: 'llama' } },
    'ollama:llama medium fallback', `pinned model unavailable (gpt: only a pay-per-use key runs it) – ${paidOff} · the Work model in Settings · ${plain}`],
  ['but what is allowed', { policy: { pin: 'gpt' }, ...paid }, 'openai:gpt medium pin', `my start model · ${plain}`],

  ['stronger is one tier up', needs('stronger', 'haiku'), 'claude:sonnet-2 medium request', `asked for a stronger model · ${plain}`],
  ['stronger than the strongest is more effort', needs('stronger', 'opus-2'), 'claude:opus-2 medium request', 'no stronger model fits · effort raised · chat'],
  ['cheaper', needs('cheaper', 'sonnet-2'), 'claude:haiku medium request', `asked for a cheaper model · ${plain}`],
  ['vision', needs('vision', 'sonnet-2'), 'claude:opus-2 medium request', `asked for a model that reads images · ${plain}`],
  ['a longer context', needs('long_context', 'sonnet-2'), 'claude:opus-2 medium request', `asked for a longer context · ${plain}`],
  ['faster is never local', needs('faster', 'haiku'), 'claude:sonnet-2 medium rules', `no faster model fits · ${executing}`],

  ['an asked model beats the pin', { ...asks('sonnet-1'), policy: { pin: 'opus-2' } }, 'claude:sonnet-1 high request', 'requested by the agent · chat'],
  ['its successor stands in', { ...asks('sonnet-1'), models: { 'claude:sonnet-1': { available: false } } },
    'claude:sonnet-2 high request', 'asked for sonnet-1 – no account of it is connected · sonnet-2 stands in · chat'],
  ['an asked model that cannot run leaves the agent where it is', { ...asks('haiku', 'opus-2'), mode: { category: 'chat', minTier: 'strong' } },
    'claude:opus-2 high previous', 'asked for haiku – below the tier this mode asks for · continues on my model · chat'],
  ['or gets one as strong and no dearer', asks('gpt'),
    'claude:opus-2 medium request', 'asked for gpt – only a pay-per-use key runs it while paid use is off · chat · strongest stand-in · not weighed · effort medium'],
  ['or else the pin', { ...asks('dreamt-up'), policy: { pin: 'llama' } },
    'ollama:llama medium pin', `asked for dreamt-up – no account of it is connected · my start model · ${plain}`],

  ['the Work model is held to the band', { routing: { work: 'llama' }, policy: { floorTier: 'small' } },
    'claude:sonnet-2 medium fallback', `pinned model unsuitable (outside the model policy) · ${executing}`],
  ['a Work plan is favoured', { ...chatGpt, routing: { work: 'codex' } }, 'codex:gpt-raze-10 medium rules', executing],
  ['without one, a Claude plan is', chatGpt, 'claude:sonnet-2 medium rules', executing],
  ['the Decisions model serves helper calls', { ...chatGpt, who: 'system', routing: { decision: 'haiku' } },
    'claude:haiku low pin', 'the Decisions model in Settings · decision'],
  ['else the helper default', { ...chatGpt, who: 'system' }, 'codex:gpt-raze-10 medium pin', 'helper default · decision'],
  ['a cheap pin that is away caps the cost', { policy: { pin: 'haiku' }, exclude: ['claude:haiku'] },
    'ollama:llama medium fallback stand-in', `pinned model unavailable · executing runs on the local tier's first choice · ${plain}`],
  ['a helper call keeps no model', { who: 'system', boundary: false, ...on('llama'), routing: { costMode: 'economy' } },
    'claude:haiku low rules', 'decision · best value'],

  ['a new context keeps a model of the right tier', { ...on('gpt'), who: 'manager', ...paid }, 'openai:gpt high previous', 'continues on my model · chat'],
  ['or moves to its successor', on('sonnet-1'), 'claude:sonnet-2 medium previous', `sonnet-2 replaces sonnet-1 · ${plain}`],
  ['but leaves a stand-in', { ...on('gpt', { standIn: true }), who: 'manager', ...paid },
    'claude:opus-2 medium rules', `leading runs on the frontier tier's first choice · ${plain}`],
  ['and one of another tier', on('opus-2'), 'claude:sonnet-2 medium rules', executing],
  ["a fresh part stays on its origin's model, whatever the pin", { ...on('haiku'), policy: { pin: 'opus-2' }, split: { splitId: 's', fresh: true } },
    'claude:haiku high previous', "my origin's model · chat"],
  ['unless that is more than it needs', { ...on('opus-2'), split: { splitId: 's', fresh: true, needs: 'check' } },
    'claude:haiku medium rules', `executing runs on the small tier's best value · ${plain}`],

  ['the rules follow the text', { text: 'Refactor the parser', policy: { costMode: 'economy' } },
    'ollama:llama medium rules', "executing runs on the local tier's best value · coding · not weighed · effort medium"],
  ['a limit of one model leaves the others', { who: 'manager', accounts: { plan: { limits: { readAt: now, windows: [...week(10).windows, ...week(100, 'weekly-opus').windows] } } } },
    'claude:sonnet-2 medium rules stand-in', `leading runs on the strong tier's first choice · ${plain}`],
  ['a speech service sets no least tier for chats', { mode: { category: 'chat', minTier: 'strong' }, models: { ...onlyLocal, 'elevenlabs:reader': { strengths: { chat: -1 } } } },
    'ollama:llama medium rules', `executing runs on the local tier's first choice · ${plain}`],
  ['nor does a key while paid use is off', { who: 'manager', accounts: { plan: null }, mode: { category: 'chat', minTier: 'strong' } },
    'ollama:llama medium rules', `leading runs on the local tier's first choice · ${plain}`],
  ['nor does a plan that is used up for hours', { who: 'manager', accounts: { plan: { limits: week(100) } }, mode: { category: 'chat', minTier: 'strong' } },
    'ollama:llama medium rules stand-in', `leading runs on the local tier's first choice · ${plain}`],
  ['nor does a plan that has to be signed in anew', { who: 'manager', accounts: { plan: { state: 'needs_login' } }, mode: { category: 'chat', minTier: 'strong' } },
    'ollama:llama medium rules stand-in', `leading runs on the local tier's first choice · ${plain}`],
  ['a model that nobody knows routes', { accounts: { plan: null, pc: null, own: { provider: 'compatible', auth: 'none' } }, models: { 'compatible:zz': {} }, needs: { tier: 'frontier' }, exclude: ['claude:opus-2', 'openai:gpt'] },
    'compatible:zz medium rules', `executing runs on the strong tier's first choice · ${plain}`],

  ["a task's effort beats the agent's own", { ...on('sonnet-2', { explicit: true, asked: 'effort', by: 'task', why: ' hard\nsums' }), policy: { effort: 'low' } },
    'claude:sonnet-2 high request', 'continues on my model · chat · effort from my task (hard sums)'],
  ["the companion's does not", { ...on('sonnet-2', { explicit: true, asked: 'effort', by: 'subconscious' }), policy: { effort: 'low' } },
    'claude:sonnet-2 low previous', 'continues on my model · chat'],
  ['an effort does not carry over to other work', on('sonnet-2', { category: 'coding' }), 'claude:sonnet-2 medium previous', `continues on my model · ${plain}`],
];

test.each(ladder)('%s', async (_, given, outcome, reason) => {
  const route = await (await routerFor(given)).route();
  expect(`${route.modelId} ${route.effort} ${route.by}${route.standIn ? ' stand-in' : ''}`).toBe(outcome);
  expect(route.reason).toBe(reason);
});

test('a route names the best account that has not failed, and the next best models', async () => {
  const spare = { provider: 'claude', auth: 'cli', priority: 1, limits: week(0) } as const;
  const { services, request } = await routerFor({ accounts: { spare }, policy: { prefer: ['claude:haiku'] } });
  expect(await services.router.route(request)).toMatchObject({
    accountId: 'plan',
    alternatives: ['claude:haiku', 'claude:opus-2', 'ollama:llama'],
  });
  expect(await services.router.route({ ...request, exclude: ['plan'] })).toMatchObject({ accountId: 'spare' });
});

test('helper calls leave a plan that runs low for a model measured fast, but never for a paid one', async () => {
  const { services, accounts, route } = await routerFor({ ...chatGpt, ...paid, who: 'system' });
  await route();
  Object.assign(accounts.at(-1)!, { limits: week(85), label: 'sam.lee@example.com' });
  services.router.helperWatch.medians.set('openai:gpt', 300).set('ollama:llama', 1250);

  expect(await route()).toMatchObject({ modelId: 'ollama:llama', reason: 'decision · measured fast (median 1.3 s)' });
  await route();
  expect(services.log.entries.filter(({ message }) => message.startsWith('helper calls'))).toMatchObject([
    { fields: { reason: 'codex plan headroom 15 % < 20 %', from: 'codex:gpt-raze-10', quota: 's…@example.com 15 %' } },
  ]);
});
