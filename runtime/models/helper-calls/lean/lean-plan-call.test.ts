import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { asObjects } from '../../../../common/json.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import type { Reply } from '../../../../fakes/model-server/steps.ts';
import { gate } from '../../../../fakes/model-server/steps.ts';
import { aWindow } from '../../accounts/account.test-support.ts';
import { anywhere, companyWithModels } from '../helper-calls.test-support.ts';
import type { LeanRequest } from './lean-plan-call.ts';
import { leanPlanCall } from './lean-plan-call.ts';

const request: LeanRequest = {
  purpose: 'digest',
  system: 'I sum up.',
  input: 'The day',
  tier: 'small',
  bound: anywhere,
};

test('only a login with quota to spare is asked, and the answer brings its new reading', async () => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('nearly-spent', 85);
  signIn('fresh', 40);
  plan.planUsage = { primary: { usedPercent: 90, minutes: 300 } };
  plan.reply(['All quiet.', { usage: { input: 9, output: 2, cached: 4 } }]);
  expect(await leanPlanCall(services, { ...request, effort: 'max' })).toMatchObject({
    text: 'All quiet.',
    modelId: 'codex:small',
    effort: 'medium',
    usage: { inputTokens: 9, cachedInputTokens: 4, outputTokens: 2 },
  });
  expect(await leanPlanCall(services, request)).toBeUndefined();
  expect(plan.traffic.map(({ key }) => key)).toEqual(['fresh']);
});

test.each<[Reply, string]>([
  [['Half an ans', { cut: 'end' }], 'the answer ended early'],
  [' ', 'an answer without text'],
  [
    { status: 500, body: 'first-login of chatgpt-1, Bearer abcdefghijkl' },
    'HTTP 500: "[redacted] of [redacted], Bearer [redacted]"',
  ],
])('after %j the next login answers', async (reply, error) => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('first-login', 10);
  signIn('second', 50);
  plan.reply(reply, 'Done.');
  expect((await leanPlanCall(services, request))?.text).toBe('Done.');
  expect(services.log.entries.find(({ message }) => message === 'lean call failed')?.fields?.error).toBe(error);
});

test.each([
  ['is renewed once', 50, 2],
  ['is not sent again when the refusal shows the plan used up', 104, 1],
])('a refused token %s', async (_, usedPercent, requests) => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('plan', 10);
  const realtime = async () => ({ request: async () => ({}), hold: () => () => {} });
  vi.spyOn(services.engines, 'has').mockReturnValue(true);
  vi.spyOn(services.engines, 'get').mockReturnValue({ ...services.engines.get('openai'), realtime });
  plan.keys = ['another'];
  plan.planUsage = { primary: { usedPercent, minutes: 300 } };
  expect(await leanPlanCall(services, request)).toBeUndefined();
  expect(plan.traffic).toHaveLength(requests);
});

test('a request that hangs is hedged, and the answer ends it', async () => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('plan', 10);
  plan.reply({ hang: true }, 'Second.');
  expect((await leanPlanCall(services, { ...request, hedgeMs: 5 }))?.text).toBe('Second.');
  await plan.requests[0]?.closed;
  expect(plan.requests).toHaveLength(2);
});

test('the hedge is not sent when the plan has run out meanwhile', async () => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('plan', 10);
  const [fresh, answer] = [services.accounts.require('plan'), gate()];
  vi.spyOn(services.accounts, 'get')
    .mockReturnValueOnce(fresh)
    .mockImplementation(() => {
      answer.open();
      return { ...fresh, limits: { readAt: 0, windows: [aWindow('weekly', 100, services.clock.now() + hourMs)] } };
    });
  plan.reply([answer, 'Only.']);
  expect((await leanPlanCall(services, { ...request, hedgeMs: 5 }))?.text).toBe('Only.');
  expect(plan.requests).toHaveLength(1);
});

test('attached files are shown within their bounds, and the rest is named', async () => {
  const { services, plan, signIn } = await companyWithModels();
  signIn('plan', 10);
  const picture = join(services.paths.temp, 'picture');
  writeFileSync(picture, 'GIF89a');
  const store = {
    get: (id: string) => ({ id, name: id, size: 6, mime: id.endsWith('.gif') ? 'image/gif' : 'text/plain' }),
    local: async () => picture,
    text: async (id: string) => (id === 'slow.txt' ? new Promise(() => {}) : id.charAt(0).repeat(9000)),
  };
  const files = [...[...'12345'].map((n) => `${n}.gif`), ...[...'abcd'].map((n) => `${n}.txt`)];
  await leanPlanCall(Object.assign({}, services, { files: store }), { ...request, files });
  const [, ...parts] = asObjects(asObjects(plan.requests[0]?.body.input)[0]?.content);
  const shown = (n: string, length: number) => `Document "${n}.txt":\n${n.repeat(length)}\n(cut here)`;
  expect(parts.map(({ type, text }) => text ?? type)).toEqual([
    ...Array(4).fill('input_image'),
    '(Picture "5.gif" is attached too, not shown here.)',
    shown('a', 6000),
    shown('b', 6000),
    shown('c', 4000),
    '(File "d.txt" is attached too, not shown here.)',
  ]);

  await leanPlanCall(Object.assign({}, services, { files: store }), {
    ...request,
    files: ['a.txt', 'slow.txt'],
    timeoutMs: 4000,
  });
  const [, ...late] = asObjects(asObjects(plan.requests[1]?.body.input)[0]?.content);
  expect(late.map(({ text }) => text)).toEqual([
    shown('a', 6000),
    '(File "slow.txt" is attached too, and could not be read in time.)',
  ]);
});
