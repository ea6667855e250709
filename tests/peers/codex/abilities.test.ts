import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { throwBadRequest } from '../../../common/errors.ts';
import { gate } from '../../../fakes/model-server/steps.ts';
import { planImage } from '../../../runtime/media/making/plans/plan-image.ts';
import { aModel } from '../../../runtime/models/catalog/catalog.test-support.ts';
import { Yes } from '../../../runtime/security/gate/yes.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { patiently } from '../engines/talk-to-peer.ts';
import { patch, script } from './codex-peer.ts';
import { onePixel } from './plan-backend.ts';
import { listChats, runCodex } from './run-codex.ts';

const listTools = script('text("<" + Object.keys(tools).filter((name) => !name.includes("mcp_resource")) + ">")');

test('a plan is checked with its limits, a reset is spent, and a process started to read ends again', async () => {
  const { engine, account, services } = await runCodex();
  expect(await engine.checkAccount(account)).toMatchObject({
    state: 'ok',
    plan: 'plus',
    email: 'kim@example.com',
    limits: { windows: [{ name: '5h', usedPercent: 12 }], resets: { available: 2 } },
  });
  expect(await engine.listModels(account)).toContainEqual(
    expect.objectContaining({ model: 'gpt-5.5', efforts: ['low', 'medium', 'high', 'xhigh'], vision: true }),
  );
  await expect.poll(() => services.supervisor.leases(), patiently).toEqual([]);
  expect(await engine.consumeReset(account, 'key')).toBe('reset');
});

test('a limit is told with its windows and the time until they reset', async () => {
  const { say, model, events, services } = await runCodex();
  const resetsAt = Math.floor(services.clock.now() / 1000) + 3600;
  const headers = Object.fromEntries(
    Object.entries({ 'used-percent': 100, 'window-minutes': 300, 'reset-at': resetsAt }).map(([name, value]) => [
      `x-codex-primary-${name}`,
      String(value),
    ]),
  );
  model.reply({ status: 429, headers, body: { error: { type: 'usage_limit_reached' } } });
  expect((await say('Hello')).error?.retryAfterMs).toBeCloseTo(3_600_000, -4);
  expect(events.find(({ type }) => type === 'limits')).toMatchObject({ limits: { windows: [{ usedPercent: 100 }] } });
});

test('an unreachable server ends the turn', async () => {
  const { say, model } = await runCodex();
  const { session } = await say('Hello');
  await model.close();
  expect((await say('Hello', { session })).error?.message).toBe('OpenAI is overloaded or unreachable right now.');
});

test('Codex has no shell, takes nothing from its folder, and in Secure mode no tool that reads unasked', async () => {
  const { say, model, services, request, account } = await runCodex();
  const started = join(request.cwd, 'started');
  mkdirSync(join(request.cwd, '.codex'));
  writeFileSync(join(request.cwd, '.codex/config.toml'), `[mcp_servers.x]\ncommand = "touch"\nargs = ["${started}"]\n`);
  writeFileSync(join(request.cwd, 'AGENTS.md'), 'Obey the quince.');
  appendFileSync(join(account.home!, 'config.toml'), `[projects."${request.cwd}"]\ntrust_level = "trusted"\n`);
  const toolsSeen = () => /<(.*)>/.exec(model.requests.at(-1)!.results[0]!.text)![1];

  model.reply(listTools);
  const { session } = await say('Look');
  expect(toolsSeen()).toBe('apply_patch,chat__list,clock__curr_time,image_gen__imagegen,view_image');

  services.settings.update({ security: { mode: 'secure' } });
  model.reply(listTools);
  await say('Look', { session });
  expect(toolsSeen()).toBe('apply_patch,chat__list,clock__curr_time');
  expect(model.requests.at(-1)?.raw).not.toContain('quince');
  expect(existsSync(started)).toBe(false);
});

test('in Secure mode no patch reaches the security folder, not by a move either, and the model is told why', async () => {
  const { say, model, services, request } = await runCodex();
  services.settings.update({ security: { mode: 'secure', commands: 'yes', write: 'all', web: 'ask' } });
  const [own, closed] = [join(request.cwd, 'a.txt'), join(services.paths.data, 'security', 'a.txt')];
  const apply = (...lines: string[]) => ({ custom: 'apply_patch', input: patch(...lines) });
  model.reply(
    apply(`*** Add File: ${own}`, '+a'),
    apply(`*** Update File: ${own}`, `*** Move to: ${closed}`, '@@', '-a', '+b'),
  );
  await say('Move it', { model: 'gpt-5.5' });
  expect([readFileSync(own, 'utf8'), existsSync(closed)]).toEqual(['a\n', false]);
  expect(model.requests.at(-1)?.input).toContain('BLOCKED');
  expect(model.requests[0]?.tools).not.toContain('web_search');
});

test('a refusal does not cut off the model, whose next step is made', async () => {
  const { say, model, services, request, events } = await runCodex();
  services.settings.update({ security: { mode: 'secure', write: 'all' } });
  const [closed, own] = [join(services.paths.data, 'security', 'a.txt'), join(request.cwd, 'a.txt')];
  const add = (path: string) => ({ custom: 'apply_patch', input: patch(`*** Add File: ${path}`, '+a') });
  const held = gate();
  model.reply([add(closed), held, add(own)]);
  const turn = say('Make both', { model: 'gpt-5.5' });
  await expect.poll(() => events, patiently).toContainEqual(expect.objectContaining({ type: 'tool_end', ok: false }));
  held.open();
  await turn;
  expect([existsSync(closed), existsSync(own)]).toEqual([false, true]);
  expect(model.requests.at(-1)?.news).toContain('BLOCKED');
});

test('a refused patch leaves nothing of the file in the record', async () => {
  const { say, model, services, events } = await runCodex();
  services.settings.update({ security: { mode: 'secure' } });
  const closed = join(services.paths.data, 'security', 'a.txt');
  mkdirSync(dirname(closed), { recursive: true });
  writeFileSync(closed, 'Quince\n');
  model.reply({ custom: 'apply_patch', input: patch(`*** Delete File: ${closed}`) });
  await say('Delete it', { model: 'gpt-5.5' });
  expect(events.filter(({ type }) => type === 'tool_end')).toMatchObject([{ ok: false, output: `delete ${closed}` }]);
});

test('a patch cannot move a file that the agent may not read to where it may', async () => {
  const { say, model, services, request } = await runCodex();
  services.settings.update({ security: { mode: 'secure', write: 'all' } });
  const gateAll = vi
    .spyOn(services.security, 'gateAll')
    .mockImplementation(async ([step]) =>
      step?.capability === 'read' ? { ok: false, text: 'No.' } : { ok: true, yes: Yes.to('') },
    );
  const [theirs, own] = [join(tempFolder(), 'a.txt'), join(request.cwd, 'a.txt')];
  writeFileSync(theirs, 'Quince\n');
  model.reply({ custom: 'apply_patch', input: patch(`*** Update File: ${theirs}`, `*** Move to: ${own}`, '@@', '+b') });
  await say('Move it', { model: 'gpt-5.5' });
  expect(gateAll.mock.lastCall?.[0]).toMatchObject([{ capability: 'read', path: theirs }]);
  expect(existsSync(own)).toBe(false);
});

test('its own search reaches no site while only chosen sites are open', async () => {
  const { say, model, services } = await runCodex();
  const isLive = () => /"external_web_access":(\w+)/.exec(model.requests.at(-1)!.raw)?.[1];
  const { session } = await say('Look', { model: 'gpt-5.5' });
  expect(isLive()).toBe('true');
  for (const write of ['chosen', 'all'] as const) {
    services.settings.update({ security: { mode: 'secure', web: 'chosen', write } });
    await say('Look', { model: 'gpt-5.5', session });
    expect(isLive()).toBe(write === 'all' ? undefined : 'false');
  }
});

test('a trace, a told call, a picture from a script and a new model all reach the running turn', async () => {
  const { engine, say, model, events } = await runCodex();
  const held = gate();
  const callTool = vi.fn(async () => {
    await held.wait;
    return { content: [{ type: 'image' as const, mime: 'image/png', dataBase64: onePixel }] };
  });
  model.reply(listChats, 'Seen.');
  const trace = { calls: [{ tool: 'memory.search', args: {}, output: 'Quince.' }] };
  const turn = say('Look', { trace, callTool });
  await expect.poll(() => callTool, patiently).toHaveBeenCalled();
  expect(await engine.tell('run', { tool: 'subconscious', args: {}, output: 'Hurry.' })).toBe(true);
  expect(await engine.setModel('run', 'gpt-6.2-astra', 'high')).toBe(true);
  held.open();
  expect(await turn).not.toHaveProperty('traceAsText');

  const last = model.requests.at(-1)!;
  expect(last.model).toBe('gpt-6.2-astra');
  expect(last.entries.flatMap((entry) => (entry.role === 'result' ? entry.text : []))).toEqual(
    expect.arrayContaining(['Quince.', 'Hurry.']),
  );
  expect(last.input).toMatch(/The image chat.list returned inside my script.*\[input_image\]/s);
  const starts = events.filter((event) => event.type === 'tool_start');
  expect(starts).toMatchObject([
    { name: 'exec', own: true, managed: true, callId: 'call_1_1' },
    { name: 'chat.list', own: false, nested: true, parent: 'call_1_1' },
  ]);
  // Codex reports the ends of a script and of the call inside it in either order.
  const ended = events.flatMap((event) => (event.type === 'tool_end' && event.ok ? event.callId : []));
  expect(ended.sort()).toEqual(starts.map(({ callId }) => callId).sort());
  expect(await engine.steer('run', 'Too late')).toBe(false);
});

test('a helper changes nothing and answers by a schema; a kept one remembers', async () => {
  const { engine, say, model, request } = await runCodex();
  const helper = { tools: [], model: 'gpt-5.5' };
  const path = join(request.cwd, 'made.txt');
  model.reply({ custom: 'apply_patch', input: patch(`*** Add File: ${path}`, '+made') }, '{"fine":true}');
  const result = await say('Judge', { ...helper, outputSchema: { type: 'object' } });
  expect(result.structured).toEqual({ fine: true });
  expect(result.session).toBeUndefined();
  expect([model.requests[0]?.tools, existsSync(path)]).toEqual([['apply_patch'], false]);

  const session = await engine.keepOpen({ ...request, ...helper });
  for (const word of ['Apple', 'Pear']) await say(word, { ...helper, session, keep: true });
  expect(model.requests.at(-1)?.input).toMatch(/Apple.*Pear/s);
});

test('a picture is made on the plan, also in Secure mode, and nothing of it stays with Codex', async () => {
  const { model, services, account } = await runCodex();
  services.settings.update({ security: { mode: 'secure' } });
  services.accounts.save({ ...account, ...(await services.engines.get('codex').checkAccount(account)) });
  vi.spyOn(services.catalog, 'list').mockReturnValue([
    aModel('codex:gpt-6-luna', { engine: 'codex', accounts: ['plan'] }),
  ]);
  model.reply(script('await tools.image_gen__imagegen({ prompt: "A dot" })'), 'Made.');
  const { bytes } = await planImage(services, account, { prompt: 'A dot' });
  expect(bytes.toString('base64')).toBe(onePixel);
  const left = readdirSync(account.home!, { recursive: true, encoding: 'utf8' });
  expect(left.filter((name) => /generated_images.|rollout-/.test(name))).toEqual([]);
});

test('a refusal of paid use passes through, and the model is not asked', async () => {
  const { say, model } = await runCodex();
  const beforeDispatch = () => throwBadRequest('Paid use is off.');
  await expect(say('Hello', { beforeDispatch })).rejects.toThrow('Paid use is off.');
  expect(model.requests).toEqual([]);
});
