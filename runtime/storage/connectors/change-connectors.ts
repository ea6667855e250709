import { type ConnectorFileKind, transports } from '../../../common/connectors/transports.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { SentConnector } from '../../../common/methods/apps.ts';
import {
  type ConnectorProblem,
  type ConnectorTarget,
  maxAddedConnectors,
} from '../../../common/records/connected-app.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { maxAppName } from '../../../common/written-limits.ts';
import { checkNewEntry } from './check-new-entry.ts';
import type { Connector } from './connector.ts';
import type { ConnectorFiles } from './connector-files.ts';
import { connectorId } from './connector-id.ts';
import { readConnectors } from './read-connectors.ts';

/** The target is the connector as the caller last saw it. */
export type ConnectorChange =
  | { kind: 'add'; entries: SentConnector[] }
  | (ConnectorTarget & { kind: 'remove' })
  | (ConnectorTarget & { kind: 'setEnabled'; enabled: boolean })
  | (ConnectorTarget & { kind: 'setToken'; secretId: string });

const greatestIndex = 2 ** 32 - 2;

type Entries = [name: string, entry: unknown][];

/** Changes the connector files, or refuses and leaves them as they are. Gives the entries that it adds or changes. */
export function changeConnectors(
  files: ConnectorFiles,
  change: ConnectorChange,
  { validateOnly = false }: { validateOnly?: boolean } = {},
): Entries {
  const target = files[change.kind === 'add' ? 'mcp' : transports[change.transport].file];
  const others = Object.values(files).filter((file) => file !== target);
  const read = [target, ...others].map((file) => {
    const { text, problem } = file.read();
    if (problem !== undefined) throwBadRequest(`${file.name} is invalid.`);
    return { file, text };
  });
  const { connectors, problems } = readConnectors(files);
  if (problems.length > 0) refuseProblems('bad_request', problems);

  const entries = changedEntries(target.entries(), connectors, change);
  const names = change.kind === 'add' ? change.entries.map(({ name }) => name) : [change.name];
  const touched = entries.filter(([name]) => names.includes(name));
  if (validateOnly) return touched;
  const content = { ...target.read().value, [target.section]: Object.fromEntries(entries) };
  target.write(content, () => {
    if (read.some(({ file, text }) => file.changedSince(text))) {
      conflict('Connector files changed; refresh the list and try again.');
    }
  });
  return touched;
}

/** An entry that cannot be read hides what the others stand for. */
export function refuseProblems(code: 'bad_request' | 'conflict', problems: readonly ConnectorProblem[]): never {
  const texts = problems.map(({ text }) => text).join(' ');
  throw new OstrelError(code, `Connector files have problems; fix them before changing apps. ${texts}`);
}

function changedEntries(entries: Entries, connectors: Connector[], change: ConnectorChange): Entries {
  if (change.kind === 'add') return withAdded(entries, connectors, change.entries);
  const entry = entries.find(([name]) => name === change.name)?.[1];
  if (!isPlainObject(entry)) conflict('Connector no longer exists.');
  const present = connectors.find(({ name, transport }) => name === change.name && transport === change.transport);
  if (present?.id !== change.id) conflict('Connector changed; refresh the list.');
  const replaced = (by: JsonObject): Entries =>
    entries.map(([name, each]) => (name === change.name ? [name, by] : [name, each]));

  switch (change.kind) {
    case 'remove':
      checkIdsKept(
        connectors,
        connectors.filter((connector) => connector !== present),
        'Removing this app',
      );
      return entries.filter(([name]) => name !== change.name);
    case 'setEnabled':
      return replaced(switched(entry, change.enabled));
    case 'setToken':
      return replaced(withToken(entry, change));
  }
}

function withAdded(entries: Entries, connectors: Connector[], added: SentConnector[]): Entries {
  if (added.length === 0) throwBadRequest('No connectors to add.');
  if (added.length > maxAddedConnectors) {
    throwBadRequest(`A maximum of ${maxAddedConnectors} connectors can be added at once.`);
  }
  const names = new Set([...entries.map(([name]) => name), ...connectors.map(({ name }) => name)]);
  for (const { name, entry } of added) {
    if (names.has(name)) throwBadRequest(`An app called "${name}" is there already. Choose another name.`);
    if (!name.trim() || name.length > maxAppName || !isPlainObject(entry))
      throwBadRequest(`An app needs a name of at most ${maxAppName} characters, and an entry of its own.`);
    if (/^(0|[1-9]\d{0,9})$/.test(name) && Number(name) <= greatestIndex) {
      conflict('Integer connector names change object order; rename them on the PC first.');
    }
    checkNewEntry(entry);
    names.add(name);
  }
  const inFile = (file: ConnectorFileKind) => connectors.filter(({ transport }) => transports[transport].file === file);
  const after = [...inFile('mcp'), ...added.map(({ name }) => ({ name, transport: 'new' })), ...inFile('mail')];
  checkIdsKept(connectors, after, 'Adding this name');
  return [...entries, ...added.map(({ name, entry }): [string, JsonObject] => [name, entry])];
}

interface Named {
  name: string;
  transport: string;
}

/** Ids follow from the names before them, and what an app was granted is kept under its id. */
function checkIdsKept(before: readonly Named[], after: readonly Named[], what: string): void {
  const keyOf = ({ transport, name }: Named) => `${transport}:${name}`;
  const idsOf = (list: readonly Named[]) => {
    const taken = new Set<string>();
    return new Map(list.map((connector) => [keyOf(connector), connectorId(connector.name, taken)]));
  };
  const old = idsOf(before);
  for (const [key, id] of idsOf(after)) {
    if (old.has(key) && old.get(key) !== id) {
      conflict(`${what} would change another app id; rename the colliding app on the PC first.`);
    }
  }
}

function switched({ disabled: _, enabled: __, ...entry }: JsonObject, on: boolean): JsonObject {
  return on ? entry : { ...entry, disabled: true };
}

function withToken(entry: JsonObject, { transport, secretId }: ConnectorChange & { kind: 'setToken' }): JsonObject {
  if (transport !== 'http' || !/^[\w-]{1,120}$/.test(secretId)) {
    throwBadRequest('A valid HTTP connector and secret handle are required.');
  }
  const headers = Object.entries(asObject(entry.headers));
  const others = headers.filter(([name]) => name.toLowerCase() !== 'authorization');
  return {
    ...entry,
    headers: Object.fromEntries([...others, ['Authorization', `Bearer ${secretHandle(secretId)}`]]),
  };
}

function conflict(message: string): never {
  throw new OstrelError('conflict', message);
}
