import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Reply } from '../../../fakes/model-server/steps.ts';
import { tryAccount } from '../accounts/try/try-account.ts';
import { anywhere, companyWithModels } from '../helper-calls/helper-calls.test-support.ts';
import type { Decision, DecisionRequest } from './decision.ts';

const choice: DecisionRequest = {
  bound: anywhere,
  type: 'choice',
  purpose: 'other',
  question: 'Who?',
  options: [' Ben', 'Ida', ''],
};
const long = 'x'.repeat(100);

test.each<[Partial<DecisionRequest>, JsonObject, Partial<Decision>]>([
  [{}, { choice: 'BEN', confidence: 1.7 }, { choice: ' Ben', confidence: 1, outcome: 'choice' }],
  [{}, { choice: 1 }, { choice: 'Ida', confidence: 0.5, outcome: 'unsure' }],
  [{}, { choice: 'Ida', probabilities: [0.45, 0.55] }, { choice: 'Ida', confidence: 0.55, outcome: 'choice' }],
  [{}, { choice: 'none', confidence: 0.6 }, { none: true, confidence: 0.6, outcome: 'none_fit' }],
  [{}, { choice: 'Zed', confidence: 0.9 }, { confidence: 0, outcome: 'unsure' }],
  [
    { options: ['a', 'none'] },
    { choice: 'none', confidence: 0.9 },
    { choice: 'none', confidence: 0.9, outcome: 'choice' },
  ],
  [{ options: ['option_2', long] }, { choice: 'option_2_2' }, { choice: long, confidence: 0.5, outcome: 'unsure' }],
  [{ type: 'predicate' }, { noul: 0.2 }, { value: false, confidence: 0.8 }],
  [{ type: 'predicate' }, { noul: 'yes' }, { confidence: 0 }],
  [{ type: 'score' }, { score: 3 }, { score: 0.75, confidence: 0.6 }],
])('asked %j, the decision API says %j', async (asked, answer, decision) => {
  const { services, connectDecisionApi } = await companyWithModels();
  const { server, id } = await connectDecisionApi({ free: true });
  server.decide = () => ({ answer });
  expect(await services.decisions.decide({ ...choice, ...asked })).toEqual({ ...decision, by: `${id}:judge` });
});

test('secrets are masked before the cut, and the caller gets its own option back', async () => {
  const { services, connectDecisionApi, allowPaid } = await companyWithModels();
  const { server, asked } = await connectDecisionApi();
  allowPaid(true);
  const [key = '', own] = [server.key, `Use ${server.key}`];
  const request = { ...choice, question: key, options: [own, 'Wait'], context: key, contextChars: 20 };
  expect((await services.decisions.decide(request)).choice).toBe(own);
  expect(asked()[0]?.raw).not.toContain(key.slice(0, 15));
});

test('a failing decision API rests 1, 2, then 4 minutes, while a chat model answers', async () => {
  const { services, connect, connectDecisionApi } = await companyWithModels();
  const { server, asked } = await connectDecisionApi({ free: true });
  server.decide = () => ({ status: 500 });
  (await connect('chat', { free: true })).server.respond = () => 'Sure: {"choice":"Ida","confidence":0.9} it is.';
  const counts: number[] = [];
  for (let minute = 0; minute <= 7; minute++, services.clock.advance(minuteMs)) {
    expect(await services.decisions.decide(choice)).toMatchObject({ choice: 'Ida', by: 'llm:compatible:chat' });
    counts.push(asked().length);
  }
  expect(counts).toEqual([1, 2, 2, 3, 3, 3, 3, 4]);
});

test('a paid decision API is asked nothing while paid use is off, also when that changes at the last moment', async () => {
  const { services, connectDecisionApi, allowPaid } = await companyWithModels();
  const { decisions, accounts } = services;
  const { id, asked } = await connectDecisionApi();
  expect(decisions.available()).toBe(false);
  expect(await tryAccount(services, id)).toMatchObject({ ok: false, reason: 'paid' });
  allowPaid(true);
  vi.spyOn(accounts, 'apiKey').mockImplementationOnce(async () => void allowPaid(false));
  expect(await decisions.decide(choice)).toEqual({ confidence: 0, by: 'none', outcome: 'unsure' });
  expect(asked()).toEqual([]);
  allowPaid(true);
  expect(decisions.available()).toBe(true);
  expect(await tryAccount(services, id)).toMatchObject({ ok: true, model: `${id}:judge` });
});

test('a backend that hangs ends at the deadline or by a stop, and only the deadline counts against it', async () => {
  const { services, connectDecisionApi } = await companyWithModels();
  const { decisions, log } = services;
  const { server } = await connectDecisionApi({ free: true });
  const stop = new AbortController();
  server.decide = () => {
    stop.abort();
    return { hang: true };
  };
  expect((await decisions.decide({ ...choice, signal: stop.signal })).by).toBe('stopped');
  expect((await decisions.decide({ ...choice, timeoutMs: 50 })).by).toBe('timeout');
  expect(log.problems().filter((problem) => problem.startsWith('decision'))).toEqual(['decision timed out']);
  await expect.poll(() => decisions.available()).toBe(false);
});

test.each<[Reply, string]>([
  ['{"choice":"Ida","confidence":0.8}', 'Ida'],
  ['{"choice":"Ida","confidence":0.3}', ' Ben'],
  [{ status: 500 }, ' Ben'],
])('work is placed by the plan, which thinks again when unsure: %j', async (second, picked) => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('plan', 10);
  plan.reply('{"choice":"Ben","confidence":0.4,"reason":" He\\n knows ","second":{"choice":"none"}}', second);
  const decision = await services.decisions.decide({ ...choice, purpose: 'route', explain: true });
  expect(decision).toMatchObject({ choice: picked, by: 'codex-lean:codex:strong' });
  expect([decision.reason, decision.second]).toEqual([picked === 'Ida' ? undefined : 'He knows', undefined]);
  expect(plan.requests.map(({ body }) => body.reasoning)).toEqual([{ effort: 'low' }, { effort: 'medium' }]);
});
