import { letterId, mailboxOfLetter } from '../../../common/connectors/letter-id.ts';
import { connectorHas } from '../../../common/connectors/transports.ts';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { ConnectorChanged } from '../app-tools/app-tool.ts';
import { signInHint } from '../connector-facts.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import { McpAuthRequired, McpTransportError } from '../mcp/mcp-errors.ts';
import type { ConnectionSlots } from '../pool/connection-slots.ts';
import type { MailboxLogins } from '../pool/mailbox-logins.ts';
import type { AppItem } from './app-item.ts';
import type { AppItems } from './app-items.ts';
import type { Connecting } from './connecting.ts';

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
    const shared = connectorHas(offered, 'letters') && (await this.#sharedId(offered, args, signal));
    if (shared) return { content: [{ type: 'text', text: shared }], isError: true };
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

  /** Why an id from before they named their mailbox can't be used: another mailbox may have a letter of that number. */
  async #sharedId({ id }: Connector, args: JsonObject, signal: AbortSignal): Promise<string | undefined> {
    const letter = [args.id, args.replyTo].map(asText).find((given) => given && !mailboxOfLetter(given));
    if (!letter) return undefined;
    const others = this.options.items
      .all()
      .filter(({ connector, status }) => connectorHas(connector, 'letters') && connector.id !== id && status !== 'off');
    for (const { connector, status } of others) {
      const find = () => this.call(connector, 'find', { id: letterId(connector.id, letter) }, signal);
      const found = status === 'ok' ? await find().catch(() => undefined) : undefined;
      if (!found?.isError)
        return `${connector.name} may have a message of this id, too. I search again: then the id says which mailbox it is in.`;
    }
    return undefined;
  }

  #learn(item: AppItem, error: unknown, isRefused: boolean): void {
    const { items, logins } = this.options;
    const { id } = item.connector;
    if (connectorHas(item.connector, 'password')) {
      if (isRefused) logins.refused(id, error);
      else if (error instanceof McpTransportError) logins.hold(id);
    } else if (isRefused && item.status !== 'waiting') {
      if (error instanceof McpAuthRequired && error.status === 403) item.wanted = error;
      items.setStatus(item, 'signin', signInHint(item.connector));
    }
  }
}
