import { expect, test } from 'vitest';
import { type ErrorCode, OstrelError } from '../../../common/errors.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { answerFromPeer, answerOnOwnPcs } from './answer-across-pcs.ts';

test.each([
  [{}, 'gone'],
  [{ a: 'offline' }, 'unavailable'],
  [{ a: 'not_found', b: 'takes it' }, 'taken'],
  [{ a: 'not_found', b: 'not_found' }, 'gone'],
  [{ a: 'not_found', b: 'timeout' }, 'unavailable'],
  [{ a: 'not_found', b: 'offline' }, 'unavailable'],
  [{ a: 'not_found', b: 'bad_request' }, 'bad_request'],
])('an answer for own PCs that are %j: %s', async (states: Record<string, string>, outcome) => {
  const { services } = await testCompany({
    devices: {
      isOnline: (pc) => states[pc] !== 'offline',
      async call(pc) {
        const state = states[pc];
        if (state && state !== 'takes it') throw new OstrelError(state as ErrorCode, state);
      },
    },
  });
  for (const pc of Object.keys(states)) services.pcs.store.upsert(testDevice(pc));
  const answered = answerOnOwnPcs(services, 'apr_1', { choice: 'once' });
  const told = answered.then((isTaken) => (isTaken ? 'taken' : 'gone'));
  expect(await told.catch(({ code }) => code)).toBe(outcome);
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

test('on the person’s other PCs a question says where the step would run', async () => {
  const { services, ben } = await testCompany();
  const ask = (fingerprint: string) => {
    const step = { agentId: ben, runId: undefined, summary: 'Export', fingerprint } as const;
    void services.security.gate({ ...step, capability: 'accounts', eachTime: true });
    return services.tasks.todos().at(-1)?.notes;
  };
  expect(ask('alone')).toMatch(/each time\.$/);
  services.pcs.store.upsert(testDevice('laptop'));
  expect(ask('beside the laptop')).toMatch(/each time\. It would run on .+\.$/);
});
