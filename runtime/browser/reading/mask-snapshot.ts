import { maskedField as mask } from '../../../common/browser/closed-field.ts';
import { tryParseJson } from '../../../common/json.ts';
import { isSecretFieldLabel } from '../../../common/secrets/secret-field-labels.ts';
import { escapeRegExp } from '../../../common/text/escape.ts';

const shortValue = 8;
const leastInWords = 3;
const mostInWords = 40;
const fieldLine = /^\s*[-+−] '?(textbox|combobox|spinbutton|searchbox)\b(?: "((?:[^"\\]|\\.)*)")?/;
const propertyLine = /^\s*[-+−] '?\//;
const textLine = /^(\s*)([-+−]) ('?text: )(.*)$/;

interface Field {
  indent: number;
  secret: boolean;
}

/**
 * Hides what stands in secret fields. A short value may stand in any word, so outside of fields only long ones are
 * replaced. Where not all of them could be read, a field's name tells as well.
 */
export function maskSnapshot(
  snapshot: string,
  { values, isWhole }: { values: readonly string[]; isWhole: boolean },
): string {
  const longOnly = patternOf(values, shortValue);
  const inFields = patternOf(values, leastInWords);
  // The last letter that is left of a secret would be found in any word.
  const whole = new Set(values);
  const isValue = (text: string) => whole.has(unquoted(text.trim()));
  let field: Field | undefined;
  const lines = snapshot.split('\n').map((line) => {
    const [, role, name = ''] = fieldLine.exec(line) ?? [];
    if (role) {
      field = { indent: indentOf(line), secret: !isWhole && role !== 'combobox' && isSecretFieldLabel(name) };
      const shown = hideIn(line, inFields);
      return field.secret || isValue(/\]'?: (.*)$/s.exec(line)?.[1] ?? '') ? hideValue(shown) : shown;
    }
    if (field && propertyLine.test(line)) return hideIn(line, longOnly);
    const [, indent = '', mark = '', lead = '', text = ''] = textLine.exec(line) ?? [];
    const owner = field;
    field = undefined;
    if (!owner || !lead || !belongs(owner, indent.length, mark, text)) return hideIn(line, longOnly);
    field = owner;
    return owner.secret || isValue(text) ? `${indent}${mark} ${lead}${mask}` : hideIn(line, inFields);
  });
  return lines.join('\n');
}

/** Lines of a list of changes stand all at one depth, so there only a text without letters is taken for a value. */
function belongs({ indent }: Field, depth: number, mark: string, text: string): boolean {
  return depth > indent || (mark !== '-' && !/\p{L}/u.test(text));
}

function hideValue(line: string): string {
  return line.replace(/(\](?:'?): ).*$/s, `$1${mask}`);
}

/** A page may have any number of secret fields. */
function patternOf(values: readonly string[], least: number): RegExp | undefined {
  const found = values.filter(({ length }) => length >= least).slice(0, mostInWords);
  const longestFirst = found.sort((a, b) => b.length - a.length);
  return found.length > 0 ? new RegExp(longestFirst.map(escapeRegExp).join('|'), 'g') : undefined;
}

function hideIn(line: string, values: RegExp | undefined): string {
  return values ? line.replace(values, mask) : line;
}

function unquoted(text: string): string {
  return text.startsWith('"') ? String(tryParseJson(text) ?? text) : text;
}

function indentOf(line: string): number {
  return line.length - line.trimStart().length;
}
