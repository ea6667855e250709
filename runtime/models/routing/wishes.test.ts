import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { clearNextModelIf, nextModelChoice, setNextRoute, setNextTaskRoute, takeNextRoute } from '../next-model.ts';
import { modelStance } from './model-stance.ts';
import { effectivePolicy, ownPolicy } from './policy/effective-policy.ts';
import { setModelPolicy } from './policy/set-model-policy.ts';
import { workCategory } from './work-category.ts';

test.each<[string, string | undefined, string]>([
  ['coding', 'Remind me of the dentist', 'coding'],
  ['chat', 'Erinnere mich an den Zahnarzt', 'personal-assistant'],
  ['chat', 'The build has a bug', 'coding'],
  ['chat', 'A bug, a bug, a barcode', 'chat'],
  ['chat', 'Debug the CSS', 'chat'],
  ['manager-planner', undefined, 'manager-planner'],
  ['manager-planner', 'Hello', 'chat'],
])('a %s mode with "%s" works as %s', (mode, text, category) => {
  expect(workCategory(mode, text)).toBe(category);
});

test("an agent's band holds where it and the company's leave no tier", async () => {
  const services = await testServices();
  setModelPolicy(services, {}, { ceilingTier: 'small', effort: 'Very High', avoid: ['a'], pin: 'b' });
  const policy = effectivePolicy(services.kv, { modelPolicy: { floorTier: 'strong', avoid: ['c', 'a'] } });
  expect(policy).toEqual({ floorTier: 'strong', defaultEffort: 'xhigh', prefer: [], avoid: ['c', 'a'] });
});

test('a word that this version does not know takes nothing else from a stored policy', () => {
  const modelPolicy = {
    pin: 'ollama:mist',
    costMode: 'thrifty',
    floorTier: 'titan',
    ceilingTier: 'small',
    avoid: ['a'],
  };
  expect(ownPolicy({ modelPolicy })).toEqual({ pin: 'ollama:mist', ceilingTier: 'small', avoid: ['a'] });
});

test('a wish is used once, a newer one outlives the turn, and those of finished tasks go', async () => {
  const { kv } = await testServices();
  const choice = () => nextModelChoice(kv, 'ben', 'open', (taskId) => taskId === 'done');
  setNextTaskRoute(kv, 'ben', 'open', { effort: 'low', reason: 'routine', at: 1 });
  setNextTaskRoute(kv, 'ben', 'done', { effort: 'max', at: 1 });
  setNextRoute(kv, 'ben', { effort: 'high', modelId: 'big', reason: 'mine', at: 2 });
  expect(choice()).toEqual({ effort: 'high', modelId: 'big', at: 2, stepAt: 2, modelAt: 2 });
  expect(kv.list('next_route_task')).toHaveLength(1);

  setNextRoute(kv, 'ben', { temperature: 0, at: 3 });
  takeNextRoute(kv, 'ben', 2);
  clearNextModelIf(kv, 'ben', 2);
  expect(choice()).toEqual({ effort: 'low', by: 'task', reason: 'routine', temperature: 0, at: 3, stepAt: 3 });
});

test('a stance keeps the usual effort, not one that was asked for, and ignores parts and failures', () => {
  const runs = [
    { status: 'failed', model: 'x' },
    { status: 'done', model: 'y', splitId: 's' },
    { status: 'done', model: 'a', effort: 'max', route: { effortBy: 'request', standIn: true } },
    { status: 'done', model: 'a', effort: 'low', route: { by: 'request', effortBy: 'default', category: 'coding' } },
  ] as const;
  const usual = { modelId: 'a', effort: 'low', category: 'coding', standIn: true };
  expect(modelStance(runs)).toEqual(usual);
  expect(modelStance(runs, { modelId: 'b' })).toEqual({
    ...usual,
    modelId: 'b',
    from: 'a',
    explicit: true,
    asked: 'model',
  });
  expect(modelStance([], { effort: 'high' })).toEqual({ modelId: '', effort: 'high', explicit: true, asked: 'effort' });
});
