import { onTestFinished } from 'vitest';
import { ModelServer, type ModelServerOptions } from '../../fakes/model-server/model-server.ts';

/** The provider of an account that speaks each wire. */
export const providerOfWire = { messages: 'anthropic', responses: 'openai', chat: 'compatible' } as const;

/** A scripted model provider that closes with the test. An account takes its `baseUrl` and `key`. */
export async function testModelServer(options?: ModelServerOptions): Promise<ModelServer> {
  const server = await ModelServer.start(options);
  onTestFinished(() => server.close());
  return server;
}
