import { throwBadRequest } from '../../../../common/errors.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

const keyAndValue = /^("[^"]*"|'[^']*'|[^:]+):(?:\s+(.*))?$/s;
const blockIndicator = /^([|>])([-+]?)\d?$/;
const maxYamlDepth = 16;

const escapes: Record<string, string> = { n: '\n', t: '\t' };

export interface PatternSummary {
  name: string;
  description: string;
  version: string;
  tags: string[];
  optional: boolean;
  roles: number;
}

const limits = { text: 200_000, name: 80, description: 500, version: 32, tags: 12, tag: 40, roles: 30 };

/** A pattern is Markdown: front matter with a name, then one "##" section per role. */
export function checkPattern(text: string): PatternSummary {
  if (text.length > limits.text) throwBadRequest('This pattern is too large.');
  const { header, body } = splitFrontMatter(text);
  const data = readYaml(header);
  const field = (key: string) => textsOf(data.get(key)).join(', ');
  if (!field('name')) throwBadRequest('A pattern starts with front matter that has a name.');
  const roles = body.filter((line) => /^##\s+\S/.test(line)).length;
  if (roles === 0) throwBadRequest('A pattern has at least one "## <agent>" section.');

  const tags = data.get('tags');
  return {
    name: firstChars(field('name'), limits.name),
    description: firstChars(field('description'), limits.description),
    version: firstChars(field('version'), limits.version) || '1',
    tags: textsOf(typeof tags === 'string' ? tags.split(',') : tags)
      .slice(0, limits.tags)
      .map((tag) => firstChars(tag, limits.tag)),
    optional: /^(true|yes|1)$/i.test(field('optional')),
    roles: Math.min(roles, limits.roles),
  };
}

function splitFrontMatter(text: string): { header: string[]; body: string[] } {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  const isRule = (line = '') => /^---[ \t]*$/.test(line);
  const end = isRule(lines[0]) ? lines.findIndex((line, index) => index > 0 && isRule(line)) : -1;
  return end < 0 ? { header: [], body: lines } : { header: lines.slice(1, end), body: lines.slice(end + 1) };
}

function textsOf(value: YamlValue | undefined): string[] {
  return [value].flat().flatMap((item) => (typeof item === 'string' && item.trim()) || []);
}

// The part of YAML that patterns are written in. What does not fit it is skipped, never refused.

interface Line {
  raw: string;
  indent: number;
  content: string;
}

export function readYaml(lines: string[]): Map<string, YamlValue> {
  return new YamlReader(lines).mapping(0, 0);
}

class YamlReader {
  readonly #lines: Line[];
  #at = 0;

  constructor(lines: string[]) {
    this.#lines = lines.map((raw) => ({
      raw,
      indent: raw.length - raw.trimStart().length,
      content: withoutComment(raw.trim()),
    }));
  }

  mapping(indent: number, depth: number, entries = new Map<string, YamlValue>()): Map<string, YamlValue> {
    for (let line = this.#peek(); line && line.indent >= indent; line = this.#peek()) {
      this.#at++;
      const [, key, value = ''] = (line.indent === indent && keyAndValue.exec(line.content)) || [];
      if (key) entries.set(unquote(key.trim()), this.#value(value, indent, depth));
    }
    return entries;
  }

  /** The next line that has content. */
  #peek(): Line | undefined {
    while (this.#lines[this.#at]?.content === '') this.#at++;
    return this.#lines[this.#at];
  }

  #value(written: string, indent: number, depth: number): YamlValue {
    const [, style, ending] = blockIndicator.exec(written) ?? [];
    if (style) return this.#block(indent, style === '>') + (ending === '+' ? '\n' : '');
    if (written) return readScalar(written, depth);
    const next = this.#peek();
    const listBeside = next?.indent === indent && next.content.startsWith('- ');
    return this.#nested(listBeside ? indent - 1 : indent, depth);
  }

  /** What the lines deeper than `indent` hold. */
  #nested(indent: number, depth: number): YamlValue {
    const next = this.#peek();
    if (!next || next.indent <= indent || depth >= maxYamlDepth) return '';
    return isItem(next) ? this.#sequence(next.indent, depth + 1) : this.mapping(next.indent, depth + 1);
  }

  #sequence(indent: number, depth: number): YamlValue[] {
    const items: YamlValue[] = [];
    for (let line = this.#peek(); line?.indent === indent && isItem(line); line = this.#peek()) {
      this.#at++;
      items.push(this.#item(line.content.slice(1).trim(), indent, depth));
    }
    return items;
  }

  #item(written: string, indent: number, depth: number): YamlValue {
    if (!written) return this.#nested(indent, depth);
    const [, key, value = ''] = (!/^["'[]/.test(written) && keyAndValue.exec(written)) || [];
    if (!key) return readScalar(written, depth);
    const entries = new Map([[key.trim(), this.#value(value, indent + '- '.length, depth)]]);
    const next = this.#peek();
    return next && next.indent > indent && !isItem(next) ? this.mapping(next.indent, depth + 1, entries) : entries;
  }

  #block(indent: number, folded: boolean): string {
    const lines: string[] = [];
    let column: number | undefined;
    for (let line = this.#lines[this.#at]; line; line = this.#lines[++this.#at]) {
      const blank = line.raw.trim() === '';
      if (!blank && line.indent <= indent) break;
      if (!blank) column ??= line.indent;
      lines.push(blank ? '' : line.raw.slice(Math.min(column ?? 0, line.indent)));
    }
    while (lines.at(-1) === '') lines.pop();
    const text = lines.join('\n');
    return folded ? text.replace(/(?<=[^\n])\n(?=[^\n])/g, ' ') : text;
  }
}

function isItem({ content }: Line): boolean {
  return content === '-' || content.startsWith('- ');
}

/** Never a number or a boolean: "1.10" stays what was written. */
type YamlValue = string | YamlValue[] | Map<string, YamlValue>;

function withoutComment(line: string): string {
  for (const at of unquotedPositions(line)) {
    if (line[at] === '#' && (at === 0 || /\s/.test(line.charAt(at - 1)))) return line.slice(0, at).trimEnd();
  }
  return line;
}

/** A text, or the list that square brackets hold. */
function readScalar(written: string, depth: number): YamlValue {
  const text = written.trim();
  if (!text.startsWith('[') || !text.endsWith(']')) return unquote(text);
  if (depth >= maxYamlDepth) return [];
  return splitAtCommas(text.slice(1, -1))
    .map((item) => readScalar(item, depth + 1))
    .filter((item) => item !== '');
}

function unquote(text: string): string {
  const inside = text.slice(1, -1);
  if (/^".*"$/s.test(text)) return inside.replace(/\\(["\\nt])/g, (_, sign: string) => escapes[sign] ?? sign);
  return /^'.*'$/s.test(text) ? inside.replaceAll("''", "'") : text;
}

function splitAtCommas(text: string): string[] {
  const commas = [...unquotedPositions(text)].filter((at) => text[at] === ',');
  return [-1, ...commas].map((comma, index) => text.slice(comma + 1, commas[index]));
}

/** A quote mark inside a word, as in "it's", opens nothing. */
function* unquotedPositions(text: string): Generator<number> {
  let quote = '';
  for (let at = 0; at < text.length; at++) {
    const [before, char] = [text.charAt(at - 1), text.charAt(at)];
    if (!quote && /["']/.test(char) && /^[\s:[,{-]?$/.test(before)) quote = char;
    else if (!quote) yield at;
    else if (quote === "'" && text.startsWith("''", at)) at++;
    else if (char === quote && before !== '\\') quote = '';
  }
}
