import { randomUUID } from 'node:crypto';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { lanOrigin } from '../../net/outgoing/safe-url.ts';
import type { Connector, HttpConnector, MailConnector } from '../../storage/connectors/connector.ts';
import type { LetterNotInSent, MailMark } from '../mail/mail-target.ts';
import type { McpTool } from '../mcp/app-connection.ts';
import type { AppsKv } from '../sign-in/apps-kv.ts';

const kinds = ['tools', 'mailidentity', 'mailmark', 'mailletters', 'mailfull', 'typed'] as const;
const allKinds = [...kinds, 'oauth:grant'];

/** What is kept of each connector between starts, under its id. */
export class KeptState {
  constructor(private readonly kv: AppsKv) {}

  /** The tools that were listed last, if the entry is still the same. */
  tools({ id, fingerprint }: Connector): McpTool[] {
    const kept = this.kv.get<{ fingerprint: string; tools: McpTool[] }>(`tools:${id}`);
    if (kept?.fingerprint !== fingerprint || !Array.isArray(kept.tools)) return [];
    return kept.tools.filter((tool) => isPlainObject(tool) && typeof tool.name === 'string');
  }

  keepTools({ id, fingerprint }: Connector, tools: McpTool[]): void {
    this.kv.set(`tools:${id}`, { fingerprint, tools });
  }

  /** How far a mailbox's inbox was reported. Another mailbox under the same id starts afresh. */
  mailMark({ id, mail: { address } }: MailConnector) {
    const key = `mailmark:${id}`;
    return {
      get: () => {
        const kept = this.kv.get<MailMark & { address?: string }>(key);
        return kept && (kept.address ?? address) === address ? kept : undefined;
      },
      set: (mark: MailMark) => this.kv.set(key, { ...mark, address }),
    };
  }

  /** The letters that a mailbox's Sent may lack. */
  lettersNotInSent({ id, mail: { address } }: MailConnector) {
    const key = `mailletters:${id}`;
    return {
      get: () => {
        const kept = this.kv.get<{ address: string; letters: LetterNotInSent[] }>(key);
        return kept?.address === address ? kept.letters : undefined;
      },
      set: (letters: LetterNotInSent[]) => this.kv.set(key, { address, letters }),
    };
  }

  /** What the person reads of a mailbox that has no more room. */
  mailFull({ id, mail: { address } }: MailConnector): string | undefined {
    const kept = this.kv.get<{ address: string; full: string }>(`mailfull:${id}`);
    return kept?.address === address ? kept.full : undefined;
  }

  keepMailFull({ id, mail: { address } }: MailConnector, full: string | undefined): void {
    if (full) this.kv.set(`mailfull:${id}`, { address, full });
    else this.kv.delete(`mailfull:${id}`);
  }

  /** Notes a plain address on the home network, which only the person may add. */
  noteTyped(connector: Connector): void {
    if (connector.transport === 'http' && homeOrigin(connector)) this.kv.set(`typed:${connector.id}`, connector.url);
  }

  /** The origin of such an address, as long as it stays the one that was typed. */
  home(connector: HttpConnector): string | undefined {
    return this.kv.get(`typed:${connector.id}`) === connector.url ? homeOrigin(connector) : undefined;
  }

  /** Gives the reference of one projected answer. */
  keepProjection(rows: JsonObject[]): string {
    const reference = randomUUID();
    this.kv.set(`projection:${reference}`, rows);
    return reference;
  }

  /** The ids under which an entry like this one had its tools. */
  idsLike({ fingerprint }: Connector): string[] {
    const isLike = (id: string) => this.kv.get<{ fingerprint: string }>(`tools:${id}`)?.fingerprint === fingerprint;
    return [...this.ids()].filter(isLike);
  }

  /** The connector has another id from now on. */
  move(from: string, to: string): void {
    this.kv.together(() => {
      for (const kind of allKinds) {
        const kept = this.kv.get(`${kind}:${from}`);
        if (kept === undefined) continue;
        this.kv.set(`${kind}:${to}`, kept);
        this.kv.delete(`${kind}:${from}`);
      }
    });
  }

  /** The ids of which something is kept. */
  ids(): Set<string> {
    const keys = allKinds.flatMap((kind) => this.kv.keys(`${kind}:`).map((key) => key.slice(kind.length + 1)));
    return new Set(keys);
  }

  forget(id: string): void {
    for (const kind of kinds) this.kv.delete(`${kind}:${id}`);
  }
}

function homeOrigin({ url: address }: HttpConnector): string | undefined {
  const url = tryParseUrl(address);
  return url && lanOrigin(url);
}
