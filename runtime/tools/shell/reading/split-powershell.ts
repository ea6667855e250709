import { Scanner } from './scanner.ts';
import { groupCommands, newWord, type ShellCommand, type ShellWord, type Token } from './shell-word.ts';

/** Their script blocks speak of `$_`, which nothing can know before the pipeline runs. */
const takesScriptBlock =
  /^(where-object|where|\?|foreach-object|%|sort-object|sort|select-object|select|group-object|group)$/i;

/** With `keepCall`, an "&" at the start of a command stays as the word of the call operator. */
export function splitPowerShell(text: string, { keepCall = false } = {}): ShellCommand[] {
  const scanner = new Scanner(text);
  const tokens: Token[] = [];
  let first: ShellWord | undefined;
  while (!scanner.done) {
    const start = scanner.at;
    const last = tokens.at(-1);
    first = typeof last === 'object' ? (first ?? last) : undefined;
    if (scanner.skip(/[ \t\r,]+|`\r?\n|<#.*?(?:#>|$)|#[^\n]*/sy)) continue;
    if (scanner.skip(/\{/y)) {
      if (first && takesScriptBlock.test(first.raw)) scanner.skipToClosing('{');
      else tokens.push(';');
    } else if (scanner.skip(/\|\||&&|[\n;()}]/y)) tokens.push(';');
    else if (scanner.skip(/\|/y)) tokens.push('|');
    else if (scanner.skip(/&/y)) {
      tokens.push(keepCall && !first ? { ...newWord(start), raw: '&', parts: [{ text: '&', expand: false }] } : ';');
    } else if (scanner.skip(/@(['"])[ \t]*\r?\n(?:.*?\n)??\1@|@['"][ \t]*\r?\n.*/sy)) {
      tokens.push({ ...newWord(start), raw: text.slice(start, scanner.at), quoted: true, opaque: true });
    } else tokens.push(readWord(scanner));
  }
  return groupCommands(tokens);
}

function readWord(scanner: Scanner): ShellWord {
  const word = newWord(scanner.at);
  while (readPart(scanner, word));
  word.raw = scanner.text.slice(word.start, scanner.at);
  return word;
}

function readPart(scanner: Scanner, word: ShellWord): boolean {
  if (skipSubexpression(scanner, word)) return true;
  if (scanner.skip(/"/y)) return readDoubleQuoted(scanner, word);
  const quoted = scanner.take(/'((?:[^']|'')*)'?/y)?.replaceAll("''", "'");
  const literal = quoted ?? scanner.take(/`(.?)/sy);
  const text = literal ?? scanner.take(/(?:\$\{[^}]{0,200}\}|[^ \t\r\n;|&(){},`'"$]|\$(?!\())+/y);
  if (text === undefined) return false;
  word.parts.push({ text, expand: literal === undefined });
  word.quoted ||= quoted !== undefined;
  word.glob ||= literal === undefined && /[*?]/.test(text);
  return true;
}

function readDoubleQuoted(scanner: Scanner, word: ShellWord): true {
  word.quoted = true;
  while (!scanner.done && !scanner.skip(/"(?!")/y)) {
    if (skipSubexpression(scanner, word)) continue;
    const literal = scanner.take(/`(.?)/sy) ?? scanner.take(/"(")/y);
    word.parts.push({ text: literal ?? scanner.take(/(?:[^"`$]|\$(?!\())+/y) ?? '', expand: literal === undefined });
  }
  return true;
}

function skipSubexpression(scanner: Scanner, word: ShellWord): boolean {
  if (!scanner.skip(/\$\(/y)) return false;
  scanner.skipToClosing('(');
  word.opaque = true;
  return true;
}
