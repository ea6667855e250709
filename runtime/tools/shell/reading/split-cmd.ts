import { Scanner } from './scanner.ts';
import { groupCommands, newWord, type ShellCommand, type ShellWord, type Token } from './shell-word.ts';

/** Like cmd.exe, it puts in the variables first and splits afterwards. */
export function splitCmd(
  text: string,
  variable: (name: string) => string | undefined = () => undefined,
): ShellCommand[] {
  const scanner = new Scanner(text.replace(/%([^%\s]+)%/g, (written, name) => variable(name) ?? written));
  const tokens: Token[] = [];
  while (!scanner.done) {
    if (scanner.skip(/[ \t\r,;=]+/y)) continue;
    if (scanner.skip(/\|\||&&|[\n()&]/y)) tokens.push(';');
    else tokens.push(scanner.skip(/\|/y) ? '|' : readWord(scanner));
  }
  return groupCommands(tokens);
}

function readWord(scanner: Scanner): ShellWord {
  const word = newWord(scanner.at);
  let text = scanner.take(/\\\\\?\\/y) ?? '';
  for (;;) {
    const quoted = scanner.take(/"([^"]*)"?/y);
    const literal = quoted ?? scanner.take(/\^(.?)/sy);
    const piece = literal ?? scanner.take(/[^ \t\r\n,;=()&|"^]+/y);
    if (piece === undefined) break;
    text += piece;
    word.quoted ||= quoted !== undefined;
    word.glob ||= literal === undefined && /[*?]/.test(piece);
  }
  return { ...word, raw: scanner.text.slice(word.start, scanner.at), parts: [{ text, expand: false }] };
}
