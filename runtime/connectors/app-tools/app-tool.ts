import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { ConnectorStatus } from '../../../common/records/connected-app.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import type { Services } from '../../services.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { priceText } from '../../storage/connectors/tool-prices.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition, ToolNeeds } from '../../tools/tool-definition.ts';
import type { Addressee, ToolEffect } from '../../tools/tool-effect.ts';
import { writtenAddresses } from '../mail/mime/mail-address.ts';
import type { McpTool, McpToolResult } from '../mcp/app-connection.ts';

/** One tool of a connected app, as it was offered. */
export class AppTool {
  constructor(
    readonly connector: Connector,
    readonly tool: McpTool,
    readonly host: AppToolHost,
    /** The arguments by which the app's tools are given a letter's words. */
    readonly letterWords: ReadonlySet<string> = new Set(),
  ) {}

  /** The app's name in texts for agents and the person. */
  get app(): string {
    const { name } = this.host.state(this.connector.id)?.connector ?? this.connector;
    return plainSnippet(name, 60).replace(/[[\]]/g, '') || 'App';
  }

  get title(): string {
    const { title, annotations, name } = this.tool;
    return plainSnippet(title || annotations?.title || name, 80);
  }

  /** US dollars for each call. A price that cannot be read keeps the tool from running. */
  get price(): number | 'unreadable' | undefined {
    const { toolPrices } = this.connector;
    return typeof toolPrices === 'object' ? toolPrices.get(this.tool.name) : toolPrices;
  }

  get priceText(): string | undefined {
    return typeof this.price === 'number' ? priceText(this.price) : undefined;
  }

  get isReadOnly(): boolean {
    return this.tool.annotations?.readOnlyHint === true;
  }

  /** A call without an answer may have done or cost something. */
  get mayAct(): boolean {
    return !this.isReadOnly || this.price !== undefined;
  }

  /** The app's answers are then kept and shown as projected rows alone. */
  isProtected(): boolean {
    if (!this.host.projectionEnabled()) return false;
    const now = this.host.state(this.connector.id)?.connector;
    return [this.connector, now].some((connector) => connector?.resultProjection !== undefined);
  }
}

/** What of a tool's definition follows from the way its app is connected. None is said aloud. */
export interface ToolTraits extends Pick<ToolDefinition, 'does' | 'shows'> {
  lettersWith: ToolDefinition['lettersWith'];
  needs: Required<Pick<ToolNeeds, 'files' | 'access'>> & { ofApp: ToolNeeds['ofApp'] };
  more(services: Services): Need[];
  /** What the question to the person says, beside the app and its tool. */
  describe(args: JsonObject, context: ToolContext): Pick<ToolEffect, 'wish' | 'given' | 'writesTo'>;
  refusedNow: ToolDefinition['refusedNow'];
  lookUp: ToolDefinition['lookUp'];
}

/** Whom these arguments of a call name: each text in them that is an address or a list of some. */
export function addresseesIn(value: unknown, isAddresses = (_: string) => true): Addressee[] {
  return textsIn(value)
    .filter(isAddresses)
    .flatMap((text) => writtenAddresses(text).map(({ address }) => ({ address })));
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isPlainObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

interface AppState {
  connector: Connector;
  status: ConnectorStatus;
  error?: string;
}

/** What the tools of connected apps need of the service behind them. */
export interface AppToolHost {
  /** Nothing once the connector is gone. */
  state(id: string): AppState | undefined;
  /** Whether answers may be kept and shown as projected rows alone. */
  projectionEnabled(): boolean;
  /** Gives the reference under which the rows are kept. */
  storeProjection(rows: JsonObject[]): string;
  /** `offered` is the connector as it was when the tool was offered. */
  call(offered: Connector, tool: string, args: JsonObject, signal: AbortSignal): Promise<McpToolResult>;
}

/** The entry was edited since the tool was offered: its price and permissions may be others now. */
export class ConnectorChanged extends Error {
  override readonly name = 'ConnectorChanged';

  constructor() {
    super('Connector configuration changed; call the tool again to review its current price and permissions.');
  }
}
