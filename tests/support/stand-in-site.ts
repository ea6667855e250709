import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

export type SitePage = string | Buffer | ((response: ServerResponse, request: IncomingMessage) => void);

/** A server on this machine that answers with `pages`, by path without the query. The test may change them. */
export async function standInSite(pages: Record<string, SitePage> = {}) {
  const requests: { path: string; authorization?: string; body: string }[] = [];
  const server = createServer(async (request, response) => {
    const path = String(request.url).replace(/\?.*/, '');
    requests.push({ path, authorization: request.headers.authorization, body: await text(request) });
    const page = pages[path];
    if (typeof page === 'function') page(response, request);
    else response.writeHead(page === undefined ? 404 : 200).end(page);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, pages, requests };
}
