import { dropUndefined, eachField } from '../../../common/columns.ts';
import type { MailboxSettings, MailServer } from '../../../common/connectors/mailbox-settings.ts';
import type { ServerEntry } from '../../../common/connectors/server-entry.ts';
import type { ConnectorFileKind } from '../../../common/connectors/transports.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { ConnectorProblem } from '../../../common/records/connected-app.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Connector, HttpConnector, OwnFields, StdioConnector } from './connector.ts';
import type { ConnectorFiles } from './connector-files.ts';
import { connectorId } from './connector-id.ts';
import { parseProjectionRules } from './projection-rules.ts';
import { parseToolPrices } from './tool-prices.ts';

export interface ReadConnectors {
  /** MCP servers first, then mailboxes, each in the order of its file. */
  connectors: Connector[];
  /** For the person. An entry with a problem is left out. */
  problems: ConnectorProblem[];
}

type ReadableFiles = Record<keyof ConnectorFiles, Pick<ConnectorFiles['mcp'], 'read' | 'entries'>>;

export function readConnectors({ mcp, mail }: ReadableFiles): ReadConnectors {
  const problems: ConnectorProblem[] = [];
  const taken = new Set<string>();
  const note = (file: ConnectorFileKind, text: string) => problems.push({ file, text: `${file}.json: ${text}` });

  const factsOf = (id: string, name: string, entry: JsonObject) => ({
    id,
    name,
    enabled: entry.disabled !== true && entry.enabled !== false,
    fingerprint: connectorFingerprint(entry),
  });

  const readServer = (id: string, name: string, entry: JsonObject): Connector | undefined => {
    const { resultProjection: rules, tools, disabled: _, enabled: __, ...where }: WrittenServer = entry;
    const resultProjection = rules === undefined ? undefined : parseProjectionRules(rules);
    if (resultProjection === 'invalid') note('mcp', 'a connector has invalid resultProjection rules.');
    const { prices: toolPrices, problems: priceProblems } = parseToolPrices(tools);
    for (const problem of priceProblems) note('mcp', `"${name}": ${problem}`);
    const target = serverTarget(where);
    if (!target) {
      note('mcp', `"${name}" needs "url" or "command".`);
      return undefined;
    }
    return dropUndefined({ ...factsOf(id, name, entry), ...target, resultProjection, toolPrices });
  };

  const readMailbox = (id: string, name: string, entry: JsonObject): Connector | undefined => {
    const settings = mailboxSettings(entry);
    if (settings) return { ...factsOf(id, name, entry), transport: 'mail', mail: settings };
    note('mail', `"${name}" needs "address" and "password".`);
    return undefined;
  };

  const connectors = [
    { kind: 'mcp' as const, file: mcp, readEntry: readServer },
    { kind: 'mail' as const, file: mail, readEntry: readMailbox },
  ].flatMap(({ kind, file, readEntry }) => {
    const { problem } = file.read();
    if (problem) note(kind, `${problem}.`);
    return file.entries().flatMap(([name, entry]) => {
      // An entry with a problem keeps its id, or the next of that name would take over what is kept under it.
      const id = connectorId(name, taken);
      if (isPlainObject(entry)) return readEntry(id, name, entry) ?? [];
      note(kind, `"${name}" must be an object.`);
      return [];
    });
  });
  return { connectors, problems };
}

function connectorFingerprint(entry: JsonObject): string {
  return sha256Hex(JSON.stringify(entry)).slice(0, 16);
}

type WrittenServer = { [Name in keyof ServerEntry]?: unknown };

/** The remote server or the program that an entry names. */
function serverTarget({
  url: ownUrl,
  serverUrl,
  headers,
  command: ownCommand,
  args,
  cwd,
  env,
  ...others
}: Omit<WrittenServer, 'resultProjection' | 'tools' | 'disabled' | 'enabled'>) {
  others satisfies NothingElse;
  const url = trimmed(ownUrl) || trimmed(serverUrl);
  if (url)
    return {
      transport: 'http' as const,
      ...eachField<OwnFields<HttpConnector>>({ url, headers: textMembers(headers) }),
    };
  const command = trimmed(ownCommand);
  if (!command) return undefined;
  const program = eachField<OwnFields<StdioConnector>>({
    command,
    args: Array.isArray(args) ? args.filter((arg) => typeof arg === 'string') : [],
    cwd: trimmed(cwd) || undefined,
    env: textMembers(env),
  });
  return { transport: 'stdio' as const, ...program };
}

function mailboxSettings(entry: JsonObject): MailboxSettings | undefined {
  const address = trimmed(entry.address);
  const password = trimmed(entry.password);
  if (!address.includes('@') || !password) return undefined;
  const { contactStopFile: stopFile } = entry;
  return eachField({
    address,
    password,
    // A value of the wrong kind must not lift the stop: the empty path is refused when mail is sent.
    contactStopFile: typeof stopFile === 'string' || stopFile === undefined ? stopFile : '',
    user: trimmed(entry.user) || undefined,
    imap: mailServerBlock(entry.imap, 'imap'),
    smtp: mailServerBlock(entry.smtp, 'smtp'),
    agent: entry.agent === false ? false : trimmed(entry.agent) || undefined,
  });
}

function textMembers(value: unknown): Record<string, string> | undefined {
  if (!isPlainObject(value)) return undefined;
  const texts = Object.entries(value).filter((member): member is [string, string] => typeof member[1] === 'string');
  return texts.length > 0 ? Object.fromEntries(texts) : undefined;
}

const defaultPorts = {
  imap: { implicit: 993, starttls: 143 },
  smtp: { implicit: 465, starttls: 587 },
};

/** A server as the person wrote it; nothing without a host. */
function mailServerBlock(value: unknown, protocol: 'imap' | 'smtp'): MailServer | undefined {
  if (!isPlainObject(value)) return undefined;
  const host = trimmed(value.host);
  if (!host) return undefined;
  const tls = value.tls === 'starttls' ? 'starttls' : 'implicit';
  return { host, port: portOf(value.port) ?? defaultPorts[protocol][tls], tls };
}

function portOf(value: unknown): number | undefined {
  const port = typeof value === 'string' && /^\d+$/.test(value.trim()) ? Number(value) : value;
  return typeof port === 'number' && Number.isSafeInteger(port) && port > 0 ? port : undefined;
}
