import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { asObjects } from '../../../common/json.ts';
import { acpAgentScript, standInPrograms } from '../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { markAccountAfterError } from '../../models/accounts/marks/mark-account-after-error.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import { errorResult } from '../../tools/tool-result.ts';
import type { EngineEvent } from '../contract/engine-event.ts';
import type { EngineRequest, InputItem } from '../contract/engine-request.ts';
import { AcpEngine } from './acp-engine.ts';
import { acpPromptBlocks } from './turn/run-acp-turn.ts';

const said = (text: string, more = {}) => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'text', text },
  ...more,
});
const offering = (agentCapabilities: JsonObject) => ({ initialize: { result: { agentCapabilities } } });

/** The engine on a stand-in agent whose answers `script` replaces. */
async function withAgent(script: JsonObject = {}, signedIn = true) {
  const HOME = tempFolder();
  if (signedIn) writeFileSync(join(HOME, 'signed-in'), '');
  const PATH = standInPrograms({ gemini: acpAgentScript, ps: 'exec /bin/ps "$@"' });
  const services = await testServices({}, { PATH, HOME, ACP_SCRIPT: JSON.stringify(script) });
  const engine = new AcpEngine(services, 50);
  onTestFinished(() => engine.dispose());
  const account = anAccount({ provider: 'gemini-cli', auth: 'cli' });
  const events: EngineEvent[] = [];
  const run = (does: JsonObject, more: Partial<EngineRequest> = {}) =>
    engine.run({
      runId: 'run_1',
      agentId: '1.1.1',
      account,
      model: 'default',
      effort: 'none',
      tools: [],
      system: { stable: 'Be kind.', volatile: 'It is noon.' },
      input: [{ type: 'text', text: JSON.stringify(does) }],
      mcp: { url: 'http://127.0.0.1:9/mcp', token: 't' },
      cwd: services.paths.workspace,
      signal: new AbortController().signal,
      callTool: async () => errorResult('No.'),
      onEvent: (event) => events.push(event),
      ...more,
    });
  const heard = (): { method: string; params: JsonObject }[] =>
    readFileSync(join(HOME, 'heard'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  return { services, engine, account, events, run, heard };
}

test('a turn gathers its answer, and only a new session is told the instructions', async () => {
  const { run, events, heard } = await withAgent();
  const call = { sessionUpdate: 'tool_call', toolCallId: 'c', kind: 'edit', locations: [{ path: '/a' }] };
  const end = { ...call, status: 'completed', content: [{ type: 'diff', path: '/a' }] };
  const first = await run({
    updates: [said('Looking.'), call, end, end, said('Bro'), said('\nDone.', { _meta: { reset: true } })],
    usage: { inputTokens: 1200, outputTokens: 300, thoughtTokens: 200 },
  });
  expect(first).toMatchObject({
    stop: 'done',
    text: 'Looking.\n\nDone.',
    usage: { inputTokens: 1200, outputTokens: 500 },
  });
  expect(events.filter(({ type }) => type !== 'text' && type !== 'usage')).toEqual([
    { type: 'status', note: 'Gemini CLI cannot use Tamsel tools (no HTTP MCP)' },
    { type: 'tool_start', callId: 'c', name: 'edit_file', args: { paths: ['/a'] }, own: true },
    { type: 'tool_end', callId: 'c', ok: true, summary: 'changed /a' },
  ]);

  await run({}, { session: first.session });
  const openings = heard().flatMap(({ params }) => asObjects(params.prompt)[0]?.text ?? []);
  const live = '<live>\nIt is noon.\n</live>';
  expect(openings).toEqual([`<my-instructions>\nBe kind.\n</my-instructions>\n\n${live}`, live]);
});

test.each([
  [401, 'Bad credentials.', 'unavailable', 'is not signed in'],
  [429, 'Slow down.', 'rate_limited', 'usage limit'],
  [503, 'Try later.', 'unavailable', 'is overloaded'],
  [-32602, 'Session abc not found', 'internal', 'could not complete'],
])('error %i "%s" is %s, and the new session is not kept', async (code, message, kind, words) => {
  const result = await (await withAgent()).run({ error: { code, message } });
  expect(result.error).toMatchObject({ code: kind, message: expect.stringContaining(words) });
  expect(result.session).toBeUndefined();
});

const notFound = { error: { code: -32601, message: 'Method not found' } };
const both = offering({ loadSession: true, sessionCapabilities: { resume: {} } });

test.each([
  ['resumed', both, ['session/resume', 'session/prompt'], undefined],
  ['loaded', { ...both, 'session/resume': notFound }, ['session/resume', 'session/load', 'session/prompt'], undefined],
  ['lost', { ...offering({ loadSession: true }), 'session/load': notFound }, ['session/load'], { rebase: true }],
  ['lost without either way', {}, [], { rebase: true }],
])('a stored session is %s', async (_, script, methods, details) => {
  const { run, heard } = await withAgent(script);
  expect((await run({}, { session: { ref: 'old', generation: 2 } })).error?.details).toEqual(details);
  expect(heard().map(({ method }) => method)).toEqual(['initialize', ...methods]);
});

test('a stored session is told once that it goes on beside its folder', async () => {
  const { services, run, heard } = await withAgent(both);
  mkdirSync(join(services.paths.workspace, '.gemini'), { recursive: true });
  const session = { ref: 'old', generation: 2 };
  for (const _ of ['opened again', 'held']) await run({}, { session });
  const told = heard().flatMap(({ params }) => asObjects(params.prompt)[0]?.text ?? []);
  expect(told.map((text) => String(text).includes('do not start there'))).toEqual([true, false]);
});

const ours = { toolCallId: 'mcp_ostrel_chat__list__mcp_ostrel_1', kind: 'other' };
const readOnly = { readOnly: true };

test.each([
  ['a command', { kind: 'execute', title: 'ls' }, {}, 'allow_once'],
  ['a refused command, also in Trust mode', { kind: 'execute', title: 'mkfs /dev/sda' }, {}, 'reject_once'],
  ['its own tool in a helper call', { kind: 'read' }, readOnly, 'reject_once'],
  ['its own tool in a run without tools', { kind: 'execute', title: 'ls' }, { mcp: undefined }, 'reject_once'],
  ['the runtime’s tool in a helper call', ours, readOnly, 'allow_once'],
  [
    'a file named like such a tool',
    { kind: 'read', title: 'ostrel/x', locations: [{ path: '/x' }] },
    readOnly,
    'reject_once',
  ],
])('asking for %s', async (_, ask, more, answer) => {
  expect((await (await withAgent()).run({ ask }, more)).text).toBe(answer);
});

test('an agent that ignores Stop loses its process, and what it said is kept', async () => {
  const { run, services } = await withAgent();
  const stop = new AbortController();
  const onEvent = ({ type }: EngineEvent) => type === 'text' && stop.abort();
  const result = await run({ updates: [said('So far')], hang: true }, { signal: stop.signal, onEvent });
  expect(result).toMatchObject({ stop: 'interrupted', text: 'So far', error: { message: 'The turn was stopped.' } });
  expect(services.supervisor.leases()).toEqual([]);
});

test('models and thinking levels are listed once, and set before the prompt', async () => {
  const configOptions = [
    {
      id: 'm',
      category: 'model',
      currentValue: 'a',
      options: [{ options: [{ value: 'a' }, { value: 'b', name: 'B' }] }],
    },
    { id: 'thought_level', currentValue: '1', options: [{ value: '1', name: 'Minimal' }, { value: 'high' }] },
  ];
  const { engine, account, run, heard } = await withAgent({
    'session/new': { result: { sessionId: 's', configOptions } },
  });
  await engine.listModels(account);
  expect((await engine.listModels(account))[1]).toMatchObject({
    name: 'B',
    efforts: ['low', 'high'],
    defaultEffort: 'low',
  });
  await run({}, { model: 'b', effort: 'xhigh' });
  expect(heard().map(({ method, params }) => params.value ?? method)).toEqual([
    'initialize',
    'session/new',
    'session/new',
    'b',
    'high',
    'session/prompt',
  ]);
});

test('no other model stands in without a word', async () => {
  const models = { currentModelId: 'a', availableModels: [{ modelId: 'a' }, { modelId: 'b' }] };
  const offer = { 'session/new': { result: { sessionId: 's', models } } };
  const noSuch = { error: { code: -32603, message: 'Model not found: b' } };
  const busy = { error: { code: -32603, message: 'Try again.' } };
  const gone = await withAgent(offer);
  const refused = await withAgent({ ...offer, 'session/set_model': noSuch });
  const failing = await withAgent({ ...offer, 'session/set_model': busy });

  for (const [agent, model] of [[gone, 'c'] as const, [refused, 'b'] as const]) {
    expect((await agent.run({}, { model })).error?.message).toContain('this sign-in does not offer it');
    expect(agent.heard().map(({ method }) => method)).not.toContain('session/prompt');
  }
  expect((await failing.run({}, { model: 'b' })).stop).toBe('done');
  expect(failing.events).toContainEqual({ type: 'model', model: 'a', effort: 'none' });
});

test('a session that is opened again is on the model that was asked for', async () => {
  const models = { currentModelId: 'a', availableModels: [{ modelId: 'a' }, { modelId: 'b' }] };
  const { run, heard } = await withAgent({ ...both, 'session/new': { result: { sessionId: 's', models } } });
  await run({}, { model: 'a' });
  for (const model of ['b', 'a']) await run({}, { model, session: { ref: `old ${model}`, generation: 1 } });
  expect(heard().flatMap(({ params }) => params.modelId ?? [])).toEqual(['b', 'a']);
});

test('an agent of another version is refused and ended', async () => {
  const { engine, account, services } = await withAgent({ initialize: { result: { protocolVersion: 2 } } });
  expect((await engine.checkAccount(account)).message).toBe('Gemini CLI speaks an unsupported ACP version.');
  expect(services.supervisor.leases()).toEqual([]);
});

test('a plan is signed in through the agent, by its Google method', async () => {
  const { accounts } = (await withAgent({}, false)).services;
  expect(await accounts.signIns.acp.probe('gemini-cli')).toBe(false);
  const { id } = await accounts.add({ provider: 'gemini-cli' });
  await expect.poll(() => accounts.require(id).state).toBe('ok');
});

test('a login that a turn found gone is asked for again, not waited for', async () => {
  const { services, account, run } = await withAgent({}, false);
  services.accounts.store.save(account);
  markAccountAfterError(services, account, 'default', await run({}));
  await expect.poll(() => services.accounts.require(account.id).state).toBe('needs_login');
});

test.each([
  ['a refused one', { error: { code: -32000, message: 'UNSUPPORTED_CLIENT' } }, 'no longer accepts personal Google'],
  ['one that left nobody signed in', { result: {} }, 'The sign-in closed before it finished.'],
])('a sign-in that came to nothing is told in words that help: %s', async (_, authenticate, words) => {
  const { services } = await withAgent({ authenticate }, false);
  const failed = new Promise((resolve) => services.bus.on('account.sign_in_failed', resolve));
  await services.accounts.add({ provider: 'gemini-cli' });
  expect(await failed).toMatchObject({ message: expect.stringContaining(words) });
});

test('a text is never taken for a command of the agent, and what cannot be read is named', async () => {
  const input: InputItem[] = [
    { type: 'text', text: ' /extensions install x' },
    { type: 'image', path: '/no/a.png', mime: 'image/png' },
  ];
  const blocks = await acpPromptBlocks('', input, { images: true, audio: true });
  expect(blocks.map(({ text }) => text)).toEqual([
    'Message:\n',
    ' /extensions install x',
    '[image unavailable: a.png]',
  ]);
});

test('a helper call runs in a folder in which no agent can leave instructions', async () => {
  const { run, heard, services } = await withAgent();
  await run({}, { mcp: undefined, cwd: services.paths.temp });
  expect(heard().find(({ method }) => method === 'session/new')?.params.cwd).toBe(engineCwdDir(services.paths));
});
