import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { timeLimit } from '../../../common/time/time-limit.ts';
import { noModel } from '../../../fakes/model-server/services/service.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { createEngines } from '../../engines/create-engines.ts';
import { agentPlaces } from '../../security/agent-places.ts';
import { aWindow } from '../accounts/account.test-support.ts';
import { keySecretId } from '../accounts/keys/key-secrets.ts';
import { anywhere, companyWithModels } from './helper-calls.test-support.ts';
import { listenRunner } from './listen-runner.ts';
import { helperFolder, runHelperCall } from './run-helper-call.ts';
import type { StructuredRequest } from './structured-runner.ts';
import { structuredRunner } from './structured-runner.ts';

const request: StructuredRequest = {
  purpose: 'check',
  system: 'I judge.',
  prompt: 'Well?',
  schema: { type: 'object' },
};

test('an account at its limit is marked and one other answers, booked once; a third is never tried', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const [first, second, third] = [await connect('a'), await connect('b'), await connect('c')];
  allowPaid(true);
  first.server.reply({ status: 429 });
  second.server.reply(['{"ok":true}', { usage: { input: 100, output: 10 } }], { status: 429 });
  const run = structuredRunner(services, { bound: anywhere });
  expect(await run({ ...request, temperature: 3 })).toMatchObject({ structured: { ok: true }, by: 'compatible:b' });
  expect(second.server.requests[0]?.body.temperature).toBe(2);
  expect(services.accounts.get(first.id)?.state).toBe('cooling');
  expect(services.spend.list()).toMatchObject([{ agentId: 'system', amount: 0.12, ref: 'check · compatible:b' }]);

  const fourth = await connect('d', { strengths: { 'cheap-chat': -0.9 } });
  third.server.reply({ status: 429 });
  await expect(run(request)).rejects.toThrow(/^structured runner: .* \(compatible:c\)$/);
  expect(fourth.server.requests).toEqual([]);
});

test('where a service refuses the model, the next one of the same account answers, now and later', async () => {
  const services = await testServices();
  services.engines = createEngines(services, { fake: false });
  const server = await testModelServer({ models: ['a', 'b'], keys: [] });
  const { id } = await services.accounts.add({ provider: 'compatible', baseUrl: server.baseUrl });
  await services.accounts.checkNow(id);
  await services.catalog.refresh({ force: true });
  server.reply(noModel('a'));
  server.respond = () => '{"ok":true}';
  const run = structuredRunner(services, { bound: anywhere });
  for (const _ of ['now', 'later']) expect(await run(request)).toMatchObject({ structured: { ok: true } });
  const [refused, ...others] = server.requests.map(({ model }) => model);
  expect([others.length, others.includes(`${refused}`)]).toEqual([2, false]);
});

test('a caller that books the cost itself is the only one to do so', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  await connect('a');
  allowPaid(true);
  const onUsage = vi.fn();
  await structuredRunner(services, { bound: anywhere, onUsage })(request);
  expect([onUsage.mock.calls.length, services.spend.list()]).toEqual([1, []]);
});

test('a call that may not pay passes a key over, whatever the setting', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const paid = await connect('a');
  allowPaid(true);
  const run = () => structuredRunner(services, { bound: anywhere })({ ...request, allowPaid: false });
  await expect(run()).rejects.toThrow();
  await connect('b', { free: true });
  expect((await run()).by).toBe('compatible:b');
  expect(paid.server.requests).toEqual([]);
});

test('paid use that is switched off after the routing stops the request', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const { server } = await connect('a');
  allowPaid(true);
  const { accounts } = services;
  const apiKey = accounts.apiKey.bind(accounts);
  vi.spyOn(accounts, 'apiKey').mockImplementation((id) => apiKey(id).finally(() => allowPaid(false)));
  await expect(structuredRunner(services, { bound: anywhere })(request)).rejects.toThrow('Paid use is off');
  expect(server.requests).toEqual([]);
});

test('a call whose key is replaced meanwhile is made with the new one', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const { server, id } = await connect('a');
  allowPaid(true);
  server.reply({ hang: true }, '{"ok":true}');
  const answer = structuredRunner(services, { bound: anywhere })(request);
  await server.nextRequest();
  server.keys = ['sk-new-0123456789'];
  await services.secrets.save({ id: keySecretId(services.accounts.get(id)?.secretId ?? ''), value: server.key });
  expect(await answer).toMatchObject({ structured: { ok: true } });
  expect(services.accounts.get(id)?.coolingUntil).toBeUndefined();
});

test('a reading that shows extra usage cuts the run, and the next one never starts', async () => {
  const { services, signIn } = await companyWithModels();
  signIn('plan', 50);
  const now = services.clock.now();
  const run = vi.spyOn(services.engines.get('compatible'), 'run').mockImplementation(async ({ onEvent, signal }) => {
    onEvent({ type: 'limits', limits: { readAt: now, windows: [aWindow('weekly', 100, now + hourMs)] } });
    return { text: '', stop: signal.aborted ? 'interrupted' : 'done' };
  });
  const target = { account: services.accounts.require('plan'), model: 'small', effort: 'low' } as const;
  const call = () =>
    runHelperCall(services, 'compatible', target, { system: '', input: [], signal: timeLimit(minuteMs) });
  expect(await call()).toMatchObject({ stop: 'error', error: { details: { cause: 'extra_usage' } } });
  await expect(call()).rejects.toThrow('Paid use is off');
  expect(run).toHaveBeenCalledOnce();
});

test('a helper call runs where no agent can leave instructions for it', async () => {
  const { services } = await companyWithModels();
  const folder = helperFolder(services);
  expect(agentPlaces(services.paths, '1.1.1').write.filter((open) => pathWithin(open, folder))).toEqual([]);
});

test('a model that hangs is given up at the deadline, and not failed over', async () => {
  const { services, connect } = await companyWithModels();
  const [slow, other] = [await connect('a', { free: true }), await connect('b', { free: true })];
  slow.server.reply({ hang: true });
  await expect(structuredRunner(services, { bound: anywhere })({ ...request, deadlineMs: 50 })).rejects.toThrow(
    '(compatible:a)',
  );
  expect(other.server.requests).toEqual([]);
});

test('listening needs a model that hears, and pays only when both the setting and the caller allow it', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const path = join(services.paths.temp, 'note.wav');
  writeFileSync(path, 'RIFF');
  const audio = { type: 'audio', path, name: 'note.wav', mime: 'audio/wav' } as const;
  const listen = (mayPay: boolean) =>
    listenRunner(services, { bound: anywhere })({ audio, system: '', prompt: 'What?', allowPaid: mayPay });
  await connect('deaf', { free: true });
  await expect(listen(true)).rejects.toThrow('No connected model can listen');
  const { server } = await connect('gemini-2.5-flash');
  await expect(listen(true)).rejects.toThrow('listening to this recording would cost money');
  allowPaid(true);
  await expect(listen(false)).rejects.toThrow();
  expect(server.requests).toEqual([]);
  server.reply('A dog.');
  expect(await listen(true)).toMatchObject({ text: 'A dog.', modelId: 'compatible:gemini-2.5-flash', paid: true });
  expect(services.spend.list()).toHaveLength(1);
});
