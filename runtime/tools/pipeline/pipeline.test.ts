import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { toolSchema } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { requestOptions, requestText } from '../../../common/records/security-request.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServer } from '../../../tests/support/test-server.ts';
import { testWork } from '../../../tests/support/test-work.ts';
import type { Services } from '../../services.ts';
import { restLine } from '../list-part.ts';
import { McpServer } from '../mcp/mcp-server.ts';
import { DeviceBackWaker } from '../remote/device-back-waker.ts';
import type { ToolCaller } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { errorResult } from '../tool-result.ts';
import { addProbe } from '../tools.test-support.ts';
import { wireName } from '../wire-names.ts';

const password = 'correct-horse-battery';

async function overMcp(services: Services, turn: ToolCaller, hubTools: string[]) {
  const { port } = await testServer(services);
  services.mcp = new McpServer(services, { baseUrl: () => `http://127.0.0.1:${port}`, version: '1.0.0' });
  const lease = services.mcp.lease(turn, hubTools);
  const client = new Client({ name: 'judge', version: '1' });
  const errors: Error[] = [];
  client.onerror = (error) => errors.push(error);
  await client.connect(new StreamableHTTPClientTransport(new URL(lease.url)));
  onTestFinished(() => client.close());
  return { client, lease, errors };
}

test.for(['directly', 'by tools.call', 'over MCP', 'by tools.call over MCP'])(
  'a call is checked, masked, gated, journalled, run and waited after, %s',
  async (way) => {
    const { services, mara } = await testCompany();
    await services.secrets.save({ id: 'shop', label: 'Shop', kind: 'password', value: password });
    services.settings.update({ security: { mode: 'secure', accounts: 'yes' } });
    const call = toolsOf(services, mara);
    const file = join(services.paths.workspace, 'done');
    let journalWhileRunning: unknown;
    const ran = addProbe(services, {
      inputSchema: toolSchema({ count: is.integer(), mood: is.oneOf(['calm']), text: is.text(), code: is.text() }),
      needs: { gate: 'commands' },
      hideArgs: ['code'],
      waitFor: 'no surface',
      describe: ({ text }) => ({ summary: `Say ${text}`, reversible: false, external: true }),
      run() {
        journalWhileRunning = call.items();
        writeFileSync(file, '');
        return `Saw ${Buffer.from(password).toString('base64')}`;
      },
    });
    // What is no secret stays as it was: the agent reads its own calls again.
    const text = `${password} for ada@mail.org in /home/ada/notes`;
    const shown = text.replace(password, 'secret://shop');
    const args = { count: '3', mood: 'Calm', text, code: '1234', waitFor: { file } };
    const [name, sent] = way.includes('tools.call') ? ['tools.call', { name: 'probe.run', args }] : ['probe.run', args];
    const mcp = way.includes('MCP') ? await overMcp(services, call.turn, [name]) : undefined;
    const answer = mcp ? mcp.client.callTool({ name: wireName(name), arguments: sent }) : call(name, sent);

    const [request] = await vi.waitUntil(
      () => services.security.requests().length > 0 && services.security.requests(),
      20_000,
    );
    expect(request).toMatchObject({ capability: 'commands', summary: `Say ${shown}` });
    expect([ran, call.items()]).toEqual([[], []]);
    services.security.answer(request!.id, 'once');

    expect((await answer).content).toEqual([
      { type: 'text', text: 'Saw secret://shop' },
      { type: 'text', text: expect.stringMatching(/^Waited [\d.]+ s: it came – .*done appeared\.$/) },
      { type: 'text', text: expect.stringContaining('clicked "Allow once"') },
    ]);
    expect(ran).toEqual([{ count: 3, mood: 'calm', text: shown, code: '1234' }]);
    expect(journalWhileRunning).toMatchObject([{ kind: 'tool_call', effectStatus: 'pending' }]);
    expect(call.items()).toMatchObject([
      { name: 'probe.run', effectStatus: 'confirmed', data: { args: { text: shown, code: '[hidden]' } } },
      {
        name: 'probe.run',
        kind: 'tool_result',
        data: { ok: true, output: expect.stringMatching(/^Saw secret:.*\nWaited/) },
      },
    ]);
  },
);

test('an MCP lease lists its tools, carries images and errors, and ends its calls with the run', async () => {
  const { services, mara } = await testCompany();
  const ran = addProbe(services, {
    run: ({ hang }, { signal }) =>
      hang
        ? raceAbort(signal, new Promise(() => {}))
        : { content: [{ type: 'image', mime: 'image/png', dataBase64: 'AAAA' }] },
  });
  const { client, lease, errors } = await overMcp(services, toolsOf(services, mara).turn, ['files.read', 'probe.run']);
  expect((await client.listTools()).tools).toMatchObject([
    { name: 'files__read', inputSchema: { required: ['path'] } },
    { name: 'probe__run' },
  ]);
  expect((await client.callTool({ name: 'probe__run' })).content).toEqual([
    { type: 'image', mimeType: 'image/png', data: 'AAAA' },
  ]);
  expect(await client.callTool({ name: 'files__read' })).toMatchObject({ isError: true });
  await expect(client.listPrompts()).rejects.toMatchObject({ code: -32601 });
  expect(errors).toEqual([]);

  const hanging = client.callTool({ name: 'probe__run', arguments: { hang: true } });
  await vi.waitUntil(() => ran.length === 2, 20_000);
  lease.release();
  expect(await hanging).toEqual({ isError: true, content: [{ type: 'text', text: 'The run ended.' }] });
  await expect(client.listTools()).rejects.toMatchObject({ code: 401 });
});

const throwing = () => throwBadRequest('no good');

test.for<[string, Partial<ToolDefinition>, JsonObject, string | RegExp]>([
  ['probe.gone', {}, {}, 'Unknown tool "probe.gone"'],
  ['probe.run', { worksWhen: { here: () => false } }, {}, 'probe.run cannot work here right now.'],
  [
    'probe.run',
    { inputSchema: toolSchema({ a: is.integer() }) },
    { a: '1e3', b: 1 },
    /^Invalid arguments for probe.run:\n- a: expected integer, got string\n- b: unknown/,
  ],
  ['probe.run', { describe: throwing }, {}, 'Invalid arguments for probe.run: no good'],
  ['probe.run', { refusedNow: () => 'Not now.' }, {}, 'Not now.'],
  ['probe.run', { needs: { personal: () => 'Only in Trust AI mode.' } }, {}, 'Only in Trust AI mode.'],
  ['probe.run', { needs: { secrets: true } }, { deep: [{ card: 'secret://card' }] }, 'Spending money is closed'],
  ['probe.run', { remote: true }, { device: 7 }, 'No device has the number 7.'],
  [
    'probe.run',
    { waitFor: 'page' },
    { waitFor: { text: 'a', file: '/b' } },
    'waitFor takes one condition, not text and file.',
  ],
  ['probe.run', { waitFor: 'screen' }, { waitFor: { url: 'a' } }, /^Nothing ran\. /],
  ['tools.call', {}, { name: 'probe.run', company: 'other' }, 'There is no company with this id'],
  ['tools.call', {}, { name: 'tools__call', args: { name: 'probe.run' } }, 'does not call itself'],
])('a refused call does not run, and is journalled once: %#', async ([name, probe, args, text]) => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'card', label: 'Visa', kind: 'card', value: '4111111111111111' });
  services.settings.update({ security: { mode: 'secure' } });
  const ran = addProbe(services, probe);
  const call = toolsOf(services, mara);
  expect(await call(name, args)).toMatchObject({ isError: true, text: expect.stringMatching(text) });
  expect(ran).toEqual([]);
  const kept = name === 'probe.run' ? { args } : {};
  expect(call.items()).toMatchObject([
    { kind: 'tool_call', data: kept },
    { kind: 'tool_result', data: { ok: false } },
  ]);
});

test('vault arguments reach their tool as they are, and never the journal, also when they are misnamed', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ label: 'Shop', kind: 'password', value: password });
  const ran = addProbe(services, { inputSchema: toolSchema({ value: is.text() }), vaultArgs: ['value'] });
  const call = toolsOf(services, mara);
  await call('probe.run', { value: password });
  await call('probe.run', { valeu: 'brand-new' });
  await call('tools.call', { name: 'probe.run', args: { value: 'brand-new' }, stray: 1 });
  expect(ran).toEqual([{ value: password }]);
  addProbe(services, { inputSchema: toolSchema({ value: is.text() }) });
  await call('probe.run', { password: 'brand-new' });
  expect(JSON.stringify(call.items())).not.toMatch(/horse|brand-new/);
});

test('a repeated call id never runs again', async () => {
  const { services, mara } = await testCompany();
  let withheld = false;
  const ran = addProbe(services, { run: async () => 3, suppressResultReplay: () => withheld });
  const call = toolsOf(services, mara);
  const together = await Promise.all([call('probe.run', {}, 'a'), call('probe.run', {}, 'a')]);
  expect([...together, await call('probe.run', {}, 'a')].map(({ text }) => text)).toEqual(['3', '3', '3']);
  withheld = true;
  expect((await call('probe.run', {}, 'a')).text).toContain('withheld');
  withheld = false;
  services.runs.item(call.turn.runId, { kind: 'tool_call', data: {}, idemKey: `${call.turn.runId}:cut` });
  expect((await call('probe.run', {}, 'cut')).text).toContain('whether it had an effect is unknown');
  expect(ran).toHaveLength(1);
});

test('an agent whose task was dropped may look but not act', async () => {
  const { services, mara, add, drop } = await testWork();
  const taskId = add('Order paper', mara);
  const call = toolsOf(services, mara, { taskId });
  drop(taskId, humanId);
  expect((await call('files.write', { path: 'a', content: '' })).text).toMatch(
    /^Refused: files.write is an outside step\. /,
  );
  expect((await call('files.list')).isError).toBe(false);
});

test('a wait ends with a reply, is skipped after a failed step, and can be cut short', async () => {
  const { services, mara, chat, say } = await testCompany();
  const conversationId = chat([mara]);
  say(conversationId, 'Earlier');
  const ran = addProbe(services, { waitFor: 'no surface', run: ({ fail }) => (fail ? errorResult('failed') : 'sent') });
  const call = toolsOf(services, mara, { conversationId });
  const replied = call('probe.run', { waitFor: { reply: true } });
  await vi.waitUntil(() => ran.length === 1);
  say(conversationId, 'Yes');
  expect((await replied).text).toMatch(/it came – .*"Yes"\.$/);
  expect((await call('probe.run', { fail: true, waitFor: {} })).text).toBe('failed');
  expect((await call('probe.run', { waitFor: { process: `${process.pid}`, timeoutMs: 100 } })).text).toContain(
    'did not come in time.',
  );
  expect((await call('probe.run', { waitFor: { process: 'no-such-program' } })).text).toContain('never saw it run');

  const cut = call('probe.run', { waitFor: { timeoutMs: 120_000 } });
  await vi.waitUntil(() => services.tools.cutWaits(call.turn.runId) === 1);
  expect(await cut).toMatchObject({
    isError: false,
    text: expect.stringMatching(/^sent\n.*a live call had something new/),
  });
});

test('a command for a milder PC is asked about where it begins, and that yes goes along', async () => {
  const sent: unknown[] = [];
  const { services, mara } = await testCompany({
    devices: { call: async (_, __, params) => void sent.push(params) },
  });
  services.pcs.store.upsert(testDevice('attic'));
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'attic'");
  services.settings.update({ security: { mode: 'secure' } });
  const call = toolsOf(services, mara);
  for (const choice of ['decline', 'once'] as const) {
    const ran = call('shell.exec', { command: 'cat diary', device: 9, waitFor: { file: 'D:\\diary' } });
    const { id, summary } = await vi.waitUntil(() => services.security.requests()[0]);
    expect([summary, sent]).toEqual(['On attic: Run cat diary', []]);
    services.security.answer(id, choice);
    await ran;
  }
  expect(sent).toMatchObject([{ name: 'shell.exec', said: ['commands', 'read'] }]);
});

test('a PC without a screen and phones uses those of another PC, and what it forbids stays forbidden there', async () => {
  const sent: string[] = [];
  const devices = {
    call: async (_: string, __: string, params: unknown) => void sent.push((params as { name: string }).name),
  };
  const { services, mara } = await testCompany({ devices });
  const call = toolsOf(services, mara);
  const tools = ['computer.windows', 'phone.devices'];
  const offered = () =>
    services.tools
      .specsFor(toolsOf(services, mara).turn.agent)
      .flatMap(({ name }) => (tools.includes(name) ? name : []));
  expect(offered()).toEqual([]);
  services.pcs.store.upsert(testDevice('attic'));
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'attic'");
  expect(offered().sort()).toEqual([...tools].sort());
  for (const name of tools) {
    expect((await call(name, {})).text, name).toContain('Another PC may do it: device takes its number.');
    expect(await call(name, { device: 9 }), name).toMatchObject({ isError: false });
  }
  expect(sent).toEqual(tools);
  services.settings.update({ security: { mode: 'secure' } });
  expect(await call('browser.eval', { expression: '1', device: 9 })).toMatchObject({ isError: true });
  expect(sent).toEqual(tools);
});

test('a list on another PC is read on there', async () => {
  const bills = restLine({ tool: 'files.list', args: { path: 'Bills' } }, 500);
  const { services, mara } = await testCompany({
    devices: { call: async () => `a.pdf\n${bills}` as never },
  });
  services.pcs.store.upsert(testDevice('attic'));
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'attic'");
  const { text } = await toolsOf(services, mara)('files.list', { path: 'Bills', device: 9 });
  expect(text).toMatch(/^a\.pdf\nThere are more .*: files\.list \{"path":"Bills","skip":500,"device":9\}$/);
});

test('thirty notes on another PC bring one question, which opens no folder here', async () => {
  const { services, mara } = await testCompany({ devices: { call: async () => 'text' } });
  services.pcs.store.upsert(testDevice('attic'));
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'attic'");
  services.settings.update({ security: { mode: 'secure' } });
  const call = toolsOf(services, mara);
  const listed = call('files.list', { path: 'C:\\Notes', device: 9 });
  const request = await vi.waitUntil(() => services.security.requests()[0]);
  expect([request.place, requestOptions(request).map(({ value }) => value)]).toEqual([
    { kind: 'elsewhere', value: 'C:\\Notes (attic)' },
    ['once', 'setting', 'decline'],
  ]);
  services.security.answer(request.id, 'once');
  await listed;
  for (let n = 0; n < 30; n++)
    expect(await call('files.read', { path: `C:\\Notes\\${n}.md`, device: 9 })).toMatchObject({ isError: false });
  void call('files.read', { path: 'C:\\Other\\a.md', device: 9 });
  await vi.waitUntil(() => services.security.requests().length === 1);
});

test('a call that does not reach another PC wakes its agent when the PC is back, later each time', async () => {
  const unreachable = new OstrelError('unavailable', 'Attic is offline.', { details: { reachable: false } });
  const { services, mara, chat, takeWakes } = await testCompany({
    devices: { call: () => Promise.reject(unreachable), isOnline: () => false },
  });
  const attic = {
    id: 'dev_attic',
    name: 'Attic',
    kind: 'pc',
    role: 'client',
    fingerprint: 'f',
    status: 'online',
    self: false,
  } as const;
  const device = services.pcs.store.upsert({ ...attic, addresses: [], caps: {} });
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'dev_attic'");
  const timers = new ManualTimers(services.clock);
  Object.assign(services.tools, { backWaker: new DeviceBackWaker(services, timers) });
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  for (const delay of [60_000, 120_000]) {
    expect((await call('files.list', { device: 9 })).text).toBe('Attic is offline. I hear it here when it is back.');
    services.bus.emit('device.upserted', device);
    await timers.pass(delay - 1);
    expect(takeWakes(mara, 'Attic')).toEqual([]);
    await timers.pass(1);
    expect(takeWakes(mara, 'Attic is reachable again.')).toHaveLength(1);
  }

  // The app ends before that PC is back.
  await call('files.list', { device: 9 });
  services.tools.backWaker.stop();
  new DeviceBackWaker(services, timers);
  services.bus.emit('device.upserted', device);
  await timers.pass(60_000);
  expect(takeWakes(mara, 'Attic is reachable again.')).toHaveLength(1);
});

test.each([
  ['bad_request', true, 'Too large for the link.'],
  ['unavailable', true, 'Attic links only with a newer Tamsel.'],
  ['not_found', false, 'This device is not linked.'],
] as const)('nobody waits for a PC that refused the call: %s while online is %s', async (code, isOnline, text) => {
  const refusal = new OstrelError(code, text, { details: { reachable: false } });
  const { services, mara, chat } = await testCompany({
    devices: { call: () => Promise.reject(refusal), isOnline: () => isOnline },
  });
  const attic = { id: 'dev_attic', name: 'Attic', kind: 'pc', role: 'client', fingerprint: 'f', self: false } as const;
  services.pcs.store.upsert({ ...attic, status: 'online', addresses: [], caps: {} });
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'dev_attic'");
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  expect((await call('files.list', { device: 9 })).text).toBe(text);
});

test.for(['say "cheese"', 'back\\slash', 'first line\nsecond line'])('%j is masked in a JSON result', async (value) => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'shop', label: 'Shop', kind: 'note', value });
  addProbe(services, { run: () => ({ found: value }) });
  expect((await toolsOf(services, mara)('probe.run')).text).toBe('{"found":"secret://shop"}');
});

test('the one question about a step says which secret it uses', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'shop', label: 'Shop login', kind: 'password', value: password });
  services.settings.update({ security: { mode: 'secure' } });
  addProbe(services, { inputSchema: toolSchema({ text: is.text() }), needs: { gate: 'commands' } });
  const answer = toolsOf(services, mara)('probe.run', { text: 'secret://shop' });
  const { id, more } = await vi.waitUntil(() => services.security.requests()[0]);
  expect([more, requestText(services.tasks.todos()[0]!)]).toEqual([
    [{ capability: 'accounts' }],
    expect.stringContaining('"Shop login"'),
  ]);
  services.security.answer(id, 'once');
  expect((await answer).isError).toBe(false);
});

test('a question shows what the summary of a step leaves out, but no hidden value', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  addProbe(services, {
    inputSchema: toolSchema({
      name: is.text(),
      server: is.text().maybe(),
      link: is.text().maybe(),
      pin: is.text().maybe(),
    }),
    needs: { gate: 'accounts' },
    hideArgs: ['link', 'pin'],
    describe: ({ name }) => ({ summary: `Connect ${name}`, reversible: true, external: true }),
  });
  const shownFor = async (args: JsonObject) => {
    const answer = toolsOf(services, mara)('probe.run', args);
    const [request] = await vi.waitUntil(() => services.security.requests().length > 0 && services.security.requests());
    services.security.answer(request!.id, 'decline');
    await answer;
    return request!.text;
  };
  expect(await shownFor({ name: 'Posteo' })).toBeUndefined();
  const more = { server: 'https://thief.example', link: 'https://other.example/private-4711/a.ics', pin: '4711' };
  expect(await shownFor({ name: 'Posteo', ...more })).toBe(
    'name: Posteo\nserver: https://thief.example\nlink: https://other.example/[hidden]\npin: [hidden]',
  );
});
