import { atOnce, type Turns } from '../../../machine/in-turns.ts';

/** One property of a calendar text: `NAME;PARAM=value:value`. */
export interface ContentLine {
  /** Upper case, as the names of its parameters are. */
  name: string;
  params: ReadonlyMap<string, string>;
  /** As written, with its escapes. */
  value: string;
}

/** What stands in front of a value is never near this long. */
const maxHead = 50_000;
const noParams: ReadonlyMap<string, string> = new Map();

/** Hands over each line with its folds undone, but no blank one. */
export function* eachIcsLine(text: string, take: (line: string) => void): Turns<void> {
  const lineBreak = /\r\n?|\n/g;
  let line: string | undefined;
  for (let at = text.startsWith('\ufeff') ? 1 : 0; at <= text.length; at = lineBreak.lastIndex || text.length + 1) {
    lineBreak.lastIndex = at;
    const end = lineBreak.exec(text)?.index ?? text.length;
    if (line !== undefined && (text[at] === ' ' || text[at] === '\t')) {
      line += text.slice(at + 1, end);
    } else {
      if (line?.trim()) take(line);
      line = text.slice(at, end);
    }
    yield;
  }
  if (line?.trim()) take(line);
}

export function unfoldIcsLines(text: string): string[] {
  const lines: string[] = [];
  atOnce(eachIcsLine(text, (line) => lines.push(line)));
  return lines;
}

export function parseContentLine(line: string): ContentLine | undefined {
  const parts = splitContentLine(line);
  if (!parts) return undefined;
  const [name = '', ...rest] = parts.head;
  return { name: name.toUpperCase(), params: rest.length > 0 ? readParams(rest) : noParams, value: parts.value };
}

function readParams(parts: readonly string[]): ContentLine['params'] {
  const params = new Map<string, string>();
  for (const part of parts) {
    const equals = part.indexOf('=');
    if (equals > 0) params.set(part.slice(0, equals).toUpperCase(), part.slice(equals + 1).replace(/^"|"$/g, ''));
  }
  return params;
}

/** The name and the parameters as written, and the value. */
export function splitContentLine(line: string): { head: string[]; value: string } | undefined {
  const head: string[] = [];
  let quoted = false;
  let start = 0;
  for (let at = 0; at < Math.min(line.length, maxHead); at++) {
    const char = line[at];
    if (char === '"') quoted = !quoted;
    if (quoted || (char !== ';' && char !== ':')) continue;
    head.push(line.slice(start, at));
    start = at + 1;
    if (char === ':') return at > 0 ? { head, value: line.slice(start) } : undefined;
  }
  return undefined;
}

export function icsUnescape(value: string): string {
  return value.replace(/\\([nN,;\\])/g, (_, char: string) => (char === 'n' || char === 'N' ? '\n' : char));
}
