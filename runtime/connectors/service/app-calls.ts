import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import { ConnectorChanged } from '../app-tools/app-tool-host.ts';
import type { Connector } from '../files/connector.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import { McpAuthRequired, McpTransportError } from '../mcp/mcp-errors.ts';
import type { ConnectionSlots } from '../pool/connection-slots.ts';
import type { MailboxLogins } from '../pool/mailbox-logins.ts';
import type { AppItem } from './app-item.ts';
import type { AppItems } from './app-items.ts';
import type { Connecting } from './connecting.ts';
import { signInHint } from './connection-texts.ts';

interface AppCallsOptions {
  items: AppItems;
  slots: ConnectionSlots;
  logins: MailboxLogins;
  connecting: Connecting;
}

/** Calls the apps' tools, and learns from the outcome how each app is. */
export class AppCalls {
  constructor(private readonly options: AppCallsOptions) {}

  async call(
    offered: Connector,
    tool: string,
    args: JsonObject,
    signal: AbortSignal,
    isRepeated = false,
  ): Promise<McpToolResult> {
    const { items, slots, connecting } = this.options;
    const item = items.get(offered.id);
    if (!item) throw new OstrelError('not_found', 'This connector is no longer in its file.');
    if (item.status === 'off') throwUnavailable(`${item.connector.name} is turned off.`);
    const checkUnchanged = () => {
      if (items.get(offered.id)?.connector !== offered) throw new ConnectorChanged();
    };
    checkUnchanged();
    const { renewed = false } = item;
    try {
      const result = await slots.use(offered, (connection) => {
        checkUnchanged();
        return connection.callTool(tool, args, { signal });
      });
      item.renewed = false;
      if (['ok', 'error', 'signin'].includes(item.status)) items.answered(item);
      return result;
    } catch (error) {
      if (items.get(offered.id) !== item) throw error;
      const isRefused = error instanceof McpAuthRequired || error instanceof ReconnectNeeded;
      // Other calls may still run on the connection, so it ends after them.
      if (isRefused || error instanceof McpTransportError) slots.retire(offered.id);
      if (isRefused && !isRepeated && connecting.renewOnce(item, error, renewed)) {
        return this.call(offered, tool, args, signal, true);
      }
      this.#learn(item, error, isRefused);
      throw error;
    }
  }

  #learn(item: AppItem, error: unknown, isRefused: boolean): void {
    const { items, logins } = this.options;
    const { id, transport } = item.connector;
    if (transport === 'mail') {
      if (isRefused) logins.refused(id, error);
      else if (error instanceof McpTransportError) logins.hold(id);
    } else if (isRefused && item.status !== 'waiting') {
      if (error instanceof McpAuthRequired && error.status === 403) item.wanted = error;
      items.setStatus(item, 'signin', signInHint(item.connector));
    }
  }
}
