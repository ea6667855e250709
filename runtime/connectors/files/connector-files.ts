import { join } from 'node:path';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { OwnWrites } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { jsonProblem } from '../../storage/text-files/json-problem.ts';
import { OpenFile } from '../../storage/text-files/open-file.ts';

export const connectorSections = { mcp: 'mcpServers', mail: 'mailboxes' } as const;

export type ConnectorFileKind = keyof typeof connectorSections;

/** One of the two files in which the person declares apps. Its entries stand by name in one section. */
class ConnectorFile {
  readonly name: string;
  readonly label: string;
  readonly section: string;
  readonly #file: OpenFile<JsonObject>;

  constructor(kind: ConnectorFileKind, dataDir: string, options: { log?: Log; writes?: OwnWrites }) {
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

  /** Writes an empty file where there is none. */
  prepare(): void {
    const { text, problem } = this.read();
    if (text !== undefined || problem !== undefined) return;
    this.write({ [this.section]: {} }, () => {
      if (this.changedSince(undefined)) throw new Error(`${this.label} appeared meanwhile.`);
    });
  }

  close(): void {
    this.#file.close();
  }
}

export interface ConnectorFiles {
  mcp: ConnectorFile;
  mail: ConnectorFile;
}

export function openConnectorFiles(dataDir: string, options: { log?: Log; writes?: OwnWrites } = {}): ConnectorFiles {
  return { mcp: new ConnectorFile('mcp', dataDir, options), mail: new ConnectorFile('mail', dataDir, options) };
}

export function parseConnectorFile(text: string, section: string): { value: JsonObject } | { problem: string } {
  let value: unknown;
  try {
    value = JSON.parse(text || '{}');
  } catch (error) {
    return { problem: jsonProblem(error) };
  }
  if (!isPlainObject(value)) return { problem: 'the top level must be an object' };
  if (value[section] !== undefined && !isPlainObject(value[section])) {
    return { problem: `"${section}" must be an object` };
  }
  return { value };
}
