import { expect, test } from 'vitest';
import { hourMs, minuteMs } from '../common/time/durations.ts';
import type { ModelRequest } from '../fakes/model-server/model-request.ts';
import type { Reply } from '../fakes/model-server/steps.ts';
import { readCompanyPicture } from '../runtime/tasks/watch/company-picture-file.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { testModelServer } from './support/test-model-server.ts';

const isDecision = ({ system }: ModelRequest) => system.startsWith('I am a decision function');

test('work for the team is placed by the model, by a decision API before it, and by the rule when neither can', async () => {
  const { runtime, page, model, lines } = await talkToModel();
  for (const name of ['Ben', 'Ida']) await page.call('agents.create', { name });
  let decides: Reply = [];
  model.respond = (request) => (isDecision(request) ? decides : 'Will do.');
  const place = async (title: string) => {
    const { id } = await page.call('tasks.create', { title, to: 'team' });
    const handoff = async () => (await lines(id).catch(() => [])).find(({ meta }) => meta.status)?.meta.status?.text;
    await expect.poll(handoff).toBeDefined();
    return handoff();
  };

  decides = [
    JSON.stringify({ choice: 'Ida', confidence: 0.9, reason: 'She writes invoices.' }),
    { usage: { input: 1000, output: 100 } },
  ];
  expect(await place('Invoice for Acme')).toContain('→ Ida · She writes invoices.');
  expect(model.requests.find(isDecision)?.input).toContain('Invoice for Acme');
  expect(await runtime.call('spend.list', { agentId: 'system' })).toMatchObject([{ amount: 0.00225, kind: 'tokens' }]);

  decides = '{"choice":"Nobody we know","confidence":1}';
  expect(await place('Find a printer')).toContain('the router did not answer (unreadable answer)');
  decides = { status: 400 };
  expect(await place('Order toner')).toContain('the router did not answer (no model answered)');

  const api = await testModelServer();
  const { id } = await runtime.call('accounts.add', {
    provider: 'decision-api',
    baseUrl: api.baseUrl,
    apiKey: api.key,
  });
  await runtime.call('settings.update', { routing: { decision: `${id}:judge` } });
  expect(await runtime.call('accounts.try', { id })).toMatchObject({ ok: true, model: `${id}:judge` });
  api.decide = () => ({ answer: { choice: 'Ben', confidence: 0.9 } });
  expect(await place('Call the bank')).toContain('→ Ben');
  await api.close();
  decides = '{"choice":"Ida","confidence":0.9}';
  expect(await place('Pay the rent')).toContain('→ Ida');
});

test('a model that never decides leaves the work to the manager', { timeout: 90_000 }, async () => {
  const { page, model, lines } = await talkToModel();
  await page.call('agents.create', { name: 'Ben' });
  model.respond = (request) => (isDecision(request) ? { hang: true } : 'Will do.');
  const { id } = await page.call('tasks.create', { title: 'Find a printer', to: 'team' });
  await (await model.nextRequest()).closed;
  await expect
    .poll(async () => (await lines(id).catch(() => [])).map(({ meta }) => meta.status?.text).join())
    .toContain('the router did not answer (timeout)');
});

test('an agent that sets another model with now goes on with it at once, and keeps it', async () => {
  const { model, say, answers, runs, runtime, agentId } = await talkToModel('chat', {
    server: { models: ['gpt-5', 'claude-sonnet-4-5'] },
  });
  await runtime.call('settings.update', { routing: { work: 'gpt-5' } });
  const setModel = { name: 'model.set', args: { model: 'claude-sonnet-4-5', now: true } };
  model.reply({ tool: 'tools.call', args: setModel });
  model.respond = (request) => (request.model === 'claude-sonnet-4-5' ? 'Done on the new one.' : { hang: true });
  await say('Try another model');
  await expect.poll(async () => (await answers()).map(({ body }) => body)).toEqual(['Done on the new one.']);
  expect(model.requests[0]?.model).toBe('gpt-5');
  expect(model.requests.at(-1)?.input).toContain('(model.set now)');
  expect(await runs()).toHaveLength(2);
  expect((await runtime.call('routing.preview', { agentId })).reason).toContain('my start model');
});

test('the company picture is written by a free model, never by a key', async () => {
  // The first picture is due after five minutes; a signal lets them pass.
  const clock = `const now = Date.now; process.on('SIGUSR2', () => (Date.now = () => now() + ${6 * minuteMs}));`;
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(clock).replaceAll("'", '%27')}` };
  const { runtime, page, model: paid, chatId } = await talkToModel('chat', { env });
  const text = '## Who is on what\nManager – the spring catalogue, and nothing else so far';
  const free = await testModelServer({ keys: [], models: ['unheard-of-7b'], respond: () => text });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: free.baseUrl });
  await runtime.call('models.list', { refresh: true });
  await page.call('tasks.create', { title: 'Spring catalogue', to: 'me' });

  runtime.child.kill('SIGUSR2');
  await expect
    .poll(async () => (await page.call('tasks.create', { title: 'Later', to: 'me' })).createdAt)
    .toBeGreaterThan(Date.now() + minuteMs);
  // A new schedule makes the scheduler look at its clock.
  await page.call('messages.schedule', { conversationId: chatId, body: 'Hello', spec: { at: Date.now() + hourMs } });
  await expect.poll(() => readCompanyPicture(runtime.data)?.text).toContain(text);
  expect(free.requests[0]?.input).toContain('Spring catalogue');
  expect(paid.requests).toEqual([]);
});
