import { expect, test, vi } from 'vitest';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { switchInTurn } from './switch-model-in-turn.ts';
import type { Turn } from './turn.ts';

test.each([true, false])('the engine answers %s to a switch inside the turn', async (took) => {
  const setModel = vi.fn(async () => took);
  const { services } = await testTurns({ engine: { setModel } });
  const entry = services.catalog.list()[0]!;
  const account = services.accounts.list()[0]!;
  const route = { engine: 'fake', modelId: entry.id, modelName: 'Old', effort: 'low', account };
  const [note, tell] = [vi.fn(), vi.fn()];
  const turn = { runId: 'run', route, note, steering: { tell } } as unknown as Turn;

  expect(switchInTurn(services, turn, { modelId: 'other/model' })).toBe(false);
  expect(switchInTurn(services, { ...turn, route: { ...route, account: { provider: 'codex' } } } as Turn, {})).toBe(
    false,
  );
  expect(switchInTurn(services, turn, { effort: 'medium' })).toBe(true);
  await settled();
  expect(setModel.mock.calls).toEqual([['run', entry.model, 'medium']]);
  expect([...note.mock.calls, ...tell.mock.calls].flat()).toEqual([
    took
      ? { modelSet: 'in-turn', model: entry.id, effort: 'medium', from: entry.id }
      : `The switch to ${entry.name} did not take inside this turn – I stay on Old.`,
  ]);
});
