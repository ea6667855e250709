import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { answerFromPeer, answerOnOwnPcs } from './answer-across-pcs.ts';

test.each([
  [{}, 'none', false],
  [{ a: 'offline' }, 'offline', false],
  [{ a: 'not_found', b: 'takes it' }, 'sent', false],
  [{ a: 'not_found', b: 'not_found' }, 'sent', true],
  [{ a: 'not_found', b: 'timeout' }, 'sent', false],
  [{ a: 'not_found', b: 'offline' }, 'sent', false],
])('an answer for own PCs that are %j: %s, given up: %s', async (states: Record<string, string>, outcome, gone) => {
  const { services } = await testCompany({
    devices: {
      isOnline: (pc) => states[pc] !== 'offline',
      async call(pc) {
        const state = states[pc];
        if (state === 'not_found' || state === 'timeout') throw new OstrelError(state, state);
      },
    },
  });
  for (const pc of Object.keys(states)) services.pcs.store.upsert(testDevice(pc));
  let givenUp = false;
  expect(answerOnOwnPcs(services, 'apr_1', { choice: 'once' }, () => (givenUp = true))).toBe(outcome);
  await new Promise(setImmediate);
  expect(givenUp).toBe(gone);
});

test('a colleague’s PC cannot answer', async () => {
  const { services, ben } = await testCompany();
  services.pcs.store.upsert(testDevice('laptop'));
  services.pcs.store.upsert(testDevice('anns', { joinedAs: 'colleague' }));
  services.settings.update({ security: { mode: 'secure' } });
  const step = services.security.gate({
    agentId: ben,
    runId: undefined,
    capability: 'commands',
    summary: 'ls',
    fingerprint: 'ls',
  });
  const params = { id: services.security.requests()[0]?.id, answer: 'once' };
  expect(() => answerFromPeer(services, params, 'anns')).toThrow("only from the person's own PCs");
  answerFromPeer(services, params, 'laptop');
  expect((await step).ok).toBe(true);
});
