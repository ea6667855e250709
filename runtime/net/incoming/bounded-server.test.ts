import { once } from 'node:events';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { boundedServer, countAsKnown } from './bounded-server.ts';

async function listening(): Promise<number> {
  const server = boundedServer({}, (request, response) => {
    if (request.url === '/known') countAsKnown(request.socket);
    if (request.url === '/slow') response.write('<');
    else response.end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

async function idle(port: number, localAddress: string): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', localAddress }).on('error', () => {});
  onTestFinished(() => void socket.destroy());
  await once(socket, 'connect');
  return socket.resume();
}

test('idle connections to any server take a bounded part of the files, and no known one’s place', async () => {
  const [pages, other] = [await listening(), await listening()];
  const page = await idle(pages, '127.0.0.1');
  page.write('GET /known HTTP/1.1\r\nHost: localhost\r\n\r\n');
  await once(page, 'data');
  const crowd: Socket[] = [];
  for (let n = 0; n < 1600; n++) crowd.push(await idle(n % 2 ? pages : other, `127.0.0.${1 + (n % 8)}`));
  const open = () => crowd.filter(({ closed }) => !closed).length;
  await expect.poll(open).toBeLessThanOrEqual(1024);
  expect(open()).toBeGreaterThan(1000);
  expect(page.closed).toBe(false);
  expect((await fetch(`http://127.0.0.1:${pages}/`)).status).toBe(200);
});

test('a crowd that says nothing cuts off no page that a phone loads slowly over several connections', async () => {
  const port = await listening();
  const silent = async (count: number) => {
    for (let n = 0; n < count; n++) await idle(port, `127.0.1.${1 + (n % 250)}`);
  };
  await silent(1050);
  const page = await Promise.all(Array.from({ length: 6 }, () => idle(port, '127.0.0.2')));
  for (const socket of page) socket.write('GET /slow HTTP/1.1\r\nHost: localhost\r\n\r\n');
  await Promise.all(page.map((socket) => once(socket, 'data')));
  await silent(1050);
  expect(page.map(({ closed }) => closed)).not.toContain(true);
});
