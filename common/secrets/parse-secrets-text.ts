import { attempt } from '../attempt.ts';
import { isPlainObject } from '../json.ts';

export interface NamedValue {
  name: string;
  value: string;
}

const lineStart = /^(?:export\s+)?([A-Za-z_][\w.-]*)\s*(?:=|:(?=\s|$))/;
const escapes: Record<string, string> = { n: '\n', r: '\r' };

/** The pairs of a `.env` text or of a flat JSON object; nothing when the text is neither. */
export function parseSecretsText(text: string): NamedValue[] | undefined {
  const body = text.trimStart();
  const pairs = body.startsWith('{') ? jsonPairs(body) : envPairs(body.replaceAll('\r\n', '\n'));
  return pairs?.length ? pairs : undefined;
}

function jsonPairs(text: string): NamedValue[] | undefined {
  const object: unknown = attempt(() => JSON.parse(text));
  if (!isPlainObject(object)) return undefined;
  const pairs: NamedValue[] = [];
  for (const [key, value] of Object.entries(object)) {
    if (!key.trim() || typeof value !== 'string') return undefined;
    pairs.push({ name: key.trim(), value });
  }
  return pairs;
}

function envPairs(text: string): NamedValue[] | undefined {
  const pairs: NamedValue[] = [];
  for (let at = 0; at < text.length; ) {
    let end = lineEnd(text, at);
    const line = text.slice(at, end).trimStart();
    if (line && !line.startsWith('#')) {
      const [start, name] = lineStart.exec(line) ?? [];
      if (!start || !name) return undefined;
      const rest = line.slice(start.length).trimStart();
      const read = /^["']/.test(rest) ? quotedValue(text, end - rest.length) : { value: bareValue(rest), end };
      if (!read) return undefined;
      pairs.push({ name, value: read.value });
      end = read.end;
    }
    at = end + 1;
  }
  return pairs;
}

function bareValue(rest: string): string {
  return rest.replace(/\s#.*/s, '').trim();
}

/** It may run over several lines; `end` is the end of its last. */
function quotedValue(text: string, open: number): { value: string; end: number } | undefined {
  const quote = text[open];
  let close = open + 1;
  while (close < text.length && text[close] !== quote) close += quote === '"' && text[close] === '\\' ? 2 : 1;
  const end = lineEnd(text, close);
  if (close >= text.length || !/^\s*(#|$)/.test(text.slice(close + 1, end))) return undefined;
  const raw = text.slice(open + 1, close);
  return { value: quote === '"' ? raw.replace(/\\([nr"\\])/g, (_, char) => escapes[char] ?? char) : raw, end };
}

function lineEnd(text: string, from: number): number {
  const at = text.indexOf('\n', from);
  return at < 0 ? text.length : at;
}
