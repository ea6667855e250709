import { expect, test } from 'vitest';
import { TaskVerifier, type Verdict } from './task-verifier.ts';
import { watchedCompany } from './watched-company.test-support.ts';

async function verifying() {
  const asked: ((verdict: Verdict) => void)[] = [];
  const company = await watchedCompany({ subconscious: { verify: () => new Promise((answer) => asked.push(answer)) } });
  const { services, ben, timers } = company;
  const id = company.add('Report', { assigneeId: ben, doneWhen: 'The PDF exists' });
  return {
    ...company,
    id,
    asked,
    finish: (by = ben) => services.tasks.finish(id, { status: 'done', summary: 'Written' }, by),
    async answer(check: number, verdict: Verdict) {
      asked[check]!(verdict);
      await timers.pass(0);
      return services.tasks.require(id).result;
    },
  };
}

const unchecked = (reason: string) => ({ ok: true, checked: false, reason: `${reason}; result accepted as claimed` });

test.each<[Verdict, string, string | undefined, number]>([
  [{ ok: true, checked: true, reason: 'done-condition met' }, 'verified', undefined, 0],
  [unchecked('verifier unsure'), 'claimed_by_agent', 'Not independently checked: the verifier was unsure', 0],
  [unchecked('too long'), 'claimed_by_agent', 'Not independently checked: too long', 0],
  [{ ok: false, checked: true, reason: 'No PDF' }, 'claimed_by_agent', 'Verifier disagrees: No PDF', 0],
  [{ ok: false, checked: true, fact: true, reason: 'Gone' }, 'claimed_by_agent', 'Verifier disagrees: Gone', 1],
])('%o is written into the result, and the finish can still be undone', async (verdict, verification, note, wakes) => {
  const { services, id, ben, finish, answer, takeWakes } = await verifying();
  finish();
  const result = await answer(0, verdict);
  expect([result?.verification, result?.verificationNote]).toEqual([verification, note]);
  expect(takeWakes(ben, 'The runtime checked my result: Gone\n')).toHaveLength(wakes);
  expect(services.tasks.undo(id, 'human').status).toBe('open');
  expect(services.log.problems()).toEqual([]);
});

test('only the newest check writes, and what the person finishes is not checked', async () => {
  const { services, id, asked, finish, answer } = await verifying();
  const reopen = () => services.tasks.update(id, { status: 'open' }, 'human');
  finish();
  reopen();
  finish();
  await answer(1, { ok: true, checked: true, reason: 'met' });
  expect(await answer(0, { ok: false, checked: true, reason: 'late' })).toMatchObject({ verification: 'verified' });
  reopen();
  finish('human');
  expect(asked).toHaveLength(2);
});

test('a check that the end of the app cut off is made at the next start, on the PC of its agent', async () => {
  const { services, id, ben, asked, finish, answer } = await verifying();
  const restart = () => new TaskVerifier(services).resume();
  finish();
  services.tasks.verifier.resume();
  expect(asked).toHaveLength(1);
  restart();
  expect(asked).toHaveLength(2);
  await answer(1, { ok: true, checked: true, reason: 'met' });
  restart();
  expect(asked).toHaveLength(2);
  services.tasks.update(id, { status: 'open' }, 'human');
  finish();
  services.agents.update(ben, { deviceId: 'dev_other' });
  restart();
  expect(asked).toHaveLength(3);
});
