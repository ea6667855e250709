import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

/** A web site on this machine for the length of a test. */
export async function testSite(answer: (url: URL, response: ServerResponse, headers: IncomingHttpHeaders) => unknown) {
  const requests: { url: URL; headers: IncomingHttpHeaders }[] = [];
  const server = createServer(({ url: path = '/', headers }, response) => {
    const url = new URL(path, 'http://site');
    requests.push({ url, headers });
    answer(url, response, headers);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}
