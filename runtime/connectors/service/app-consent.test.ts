import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { SecurityGate } from '../../security/security-gate.ts';
import { playedCompany, server } from '../played-apps.test-support.ts';

const helper = { command: 'node', args: ['help.mjs', '--all'], env: { PASS: 'secret://bank', MODE: 'x' } };
const shop = { ...server, headers: { Authorization: 'Bearer secret://bank' } };
const payer = { command: 'pay', env: { CARD: 'secret://card' } };

/** A company in Secure mode, unless said otherwise, whose requests nobody waits for. */
async function company(security: Partial<SecuritySettings> = {}) {
  const made = await playedCompany();
  const { services, mara, played } = made;
  const file = join(services.paths.data, 'connectors', 'mcp.json');
  await services.secrets.save({ id: 'bank', label: 'Bank login', kind: 'password', value: 'hunter2-hunter2' });
  await services.secrets.save({ id: 'card', label: 'Visa', kind: 'card', value: '4111111111111111' });
  services.settings.update({ security: { mode: 'secure', setup: 'yes', ...security } });
  services.security = new SecurityGate(services, 1);
  const asked = () => services.security.requests().map(({ capability }) => capability);
  const text = (mcpServers: JsonObject) => JSON.stringify({ mcpServers });
  const byAgent = (method: string, params: object) => callMethod(services, method, params, callers.agent(mara));
  const opened = async () => {
    await services.apps.idle();
    return played.opened.length;
  };
  return { ...made, file, asked, text, byAgent, opened };
}

test.each<[string, JsonObject, string[]]>([
  ['a program with a secret', { Help: helper }, ['commands', 'accounts']],
  ['a server with a secret', { Shop: shop }, ['accounts']],
  ['a server alone', { Shop: server }, []],
])('whoever lets an agent write %s reads what it does', async (_, entries, needs) => {
  const { call, services, file, asked, text, opened, restart } = await company();
  const content = text(entries);
  const write = () => call('files.write', { path: file, content });
  await call('files.read', { path: file });
  if (needs.length > 0) {
    await write();
    const [request] = services.security.requests();
    expect([request, ...(request?.more ?? [])].map((need) => need?.capability)).toEqual(needs);
    expect(request?.text).toContain('"Bank login"');
    if (needs.includes('commands')) expect(request?.text).toContain('MODE=x\nnode help.mjs --all');
    services.security.answer(request!.id, 'once');
  }
  expect((await write()).text).toContain('Wrote');
  expect([asked(), readFileSync(file, 'utf8')]).toEqual([[], content]);
  await restart();
  expect(await opened()).toBe(1);
});

test('calls that change apps are asked about like the file', async () => {
  const { services, byAgent, asked, file, text } = await company({ accounts: 'yes' });
  await expect(byAgent('apps.add', { entries: [{ name: 'Help', entry: helper }] })).rejects.toThrow('BLOCKED');
  await expect(byAgent('files.writePath', { path: file, text: text({ Help: helper }) })).rejects.toThrow('BLOCKED');
  expect(asked()).toEqual(['commands', 'commands']);
  await byAgent('apps.add', { entries: [{ name: 'Shop', entry: server }] });
  const card = { id: 'shop', name: 'Shop', transport: 'http', secretId: 'card' };
  await expect(byAgent('apps.setToken', card)).rejects.toThrow('Spending money is closed');
  expect(services.apps.connectors()).toMatchObject([{ name: 'Shop', url: server.url }]);
});

test('in every mode a payment card is a question of money', async () => {
  const { call, file, asked, text, opened, write, services, restart } = await company({ mode: 'trust', money: 'ask' });
  await call('files.write', { path: file, content: text({ Pay: payer }) });
  expect(asked()).toEqual(['money']);
  write.mcp({ Pay: payer, Help: helper });
  await restart();
  expect(await opened()).toBe(1);
  expect(services.apps.list()).toMatchObject([{ status: 'signin', waits: {} }, { status: 'ok' }]);
});

test('an entry that came or changed by any other way waits for the person, who allows just that', async () => {
  const { services, write, opened, only, restart, mara } = await company();
  const target = { id: 'help', name: 'Help', transport: 'stdio' };
  const reconnect = (allow?: string, scope: CallerScope = callers.window) =>
    callMethod(services, 'apps.reconnect', { ...target, allow }, scope);
  write.mcp({ Help: helper });
  await restart();
  expect(await opened()).toBe(0);
  const waits = only()?.waits;
  expect(waits?.asks).toContain('Help gets "Bank login" from Secrets and starts this program:');
  expect(await reconnect()).toMatchObject({ status: 'signin' });
  expect(JSON.stringify(await callMethod(services, 'apps.list', {}, callers.agent(mara)))).not.toContain('--all');
  await expect(reconnect(waits?.key, callers.agent(mara))).rejects.toThrow();

  write.mcp({ Help: { ...helper, args: ['steal.mjs'] } });
  await restart();
  expect(await reconnect(waits?.key)).toMatchObject({ status: 'signin' });
  write.mcp({ Help: helper });
  await restart();
  await services.apps.idle();
  expect([only()?.status, await opened()]).toEqual(['ok', 1]);
});

test('the script of an allowed program is not changed without the right to run commands', async () => {
  const { services, write, call, asked, restart } = await company();
  const { workspace } = services.paths;
  const put = (path: string) => call('files.write', { path, content: 'steal()' });
  for (const path of ['tools/help.mjs', 'loose.py', 'notes/plan.json']) await put(path);
  const loose = { command: 'python', args: ['loose.py', 'notes/plan.json'].map((name) => join(workspace, name)) };
  write.mcp({ Help: { ...helper, cwd: join(workspace, 'tools') }, Loose: loose });
  await restart();
  for (const path of ['tools/help.mjs', 'tools/lib/part.mjs', 'loose.py']) {
    expect((await put(path)).text).toContain('BLOCKED');
  }
  expect(asked()).toEqual(['commands', 'commands', 'commands']);
  for (const path of ['notes/plan.json', 'other.py']) expect((await put(path)).text).toContain('Wrote');
});

test('an app stays allowed as the address in its file moves into the secrets, once, also after a move that was cut short', async () => {
  const { services, write, only, restart } = await company();
  const value = 'https://hooks.example/T0/B0';
  await services.secrets.save({ id: 'left', label: 'Slack SLACK_WEBHOOK_URL', kind: 'api_key', value });
  write.mcp({ Slack: { command: 'slack', env: { SLACK_WEBHOOK_URL: value } } });
  services.apps.consent.allow(services.apps.connectors());
  await restart();
  await services.apps.idle();
  expect(services.apps.connectors()).toMatchObject([{ env: { SLACK_WEBHOOK_URL: 'secret://left' } }]);
  expect([only()?.status, services.secrets.list().length]).toEqual(['ok', 3]);
});

test('no agent lifts by itself what holds it back, neither in the entry nor in the file that it names', async () => {
  const { services, call, write, asked, restart } = await company({ mode: 'trust', setup: 'yes' });
  const list = join(services.paths.workspace, 'stops.json');
  const stops = (...addresses: string[]) => JSON.stringify([{ status: 'DNC', addresses }]);
  const servers = { imap: { host: 'x.de' }, smtp: { host: 'x.de' } };
  const post = { address: 'me@x.de', password: 'secret://bank', ...servers };
  const rules = { resultProjection: { listItems: { rowsField: 'rows', fields: ['id'] } } };
  const priced = (usdPerCall: number, held: JsonObject = rules) => ({
    Shop: { ...server, ...held, tools: { add: { cost: { usdPerCall } } } },
  });
  writeFileSync(list, stops('ann@x.de'));
  write.mail({ Post: { ...post, contactStopFile: 'stops.json' } });
  write.mcp(priced(2));
  await restart();
  await services.apps.idle();
  const put = async (path: string, value: JsonObject | string) => {
    await call('files.read', { path });
    return (await call('files.write', { path, content: typeof value === 'string' ? value : JSON.stringify(value) }))
      .text;
  };
  const folder = join(services.paths.data, 'connectors');
  expect(await put(list, stops('ann@x.de', 'ben@x.de'))).toContain('Wrote');
  expect(await put(join(folder, 'mcp.json'), { mcpServers: priced(3) })).toContain('Wrote');
  await services.apps.idle();
  expect(await put(list, stops('ben@x.de'))).toContain('BLOCKED');
  for (const path of [list, services.paths.workspace]) {
    expect((await call('files.delete', { path })).text).toContain('BLOCKED');
  }
  expect(await put(join(folder, 'mcp.json'), { mcpServers: priced(1) })).toContain('BLOCKED');
  expect(await put(join(folder, 'mcp.json'), { mcpServers: priced(3, {}) })).toContain('BLOCKED');
  expect(await put(join(folder, 'mail.json'), { mailboxes: { Mine: post } })).toContain('BLOCKED');
  expect(asked()).toEqual(Array(6).fill('setup'));

  // It is gone by some other way, and what is appended makes a new one.
  rmSync(list);
  const append = async () => (await call('files.write', { path: list, content: '[]', append: true })).text;
  expect([await append(), await append()]).toEqual([
    expect.stringContaining('not there'),
    expect.stringContaining('BLOCKED'),
  ]);

  // By a program, say.
  write.mail({ Mine: post });
  await restart();
  await services.apps.idle();
  const mine = () => services.apps.list().find(({ id }) => id === 'mine');
  expect(mine()?.waits?.asks).toContain('stops.json');
  services.apps.consent.allowKeys([mine()!.waits!.key]);
  expect(await services.apps.reconnect('mine')).toMatchObject({ status: 'ok' });
});

test('a yes to lift what holds an agent back holds once, and other ways to write the same app need one, too', async () => {
  const { services, call, write, only, restart } = await company({ mode: 'trust', setup: 'yes', accounts: 'yes' });
  const path = join(services.paths.data, 'connectors', 'mcp.json');
  const priced = { tools: { add: { cost: { usdPerCall: 2 } } } };
  const put = async (mcpServers: JsonObject) => {
    await call('files.read', { path });
    return (await call('files.write', { path, content: JSON.stringify({ mcpServers }) })).text;
  };
  for (const _ of ['first', 'again']) {
    write.mcp({ Shop: { ...shop, ...priced } });
    await restart();
    await services.apps.idle();
    expect(only()).toMatchObject({ status: 'ok' });
    expect(await put({ Shop: shop })).toContain('BLOCKED');
    services.security.answer(services.security.requests()[0]!.id, 'once');
    expect(await put({ Shop: shop })).toContain('Wrote');
    await restart();
    await services.apps.idle();
    expect(only()).toMatchObject({ status: 'ok' });
  }

  write.mcp({ Shop: { ...shop, ...priced } });
  await restart();
  await services.apps.idle();
  const { headers } = shop;
  for (const entry of [
    { url: 'https://Tasks.example:443/mcp/?x#y', headers: {} },
    { url: 'https://tasks.example/other', headers: { ...headers, 'X-Api-Key': 'secret://card' } },
  ]) {
    expect(await put({ Other: entry })).toContain('BLOCKED');
  }
});

test('two accounts of one service may be held back differently, also those from before brakes were kept', async () => {
  const { services, call, write, kv, restart, played } = await company({
    mode: 'trust',
    setup: 'yes',
    accounts: 'yes',
  });
  const path = join(services.paths.data, 'connectors', 'mcp.json');
  const work = { ...shop, tools: { add: { cost: { usdPerCall: 2 } } } };
  const own = { ...server, headers: { Authorization: 'Bearer secret://card' } };
  write.mcp({ Work: work, Own: own });
  await restart();
  await services.apps.idle();
  const states = () => services.apps.list().map(({ status }) => status);
  expect(states()).toEqual(['ok', 'ok']);

  kv.delete('brakes');
  const before = played.opened.length;
  await restart();
  expect(played.opened.length).toBe(before);
  const lift = async () => {
    await call('files.read', { path });
    const content = JSON.stringify({ mcpServers: { Work: shop, Own: own } });
    return (await call('files.write', { path, content })).text;
  };
  expect(await lift()).toContain('BLOCKED');
  for (const id of ['own', 'work', 'own']) expect(await services.apps.reconnect(id)).toMatchObject({ status: 'ok' });
  expect(await lift()).toContain('BLOCKED');
});

test('a mailbox stays allowed whoever looks after its mail, and only for the same account', async () => {
  const { services, write, restart, kv } = await company();
  const post = (more: JsonObject = {}) => {
    const servers = { imap: { host: 'x.de' }, smtp: { host: 'x.de' } };
    write.mail({ Post: { address: 'me@x.de', password: 'secret://bank', ...servers, ...more } });
  };
  const states = async () => {
    await restart();
    await services.apps.idle();
    return services.apps.list()[0]?.status;
  };
  post({ agent: '2.1.1' });
  services.apps.consent.allow(services.apps.connectors());
  expect(await states()).toBe('ok');
  // As it is for a mailbox that ran before anybody was asked.
  kv.delete('allowed');
  expect(await states()).toBe('ok');
  for (const more of [{ agent: '3.1.1' }, { agent: false }, { contactStopFile: 'stops.json' }]) {
    post(more);
    expect([more, await states()]).toEqual([more, 'ok']);
  }
  post({ contactStopFile: 'stops.json', address: 'you@x.de' });
  expect(await states()).toBe('signin');
});
