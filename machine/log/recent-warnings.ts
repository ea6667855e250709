import { asObject } from '../../common/json.ts';
import { redacted, redactText } from '../../common/redaction/redact-text.ts';
import { isSensitiveName } from '../../common/redaction/sensitive-names.ts';
import { oneLine } from '../../common/text/cut-text.ts';
import { tooDeep } from './clean-log-data.ts';

type ShownValue = string | number | boolean;

export interface RecentWarning {
  at: number;
  level: 'warn' | 'error';
  message: string;
  fields?: Record<string, ShownValue>;
}

const limits = { message: 120, key: 24, value: 60, fields: 4, line: 200 };

/** The last warnings and errors, redacted and short enough for the status file and the pages. */
export class RecentWarnings {
  readonly #entries: RecentWarning[] = [];
  readonly #listeners = new Set<(entry: RecentWarning) => void>();

  constructor(private readonly size = 20) {}

  add(at: number, level: RecentWarning['level'], text: string, fields?: unknown): RecentWarning {
    const message = shownText(text, limits.message);
    const kept = shownFields(fields, limits.line - message.length);
    const entry = { at, level, message, ...(kept.length > 0 && { fields: Object.fromEntries(kept) }) };
    if (this.#entries.push(entry) > this.size) this.#entries.shift();
    for (const listener of this.#listeners) {
      try {
        listener(entry);
      } catch {
        // Logging it would come back here.
      }
    }
    return entry;
  }

  /** Oldest first. */
  list(): RecentWarning[] {
    return structuredClone(this.#entries);
  }

  listen(listener: (entry: RecentWarning) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}

/** Fed by every `RuntimeLog` of the process. */
export const recentWarnings = new RecentWarnings();

function shownFields(fields: unknown, room: number): [string, ShownValue][] {
  const kept: [string, ShownValue][] = [];
  let used = 0;
  for (const [key, field] of Object.entries(asObject(fields))) {
    const value = key.length > limits.key || isSensitiveName(key, 'app') ? undefined : shownValue(field);
    if (value === undefined) continue;
    used += key.length + String(value).length + 3;
    if (used > room || kept.length === limits.fields) break;
    kept.push([key, value]);
  }
  return kept;
}

function shownValue(value: unknown): ShownValue | undefined {
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  return typeof value === 'string' && value !== redacted && value !== tooDeep
    ? shownText(value, limits.value)
    : undefined;
}

function shownText(text: string, max: number): string {
  return oneLine(redactText(text)).slice(0, max);
}
