/** Never a number or a boolean: "1.10" stays what was written. */
export type YamlValue = string | YamlValue[] | Map<string, YamlValue>;

export const maxYamlDepth = 16;

const escapes: Record<string, string> = { n: '\n', t: '\t' };

export function withoutComment(line: string): string {
  for (const at of unquotedPositions(line)) {
    if (line[at] === '#' && (at === 0 || /\s/.test(line.charAt(at - 1)))) return line.slice(0, at).trimEnd();
  }
  return line;
}

/** A text, or the list that square brackets hold. */
export function readScalar(written: string, depth: number): YamlValue {
  const text = written.trim();
  if (!text.startsWith('[') || !text.endsWith(']')) return unquote(text);
  if (depth >= maxYamlDepth) return [];
  return splitAtCommas(text.slice(1, -1))
    .map((item) => readScalar(item, depth + 1))
    .filter((item) => item !== '');
}

export function unquote(text: string): string {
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
