import { expect, onTestFinished, test, vi } from 'vitest';
import { ProcessSupervisor } from '../../../../machine/processes/process-supervisor.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { CodexServer, closedNotification } from './codex-server.ts';

/** Answers every request like the handshake, after a notification in the older form. */
const program = `require('readline').createInterface(process.stdin).on('line', (line) => {
  const { id, params } = JSON.parse(line);
  console.log(JSON.stringify({ method: 'heard', params: { conversationId: 'thread' } }));
  console.log(JSON.stringify({ id, result: { userAgent: 'ostrel/0.171.0-alpha.13 (Debian 12.0.0)' } }));
})`;

function aServer(script = program) {
  const supervisor = new ProcessSupervisor();
  const executable = { command: process.execPath, path: '', prefixArgs: ['-e', script, '--'] };
  const [onExit, log] = [vi.fn(), vi.fn()];
  const options = { key: 'a', cwd: tempFolder(), version: '1', env: {}, recycleGraceMs: 1, onLimits() {} };
  onTestFinished(() => supervisor.killAll());
  return { server: new CodexServer({ ...options, executable, supervisor, onExit, log }), supervisor, onExit, log };
}

test('a turn takes over the process of a read, and a restart that was asked for ends even that turn', async () => {
  const { server, supervisor, onExit } = aServer();
  const [, rpc] = await Promise.all([server.reading((reading) => reading.request('read')), server.rpc()]);
  expect(supervisor.leases()).toMatchObject([{ owner: 'codex:a' }]);
  expect([server.running, server.cliVersion]).toEqual([true, '0.171.0-alpha.13']);

  const heard: string[] = [];
  server.register('thread', { onNotification: ({ method }) => heard.push(method), onServerRequest: async () => ({}) });
  server.beginTurn();
  await rpc.request('work');
  server.recycle('full');
  expect(await server.rpc()).toBe(rpc);
  await expect.poll(() => heard).toEqual(['heard', closedNotification]);
  expect(onExit).toHaveBeenCalledOnce();
  expect(await server.rpc()).not.toBe(rpc);
});

test('a program that speaks no JSON is ended', async () => {
  const { server, supervisor } = aServer('console.log("Hello"); setInterval(() => {}, 1000)');
  await expect(server.rpc()).rejects.toThrow('codex connection closed (invalid_json)');
  await server.dispose();
  expect(supervisor.leases()).toEqual([]);
});
