// The part of YAML that patterns are written in. What does not fit it is skipped, never refused.
import { maxYamlDepth, readScalar, unquote, withoutComment, type YamlValue } from './yaml-scalars.ts';

interface Line {
  raw: string;
  indent: number;
  content: string;
}

const keyAndValue = /^("[^"]*"|'[^']*'|[^:]+):(?:\s+(.*))?$/s;
const blockIndicator = /^([|>])([-+]?)\d?$/;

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
