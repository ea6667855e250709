// The small part of YAML that stands between two "---" lines at the top of modes, skills and notes.
import { type JsonObject, tryParseJson } from '../json.ts';
import { oneLine } from './cut-text.ts';

const withHeader = /^---[ \t]*\n(?:(.*?)\n)??---[ \t]*(?:\n(.*))?$/s;
const entryStart = /^([\w-]+)\s*:(.*)$/;
const words = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
  ['~', null],
]);

export function parseFrontMatter(text: string): { data: JsonObject; body: string } {
  const plain = text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');
  const found = withHeader.exec(plain);
  if (!found) return { data: {}, body: plain.trim() };
  return { data: readFrontMatter(found[1] ?? ''), body: (found[2] ?? '').trim() };
}

export function readFrontMatter(header: string): JsonObject {
  const entries: { name: string; value: string; below: string[] }[] = [];
  let below: string[] = [];
  for (const line of header.split('\n')) {
    if (line === '' || /^[ \t]/.test(line)) {
      below.push(line);
      continue;
    }
    below = [];
    const [, name, value = ''] = entryStart.exec(line) ?? [];
    if (name) entries.push({ name, value: value.trim(), below });
  }
  return Object.fromEntries(entries.map((entry) => [entry.name, readEntry(entry.value, entry.below)]));
}

function readEntry(value: string, below: string[]): unknown {
  if (value === '|' || value === '|-') return dedent(below).trim();
  if (value === '>' || value === '>-') return oneLine(below.join(' '));
  const lines = below.map((line) => line.trim()).filter((line) => line && !line.startsWith('#'));
  if (value === '') {
    const isList = lines.every((line) => line.startsWith('- '));
    return isList ? lines.map((line) => readFrontMatterValue(line.slice(2))) : readFrontMatter(dedent(below));
  }
  const read = readFrontMatterValue(value);
  return typeof read === 'string' ? [read, ...lines].join(' ') : read;
}

function dedent(lines: string[]): string {
  const indent = lines.reduce((least, line) => (line.trim() ? Math.min(least, line.search(/\S/)) : least), Infinity);
  return lines.map((line) => line.slice(indent)).join('\n');
}

export function readFrontMatterValue(raw: string): unknown {
  const text = raw.trim();
  const inside = text.slice(1, -1);
  if (/^".*"$/s.test(text)) return tryParseJson(text) ?? inside.replaceAll('\\"', '"').replaceAll('\\n', '\n');
  if (/^'.*'$/s.test(text)) return inside.replaceAll("''", "'");
  if (/^\[.*\]$/s.test(text)) return tryParseJson(text) ?? splitAtCommas(inside).map(readFrontMatterValue);
  if (words.has(text)) return words.get(text);
  if (/^-?\d+(\.\d+)?$/.test(text)) return Number(text);
  return (/^\{.*\}$/s.test(text) && tryParseJson(text)) || text.replace(/\s#.*$/s, '').trimEnd();
}

function splitAtCommas(text: string): string[] {
  return (text.match(/(?:"[^"]*"|'[^']*'|[^,])+/g) ?? []).filter((part) => part.trim());
}

/** A list's entries or a text's comma-separated parts, trimmed and without the empty ones. */
export function stringList(value: unknown): string[] {
  const entries: unknown[] = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return entries.map((entry) => String(entry ?? '').trim()).filter(Boolean);
}
