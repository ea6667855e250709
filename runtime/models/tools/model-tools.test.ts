import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { companyWithModels } from '../helper-calls/helper-calls.test-support.ts';
import { nextModelChoice } from '../next-model.ts';
import type { RouteCase } from '../routing/router.test-support.ts';
import { routerFor } from '../routing/router.test-support.ts';
import { modelsPromptLine, usableModels } from './list/models-prompt-line.ts';

/** Ben, in a turn on Sonnet, in the company of the router's tests. */
async function benAtWork(given: RouteCase = {}) {
  const { services } = await routerFor(given);
  services.catalog.get = (id) => services.catalog.index().get(id);
  services.accounts.get = (id) => services.accounts.list().find((account) => account.id === id);
  const { id } = services.agents.create({ name: 'Ben', createdBy: humanId });
  services.agents.update(id, { modelPolicy: given.policy });
  return {
    services,
    id,
    call: toolsOf(services, id, { modelId: 'claude:sonnet-2' }),
    wished: (taskId?: string) => nextModelChoice(services.kv, id, taskId, () => false),
    policy: () => services.agents.require(id).modelPolicy,
    task: (assigneeId: string) =>
      services.tasks.create({ title: 'Invoice', createdBy: humanId, assigneeKind: 'agent', assigneeId }).id,
  };
}

test('models.list ranks what can run, and says why the rest cannot', async () => {
  const { call } = await benAtWork({ policy: { pin: 'openai:gpt', floorTier: 'strong' } });
  const lines = (await call('models.list', { includeUnavailable: true })).text.split('\n');
  expect(lines.slice(2, -1).sort()).toEqual([
    '- claude:opus-2 · frontier · plan · low–high · fit +0.00 · takes temperature',
    '- claude:sonnet-1 · strong · plan · low–high · fit +0.00 · takes temperature · older version, runs when named',
    '- claude:sonnet-2 · strong · plan · low–high · fit +0.00 · takes temperature',
    '- openai:gpt · frontier · API key · fit +0.00 · takes temperature · would cost money, and paid use is off (settings.json routing.allowPaidFallback) · my start model',
    expect.stringContaining('My start model is gpt (the person set it); it cannot run now (would cost money'),
  ]);
  expect((await call('models.list', { category: 'decision' })).text).toMatch(
    /^Now: Decisions: .*\nDecision models connected: none/,
  );
});

test('models.list names the free model that works where a stronger one may not cost money', async () => {
  const { services, call } = await benAtWork({ accounts: { plan: null } });
  services.modes.save({ key: 'general', minTier: 'strong' });
  expect((await call('models.list')).text).toContain('- ollama:llama · local');
});

test.each([
  [0, /… 1\d more not shown \(category narrows it\)\.\n1 more cannot run/],
  [900, /… 37 more not shown/],
])('a long list with notes of %i characters is cut', async (length, ending) => {
  const many = Array.from({ length: 45 }, (_, n) => [`ollama:m${n}b`, { note: 'x'.repeat(length) }]);
  const { text } = await (await benAtWork({ models: Object.fromEntries(many.slice(1)) })).call('models.list');
  expect(text).toMatch(ending);
  expect(text.length).toBeLessThanOrEqual(10_000);
});

test('a long list of what else searches by meaning says how many it leaves out', async () => {
  const many = Array.from({ length: 45 }, (_, n) => [`ollama:embed-${n}`, { functions: ['embedding'] }]);
  const { text } = await (await benAtWork({ models: Object.fromEntries(many) })).call('models.list', {
    category: 'embeddings',
  });
  expect(text).toMatch(/… 15 more not shown\.$/);
});

test('the prompt names the newest of each family once, the most used first', async () => {
  const price = { inputPerM: 2.5, outputPerM: 10, source: 'feed' } as const;
  const { services, id } = await benAtWork({
    routing: { allowPaidFallback: true },
    models: { 'openai:sonnet-2': { price } },
  });
  const line = modelsPromptLine(usableModels(services, id), new Map([['openai:sonnet-2', 1]]));
  expect(line).toContain('paid): sonnet-2 $2.5/$10 · plan or API key · takes temperature; gpt · API key');
  expect(line).not.toContain('sonnet-1');

  const [usable] = usableModels(services, id);
  const onServer = (label: string) => ({
    model: { ...usable!.model, id: `${label}:mind`, provider: 'compatible' as const, name: 'mind' },
    accounts: [{ ...usable!.accounts[0]!, label }],
  });
  const ofTwoServers = modelsPromptLine([onServer('North'), onServer('South')], new Map());
  expect(ofTwoServers).toMatch(/paid\): mind · North · .*; mind · South · /);
});

test('a named model becomes the start model, and auto takes away only that', async () => {
  const { services, id, call, wished, policy } = await benAtWork();
  expect((await call('model.set', { model: 'Strong', effort: 'high' })).structured).toMatchObject({
    modelId: 'claude:opus-2',
    appliesTo: expect.stringMatching(
      /^opus-2 runs from my next context .* I stay on sonnet-2; .*its effort: next turn$/,
    ),
  });
  expect(wished()).toMatchObject({ modelId: 'claude:opus-2', need: 'stronger', effort: 'high' });
  expect(policy()).toMatchObject({ pin: 'claude:opus-2', pinBy: { self: true } });
  await call('model.set', { model: 'auto' });
  expect([wished()?.modelId, policy().pin]).toEqual([undefined, undefined]);

  services.agents.update(id, { modelPolicy: { pin: 'claude:haiku' } });
  // Naming it, too, doesn't make it the agent's own.
  await call('model.set', { model: 'claude:haiku' });
  expect((await call('model.set', { model: 'auto' })).text).toContain('my start model stays haiku');
  expect(policy().pin).toBe('claude:haiku');
});

test('a model that would cost money does not take over the running turn', async () => {
  const { services, call } = await benAtWork();
  const continueNow = vi.spyOn(services.turns, 'continueNow');
  expect((await call('model.set', { model: 'gpt', now: true })).structured).toMatchObject({
    modelId: 'claude:sonnet-2',
    instead: expect.stringMatching(/^Asked for gpt – .* gpt stays my model/),
    now: 'my running turn stays on sonnet-2',
  });
  expect(continueNow).not.toHaveBeenCalled();
});

test('a named model does not take over while none can run', async () => {
  const { services, call } = await benAtWork();
  const continueNow = vi.spyOn(services.turns, 'continueNow');
  vi.spyOn(services.router, 'pick').mockRejectedValue(new Error('All accounts rest.'));
  expect((await call('model.set', { model: 'opus-2', now: true })).structured).toMatchObject({
    modelId: 'claude:sonnet-2',
    instead: expect.stringMatching(/^No model can run this right now: All accounts rest\. opus-2 stays my model/),
  });
  expect(continueNow).not.toHaveBeenCalled();
});

test('an effort for a task holds on that task alone', async () => {
  const { call, wished, task, id } = await benAtWork();
  const own = task(id);
  expect((await call('model.set', { effort: 'high', task: own, now: true })).text).toContain('is on other work');
  expect([wished(own)?.effort, wished()]).toEqual(['high', undefined]);
});

test('an effort that the model lacks is said to be so', async () => {
  const lacking = await benAtWork({ models: { 'claude:sonnet-2': { efforts: ['none'] } } });
  expect(await lacking.call('model.set', { effort: 'high' })).toMatchObject({
    isError: true,
    text: 'sonnet-2 has no effort high: it always runs at none. models.list shows what others take.',
  });
  expect(lacking.wished()).toBeUndefined();
  const { call } = await benAtWork();
  expect((await call('model.set', { effort: 'max' })).structured).toMatchObject({
    effort: 'high',
    effortNote: 'sonnet-2 has no effort max, only low–high: it runs at high.',
  });
});

test('model.set stores nothing that it refuses', async () => {
  const limits = { ceilingTier: 'strong', avoid: ['claude:haiku'] };
  const { services, call, wished, policy, task } = await benAtWork({ policy: limits });
  const refusals: [JsonObject, string][] = [
    [{ reason: 'why not' }, 'Give a need, a model'],
    [{ model: 'gpt', need: 'faster' }, 'not both'],
    [{ model: 'nobody' }, 'Unknown model "nobody"'],
    [{ model: 'haiku' }, 'excluded by my model policy'],
    [{ model: 'opus-2' }, 'which runs the strong tier and below.'],
    [{ need: 'vision' }, 'No model that reads images fits within my model policy right now – I stay on sonnet-2.'],
    [{ effort: 'high', for: 'task' }, 'This turn has no task of mine'],
    [{ effort: 'high', task: task(services.agents.create({ name: 'Ida', createdBy: humanId }).id) }, "is Ida's"],
  ];
  for (const [args, text] of refusals) {
    expect(await call('model.set', args)).toMatchObject({ isError: true, text: expect.stringContaining(text) });
  }
  expect([wished(), policy()]).toEqual([undefined, limits]);
});

test('decide reads its source for the decision model alone, and gives a number back as one', async () => {
  const { services, connectDecisionApi } = await companyWithModels();
  const call = toolsOf(services, services.agents.create({ name: 'Ben', createdBy: humanId }).id);
  const path = join(services.paths.workspace, 'rooms.txt');
  writeFileSync(path, 'Room 2 is free.');
  const ask = (more: JsonObject = {}) => call('decide', { question: 'Which room?', options: [10, 2, 2], ...more });
  expect((await ask()).structured).toMatchObject({ by: 'none', hint: 'No decision model answered. I decide myself.' });

  const { server, asked } = await connectDecisionApi({ free: true });
  server.decide = () => ({ answer: { choice: 1, confidence: 0.876 } });
  const answer = await ask({ source: { tool: 'mcp__ostrel__files__read', args: { path } } });
  expect(answer.structured).toEqual({ outcome: 'choice', choice: 2, confidence: 0.88, by: expect.any(String) });
  expect(asked()[0]?.body.state).toMatch(/^Output of files.read:\n.*Room 2 is free/s);
  expect(asked()[0]?.raw).toContain('{"10":"10","2":"2","none":');
  expect(call.items().findLast(({ kind }) => kind === 'note')?.data).toMatchObject({
    decision: { choice: 2, source: 'files.read' },
  });

  const refusals: [JsonObject, string][] = [
    [{ options: [1, '1', 2] }, 'have the same label'],
    [{ options: ['Yes', 'yes'] }, 'differ only in case'],
    [{ options: ['A', ' A'] }, 'at least two'],
    [{ options: ['None', 'A'] }, 'Leave out "none"'],
    [{ source: { tool: 'files.write' } }, 'a source only reads'],
    [{ source: { tool: 'files.read', args: { paht: 'x' } } }, 'Invalid arguments for the source files.read:'],
    [{ source: { tool: 'files.read', args: { path: 'missing' } } }, 'gave no output'],
  ];
  for (const [args, text] of refusals) expect((await ask(args)).text).toContain(text);
  expect(asked()).toHaveLength(1);
});

test('modes are saved and listed, and spending is booked', async () => {
  const { services, call, id } = await benAtWork();
  expect((await call('modes.save', { key: 'tax', from: 'nowhere' })).text).toContain('Nothing was saved.');
  expect((await call('modes.list', { key: 'tax' })).text).toContain('Mode "tax" not found. Modes: general');
  await call('modes.save', { key: 'tax', from: 'general', name: 'Tax', instructions: [{ new: 'I count twice.' }] });
  const ida = services.agents.create({ name: 'Ida', mode: 'tax', createdBy: humanId });
  expect((await call('modes.list')).structured).toContainEqual(
    expect.objectContaining({ key: 'tax', source: 'user', specialists: [{ id: ida.id, name: 'Ida' }] }),
  );
  await call('spend.note', { amount: 12.5, currency: 'eur', what: 'Domain', receipt: 'INV-1' });
  expect((await call('spend.note', { amount: 1, currency: 'euro', what: 'Tea' })).isError).toBe(true);
  expect(services.spend.list()).toMatchObject([
    { agentId: id, currency: 'EUR', kind: 'purchase', ref: 'Domain · receipt: INV-1' },
  ]);
});
