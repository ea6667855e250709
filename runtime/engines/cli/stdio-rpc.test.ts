import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { StdioRpc } from './stdio-rpc.ts';

function connect(jsonrpc2 = false) {
  const child = Object.assign(new EventEmitter(), { stdin: new PassThrough(), stdout: new PassThrough() });
  const rpc = new StdioRpc(child as unknown as ChildProcess, {
    jsonrpc2,
    closed: (reason) => new Error(`closed (${reason})`),
    timeout: (method) => new Error(`late: ${method}`),
    remote: ({ message }) => new Error(`said: ${message}`),
    codeOf: (error) => (error instanceof RangeError ? -1 : undefined),
  });
  const written: string[] = [];
  child.stdin.on('data', (line) => written.push(String(line).trim()));
  const say = (...messages: unknown[]) =>
    child.stdout.write(messages.map((one) => `${JSON.stringify(one)}\n`).join(''));
  return { child, rpc, written, say };
}

test('answers find their calls in any order, and only by a number', async () => {
  const { rpc, say } = connect();
  const calls = [rpc.request('a'), rpc.request('b'), rpc.request('c', {}, 20)].map((call) => call.catch(String));
  say({ id: '3', result: 'no' }, 7, { id: 2, error: { message: 'bad' } }, { id: 1, result: 'one' });
  expect(await Promise.all(calls)).toEqual(['one', 'Error: said: bad', 'Error: late: c']);
  expect(rpc.isClosed).toBe(false);
});

test.each([
  [false, () => {}, '{"id":0}'],
  [true, () => {}, '{"jsonrpc":"2.0","id":0,"result":null}'],
  [false, undefined, '{"id":0,"error":{"code":-32601,"message":"This action is not available."}}'],
  [
    false,
    () => Promise.reject(new Error('a secret')),
    '{"id":0,"error":{"code":-32603,"message":"The request failed."}}',
  ],
  [false, () => Promise.reject(new RangeError('No.')), '{"id":0,"error":{"code":-1,"message":"No."}}'],
])('the child’s request is answered (%#)', async (jsonrpc2, handler, answer) => {
  const { rpc, say, written } = connect(jsonrpc2);
  rpc.handler = handler;
  say({ id: null, method: 'only a note' }, { id: 0, method: 'ask' });
  await expect.poll(() => written).toEqual([answer]);
});

test.each([
  ['exit', ({ child }: ReturnType<typeof connect>) => child.emit('exit')],
  ['invalid_json', ({ child }: ReturnType<typeof connect>) => child.stdout.write('Welcome!\n')],
])('%s fails what waits and what comes later', async (reason, end) => {
  const connection = connect();
  const waiting = connection.rpc.request('turn', {}, 0);
  end(connection);
  await expect(waiting).rejects.toThrow(`closed (${reason})`);
  await expect(connection.rpc.request('next')).rejects.toThrow(`closed (${reason})`);
  expect(String(await new Promise((resolve) => connection.rpc.onClose(resolve)))).toContain(reason);
});
