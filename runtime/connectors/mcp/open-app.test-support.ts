import { onTestFinished } from 'vitest';
import { FakeMcpApp } from '../../../fakes/fake-mcp-app.ts';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { McpClient } from './client/mcp-client.ts';
import { type McpHttpTarget, McpHttpTransport } from './http/http-transport.ts';

export async function fakeApp(): Promise<{ app: FakeMcpApp; url: string }> {
  const app = new FakeMcpApp();
  onTestFinished(() => app.close());
  return { app, url: await app.listen() };
}

/** Not opened yet. */
export function clientFor(target: McpHttpTarget, options: Partial<ConstructorParameters<typeof McpClient>[0]> = {}) {
  const client = new McpClient({ clientInfo: { name: 'ostrel', version: 'dev' }, ...options });
  onTestFinished(() => client.close());
  client.attach(new McpHttpTransport(target, { fetch: streamFetch, incoming: client.incoming }));
  return client;
}
