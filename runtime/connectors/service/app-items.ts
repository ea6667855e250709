import { attempt } from '../../../common/attempt.ts';
import { eachField } from '../../../common/columns.ts';
import { connectorHas } from '../../../common/connectors/transports.ts';
import type { ConnectedApp, ConnectorStatus } from '../../../common/records/connected-app.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { AppToolHost } from '../app-tools/app-tool.ts';
import { appToolDefinitions } from '../app-tools/app-tool-definitions.ts';
import { hideOwnSecrets } from '../connector-facts.ts';
import { mailWakeAgent } from '../mail/watch/new-mail-wake.ts';
import type { McpTool } from '../mcp/app-connection.ts';
import { type AppItem, connectedApp, type ToldOfMailbox } from './app-item.ts';
import type { KeptState } from './kept-state.ts';

interface AppItemsOptions {
  services: Services;
  kept: KeptState;
  toolHost: AppToolHost;
  /** A connector came, went, or changed its state or tools. */
  onChange(): void;
}

/** The connectors as they run, with the agents' tools that each of them gives. */
export class AppItems {
  readonly #items = new Map<string, AppItem>();

  constructor(private readonly options: AppItemsOptions) {}

  get(id: string): AppItem | undefined {
    return this.#items.get(id);
  }

  all(): AppItem[] {
    return [...this.#items.values()];
  }

  list(): ConnectedApp[] {
    const { services, kept } = this.options;
    return this.all().map((item) => {
      const { connector } = item;
      if (!connectorHas(connector, 'wakes')) return connectedApp(item);
      const full = item.status === 'ok' ? kept.mailFull(connector) : undefined;
      const told = eachField<ToldOfMailbox>({ full, newMailWakes: mailWakeAgent(services, connector)?.id });
      return { ...connectedApp(item), ...told };
    });
  }

  put(item: AppItem): void {
    this.#items.set(item.connector.id, item);
    this.announce(item.connector.id);
  }

  remove(id: string): void {
    if (this.#items.delete(id)) this.announce(id);
  }

  /** The error is for the person and the agents. It also goes into a file, so no key may stand in it. */
  setStatus(item: AppItem, status: ConnectorStatus, error?: string): void {
    const { secrets } = this.options.services;
    item.status = status;
    item.error = error && secrets.redact(hideOwnSecrets(item.connector, error));
    this.announce(item.connector.id);
  }

  /** Whatever was wrong with it is over. */
  answered(item: AppItem): void {
    if (item.hasAnswered && item.status === 'ok') return;
    item.hasAnswered = true;
    this.setStatus(item, 'ok');
  }

  /** The app listed its tools. They are kept for the next start. */
  takeTools(item: AppItem, tools: McpTool[]): void {
    this.options.kept.keepTools(item.connector, tools);
    this.register(item, tools);
  }

  /** Gives the agents the app's tools in place of those it had. */
  register(item: AppItem, tools: McpTool[]): void {
    const { services, toolHost } = this.options;
    const { id: appId } = item.connector;
    this.unregister(item);
    item.tools = tools;
    const definitions = guarded(services.log, 'connector tools were not converted', () =>
      appToolDefinitions(item.connector, tools, toolHost),
    );
    for (const definition of definitions ?? []) {
      const isIn = guarded(
        services.log,
        'connector tool was not registered',
        () => {
          services.tools.register(definition);
          return true;
        },
        { appId },
      );
      if (isIn) item.registered.push(definition.name);
    }
  }

  unregister(item: AppItem): void {
    for (const name of item.registered) this.options.services.tools.unregister(name);
    item.registered = [];
  }

  announce(id: string): void {
    attempt(() => this.options.services.bus.emit('apps.changed', { id }));
    this.options.onChange();
  }
}
