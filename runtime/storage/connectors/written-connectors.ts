import { join } from 'node:path';
import type { ConnectorFileKind } from '../../../common/connectors/transports.ts';
import { isPlainObject } from '../../../common/json.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { dataEntries } from '../data-entries.ts';
import type { DataPaths } from '../data-paths.ts';
import type { Connector } from './connector.ts';
import { connectorSections, parseConnectorFile } from './connector-files.ts';
import { readConnectors } from './read-connectors.ts';

/** The connectors that such entries of one file make. Their ids are not those that they would get in the file. */
export function connectorsOf(kind: ConnectorFileKind, entries: [name: string, entry: unknown][]): Connector[] {
  const fileOf = (one: ConnectorFileKind) => ({
    read: () => ({ value: {} }),
    entries: () => (one === kind ? entries : []),
  });
  return readConnectors({ mcp: fileOf('mcp'), mail: fileOf('mail') }).connectors;
}

/** Which of the files that name connected apps lies there. */
export function connectorFileAt({ data, workspace }: DataPaths, path: string): ConnectorFileKind | undefined {
  const real = resolveRealPath(path, workspace);
  return (Object.keys(connectorSections) as ConnectorFileKind[]).find((kind) =>
    realPathWithin(resolveRealPath(join(data, dataEntries.connectors, `${kind}.json`)), real),
  );
}

/** What a connector file would name with this text. Any other file names none, and neither does a broken text. */
export function writtenConnectors(paths: DataPaths, path: string, text: string): Connector[] {
  const kind = connectorFileAt(paths, path);
  if (!kind) return [];
  const section = connectorSections[kind];
  const parsed = parseConnectorFile(normalizeText(text), section);
  const entries = 'value' in parsed ? parsed.value[section] : undefined;
  return isPlainObject(entries) ? connectorsOf(kind, Object.entries(entries)) : [];
}
