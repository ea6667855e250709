import { Scanner } from './scanner.ts';
import { groupCommands, newWord, type ShellCommand, type ShellWord, type Token, wordText } from './shell-word.ts';

interface HereDocument {
  marker?: string;
  stripsTabs: boolean;
}

/** Reads a command text as a POSIX shell will. */
export function splitBash(text: string): ShellCommand[] {
  const scanner = new Scanner(text);
  const tokens: Token[] = [];
  const pending: HereDocument[] = [];
  while (!scanner.done) {
    const start = scanner.at;
    if (scanner.skip(/[ \t\r]+|\\\r?\n|#[^\n]*/y)) continue;
    if (scanner.skip(/\n/y)) {
      tokens.push(';');
      for (const document of pending.splice(0)) skipBody(scanner, document);
    } else if (scanner.skip(/\|\||&&|[;()&]/y)) tokens.push(';');
    else if (scanner.skip(/\|/y)) tokens.push('|');
    else if (scanner.skip(/<<</y))
      tokens.push({ ...newWord(start), raw: '<<<', parts: [{ text: '<<<', expand: false }] });
    else if (scanner.skip(/<</y)) pending.push({ stripsTabs: scanner.skip(/-/y) });
    else {
      const word = readWord(scanner);
      const document = pending.at(-1);
      if (document && document.marker === undefined) document.marker = wordText(word);
      else if (word.parts.length > 0 || word.opaque) tokens.push(word);
    }
  }
  return groupCommands(tokens);
}

function skipBody(scanner: Scanner, { marker, stripsTabs }: HereDocument): void {
  while (!scanner.done) {
    const line = scanner.take(/([^\n]*)\n?/y)?.replace(/\r$/, '') ?? '';
    if ((stripsTabs ? line.replace(/^\t+/, '') : line) === marker) return;
  }
}

function readWord(scanner: Scanner): ShellWord {
  const word = newWord(scanner.at);
  if (scanner.skip(/~(?=$|[\s;/|&)])/y)) word.parts.push({ text: '~', expand: true });
  while (readPart(scanner, word));
  word.raw = scanner.text.slice(word.start, scanner.at);
  return word;
}

function readPart(scanner: Scanner, word: ShellWord): boolean {
  if (scanner.skip(/\\\r?\n/y) || skipSubstitution(scanner, word)) return true;
  if (scanner.skip(/"/y)) return readDoubleQuoted(scanner, word);
  const quoted = scanner.take(/'([^']*)'?/y);
  const literal = quoted ?? scanner.take(/\\(.?)/sy);
  const text = literal ?? scanner.take(/(?:[^ \t\r\n;|&()<\\`'"$]|<(?!<)|\$(?!\())+/y);
  if (text === undefined) return false;
  word.parts.push({ text, expand: literal === undefined });
  word.quoted ||= quoted !== undefined;
  word.glob ||= literal === undefined && /[*?[]/.test(text);
  return true;
}

function readDoubleQuoted(scanner: Scanner, word: ShellWord): true {
  word.quoted = true;
  if (word.parts.length === 0) word.parts.push({ text: '', expand: false });
  while (!scanner.done && !scanner.skip(/"/y)) {
    if (scanner.skip(/\\\n/y) || skipSubstitution(scanner, word)) continue;
    const literal = scanner.take(/\\([$`"\\])/y) ?? scanner.take(/\\/y);
    word.parts.push({ text: literal ?? scanner.take(/(?:[^"\\`$]|\$(?!\())+/y) ?? '', expand: literal === undefined });
  }
  return true;
}

function skipSubstitution(scanner: Scanner, word: ShellWord): boolean {
  if (scanner.skip(/\$\(/y)) scanner.skipToClosing('(');
  else if (!scanner.skip(/`[^`]*`?/y)) return false;
  word.opaque = true;
  return true;
}
