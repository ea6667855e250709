import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { MailTarget } from '../mail/mail-target.ts';
import { type MailboxOptions, openMailbox } from '../mail/tools/mailbox-connector.ts';
import type { AppConnection } from '../mcp/app-connection.ts';
import { McpClient } from '../mcp/client/mcp-client.ts';
import { type McpHttpTarget, McpHttpTransport } from '../mcp/http/http-transport.ts';
import { type McpStdioTarget, McpStdioTransport } from '../mcp/stdio/stdio-transport.ts';

export type ConnectTarget = MailTarget | ({ kind: 'http' } & McpHttpTarget) | ({ kind: 'stdio' } & McpStdioTarget);

interface ConnectMeans {
  clientInfo: { name: string; version: string };
  fetch: ModelFetch;
  supervisor: ProcessSupervisor;
  /** The runtime's own, of which a local program inherits a few variables. */
  env: Environment;
  mailbox?: MailboxOptions;
}

/** Opens a connection that lasts until the signal aborts or its owner closes it. */
export async function connectConnector(
  target: ConnectTarget,
  { clientInfo, fetch, supervisor, env, mailbox }: ConnectMeans,
  lifetime: AbortSignal,
): Promise<AppConnection> {
  if (target.kind === 'mail') return openMailbox(target, { ...mailbox, signal: lifetime });
  const client = new McpClient({ clientInfo, lifetime });
  const { incoming } = client;
  try {
    client.attach(
      target.kind === 'http'
        ? new McpHttpTransport(target, { fetch, incoming })
        : await McpStdioTransport.start(target, { supervisor, env, incoming }),
    );
    await client.open();
    return client;
  } catch (error) {
    await client.close();
    throw error;
  }
}
