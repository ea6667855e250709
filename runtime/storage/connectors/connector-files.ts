import { join } from 'node:path';
import type { ConnectorFileKind } from '../../../common/connectors/transports.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { OwnWrites } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../data-entries.ts';
import { jsonProblem } from '../text-files/json-problem.ts';
import { OpenFile, type ValueMemory } from '../text-files/open-file.ts';

const isEmpty = 'it is empty';

export const connectorSections = { mcp: 'mcpServers', mail: 'mailboxes' } as const satisfies Record<
  ConnectorFileKind,
  string
>;

interface ConnectorFileOptions {
  log?: Log;
  writes?: OwnWrites;
  memoryOf?(label: string): ValueMemory;
}

/** One of the two files in which the person declares apps. Its entries stand by name in one section. */
class ConnectorFile {
  readonly name: string;
  readonly label: string;
  readonly section: string;
  readonly #file: OpenFile<JsonObject>;

  constructor(kind: ConnectorFileKind, dataDir: string, { memoryOf, ...options }: ConnectorFileOptions) {
    this.name = `${kind}.json`;
    this.label = `${dataEntries.connectors}/${this.name}`;
    this.section = connectorSections[kind];
    this.#file = new OpenFile<JsonObject>({
      ...options,
      file: join(dataDir, dataEntries.connectors, this.name),
      label: this.label,
      limits: { maxBytes: 2 * mebibyte },
      empty: {},
      parse: (text) => parseConnectorFile(text, this.section),
      memory: memoryOf?.(this.label),
    });
  }

  /** While the file has a problem, its last good content stays in force. No text stands for a missing file. */
  read() {
    return this.#file.read();
  }

  /** The entries in force. */
  entries(): [name: string, entry: unknown][] {
    const section = this.read().value[this.section];
    return isPlainObject(section) ? Object.entries(section) : [];
  }

  /** Whether what the file does not name was taken out of it: no such thing follows from a missing or half-saved file. */
  isWhole(): boolean {
    const { text, value, problem } = this.read();
    return text !== undefined && problem === undefined && isPlainObject(value[this.section]);
  }

  changedSince(text: string | undefined): boolean {
    return this.#file.changedSince(text);
  }

  /** `check` runs just before the old file goes, and refuses by throwing. */
  write(content: JsonObject, check: () => void): void {
    this.#file.write(`${JSON.stringify(content, null, 2)}\n`, check);
  }

  /** Writes an empty file where there is none, and what a crash has emptied again as it was. */
  prepare(): void {
    const { text, value, problem } = this.read();
    const wasEmptied = problem === isEmpty;
    if (text !== undefined || (problem !== undefined && !wasEmptied)) return;
    this.write({ [this.section]: {}, ...value }, () => {
      if (this.changedSince(wasEmptied ? '' : undefined)) throw new Error(`${this.label} was changed meanwhile.`);
    });
  }

  close(): void {
    this.#file.close();
  }
}

export type ConnectorFiles = Record<ConnectorFileKind, ConnectorFile>;

export function openConnectorFiles(dataDir: string, options: ConnectorFileOptions = {}): ConnectorFiles {
  return { mcp: new ConnectorFile('mcp', dataDir, options), mail: new ConnectorFile('mail', dataDir, options) };
}

export function parseConnectorFile(text: string, section: string): { value: JsonObject } | { problem: string } {
  if (!text.trim()) return { problem: isEmpty };
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    return { problem: jsonProblem(error) };
  }
  if (!isPlainObject(value)) return { problem: 'the top level must be an object' };
  if (value[section] !== undefined && !isPlainObject(value[section])) {
    return { problem: `"${section}" must be an object` };
  }
  return { value };
}
