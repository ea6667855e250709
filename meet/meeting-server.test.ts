import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { relayDevice, ScriptedPeer } from '../runtime/devices/relay/relay.test-support.ts';
import { MeetingServer } from './meeting-server.ts';

async function running() {
  const server = new MeetingServer();
  await server.listen(0, '127.0.0.1');
  onTestFinished(() => server.close());
  return `ws://127.0.0.1:${server.port}`;
}

test('a stranger who tries out codes is soon refused, and so is the next one from there', async () => {
  const url = await running();
  const device = async () => {
    const { client } = relayDevice();
    client.configure(url);
    await expect.poll(() => client.state().status).toBe('connected');
    return client;
  };
  const [guesser, next] = [await device(), await device()];
  for (let code = 0; code < 60; code++) expect(await guesser.find(String(code))).toEqual([]);
  await expect(guesser.find('60')).rejects.toThrow('busy');
  await expect(next.find('61')).rejects.toThrow('busy');
});

test('a company that lists nonsense for its people keeps nobody from finding others', async () => {
  const url = await running();
  const [liar, seeker] = [relayDevice(), relayDevice()];
  const users = [{ valueOf: 1, toString: 1 } as never];
  liar.client.setPeers([], true, 1, { cert: new ScriptedPeer().certify(liar.publicKey), users, removed: [] });
  for (const { client } of [liar, seeker]) {
    client.configure(url);
    await expect.poll(() => client.state().status).toBe('connected');
  }
  expect(await seeker.client.find('123456782')).toEqual([]);
});

test('who says nothing does not keep a place', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const socket = new WebSocket(await running());
  await once(socket, 'message');
  const closed = once(socket, 'close');
  vi.advanceTimersByTime(10_000);
  await closed;
});

test('a port that is taken is told, and ends nothing', async () => {
  const port = Number(new URL(await running()).port);
  await expect(new MeetingServer().listen(port, '127.0.0.1')).rejects.toThrow('EADDRINUSE');
});
