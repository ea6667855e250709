import { expect, test } from 'vitest';
import type { AccountProvider } from '../../common/models/providers.ts';
import { isLocalProvider } from '../../common/models/providers.ts';
import type { ModelRequest } from '../../fakes/model-server/model-request.ts';
import { type ServiceName, services as scripted } from '../../fakes/model-server/services/services.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { talk } from './talk.ts';

/** The provider of each service's account, and what makes its address known where that is a custom server's. */
const services: [ServiceName, AccountProvider, string?][] = [
  ['openai', 'openai'],
  ['openaiUnverified', 'openai'],
  ['anthropic', 'anthropic'],
  ['gemini', 'google'],
  ['openrouter', 'openrouter'],
  ['deepseek', 'deepseek'],
  ['kimi', 'compatible', 'TAMSEL_MOONSHOT_API'],
  ['mistral', 'compatible', 'TAMSEL_MISTRAL_API'],
  ['groq', 'groq'],
  ['xai', 'xai'],
  ['qwen', 'compatible', 'TAMSEL_QWEN_API'],
  ['deepinfra', 'compatible'],
  ['ollama', 'ollama'],
  ['lmstudio', 'lmstudio'],
  ['llamacpp', 'llamacpp'],
  ['vllm', 'vllm'],
];

const isDecision = ({ system }: ModelRequest) => system.startsWith('I am a decision function');
const lookAround = [{ tool: 'files.list', args: {} }, { tool: 'agents.list' }];

test.each(services)(
  '%s: tool calls, a stop, a decision, and another service in between',
  async (service, provider, variable) => {
    const model = await testModelServer({ service, ...(isLocalProvider(provider) && { keys: [] }) });
    const other = await testModelServer({ service: service === 'gemini' ? 'mistral' : 'gemini' });
    const { runtime, page, say, answers, runs, runsAre, calling, chatId, agentId } = await talk({
      fake: false,
      env: { TAMSEL_MISTRAL_API: other.origin, ...(variable && { [variable]: model.origin }) },
    });
    const accountId = await connectScriptedModel(runtime, model, provider);

    model.reply(['Looking.', ...lookAround], 'Two things.', 'The same.');
    await say('Look around');
    await runsAre('done');
    await say('And now?');
    await runsAre('done', 'done');

    model.reply({ tool: 'shell.exec', args: { command: 'sleep 60' } }, 'Awake.');
    await say('Sleep');
    await calling('shell.exec');
    await page.call('runs.cancel', { runId: (await runs())[2]?.id, agentId, chatId });
    await say('Wake up');
    await runsAre('done', 'done', 'interrupted', 'done');

    // Whichever service comes next takes over the calls of the one before.
    other.reply(lookAround, 'Still two.');
    const otherId = await connectScriptedModel(runtime, other, service === 'gemini' ? 'compatible' : 'google');
    await page.call('accounts.update', { id: accountId, enabled: false });
    await say('Look again');
    await runsAre('done', 'done', 'interrupted', 'done', 'done');
    await page.call('accounts.update', { id: accountId, enabled: true });
    await page.call('accounts.update', { id: otherId, enabled: false });
    model.reply(lookAround, 'Two, as ever.');
    await say('And once more');
    await runsAre('done', 'done', 'interrupted', 'done', 'done', 'done');
    const said = ['Two things.', 'The same.', '', 'Awake.', 'Still two.', 'Two, as ever.'];
    expect((await answers()).map(({ body }) => body)).toEqual(said);

    for (const name of ['Ben', 'Ida']) await page.call('agents.create', { name });
    model.respond = (request) => (isDecision(request) ? '{"choice":"Ida","confidence":0.9}' : 'Will do.');
    const { id } = await page.call('tasks.create', { title: 'Invoice for Acme', to: 'team' });
    const lines = () => page.call('messages.list', { conversationId: id }).catch(() => []);
    await expect.poll(async () => JSON.stringify(await lines())).toContain('→ Ida');
  },
);

test.each(services)(
  '%s refuses the model that is preferred: the next one of the same account answers, and it is not asked again',
  async (service, provider, variable) => {
    const { models } = scripted[service];
    const model = await testModelServer({
      service,
      models: [...models, 'spare-model'],
      respond: () => 'Here.',
      ...(isLocalProvider(provider) && { keys: [] }),
    });
    const { runtime, page, say, answers, runsAre, agentId } = await talk({
      fake: false,
      env: { ...(variable && { [variable]: model.origin }) },
    });
    await connectScriptedModel(runtime, model, provider);
    const preferred = async () => (await page.call('routing.preview', { agentId, text: 'Hello' })).modelId;
    const first = await preferred();
    model.withheld = [first.slice(first.indexOf(':') + 1)];
    const listings = () => model.traffic.filter(({ path }) => path.endsWith('/models')).length;
    const listedBefore = listings();

    await say('Hello');
    await runsAre('done');
    await say('And again');
    await runsAre('done', 'done');
    expect((await answers()).map(({ body }) => body)).toEqual(['Here.', 'Here.']);
    const asked = model.requests.map((request) => model.withheld.includes(request.model));
    expect(asked.filter(Boolean)).toHaveLength(1);
    expect(await preferred()).not.toBe(first);
    await expect.poll(listings).toBeGreaterThan(listedBefore);
  },
);

test.each<[ServiceName, AccountProvider, string]>([
  ['groqFree', 'groq', 'Choose a paid plan with the provider, or a model of another account.'],
  ['vllmWithoutTools', 'vllm', 'restart vLLM with --enable-auto-tool-choice'],
])('%s cannot answer, and the person reads what to do', async (service, provider, advice) => {
  const model = await testModelServer({ service, ...(isLocalProvider(provider) && { keys: [] }) });
  const { runtime, say, answers, runsAre } = await talk({ fake: false });
  const id = await connectScriptedModel(runtime, model, provider);
  await say('Hello');
  await runsAre('failed');
  expect((await answers())[0]?.meta.error).toContain(advice);
  expect((await runtime.call('accounts.list')).find((account) => account.id === id)?.state).toBe('ok');
});

test('a refused key names the page that mends it, and with the mended one the line is answered at once', async () => {
  const { runtime, model, say, answers, runsAre } = await talkToModel();
  const mended = 'sk-mended-0123456789abcdefghijkl';
  model.keys = [mended];
  await say('Hello');
  await runsAre('failed');
  expect((await answers())[0]?.meta.error).toContain('Add a working key in Settings › Models.');
  const [key] = await runtime.call('secrets.list');
  await runtime.call('secrets.save', { id: key?.id, label: 'Key', kind: 'api_key', value: mended });
  await runsAre('failed', 'done');
});
