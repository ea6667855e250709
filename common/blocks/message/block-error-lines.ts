import { cutText } from '../../text/cut-text.ts';
import { ordinal } from '../../text/ordinal.ts';
import type { UiBlock } from '../block.ts';
import { closingQuotes } from '../json/dialect.ts';
import { warningText } from '../normalize/normalize-block.ts';
import { amountProblem } from '../values/amounts.ts';
import { unclearProblem } from '../values/numbers.ts';
import { chartTable } from './block-words.ts';
import { splitMessageParts } from './split-message-parts.ts';

const labelKeys = ['id', 'question', 'title'];
const maxLabelChars = 60;

/**
 * What an agent is told about the asks of its text that failed, about numbers that its reader may take for others, and about
 * what its blocks leave out.
 */
export function blockErrorLines(text: string): string[] {
  return splitMessageParts(text).flatMap((part) => {
    if (part.kind !== 'ui') return [];
    const { result, index } = part;
    if (result.ok) {
      const { id, title, type } = result.block;
      const problem = numberProblem(result.block);
      if (problem) return errorLine(id ?? title, index, type, problem);
      const left = warningText(result.warnings);
      return left ? `[ui-note block ${blockPlace(id ?? title, index, type)}: ${left}]` : [];
    }
    const { source = '', type = 'ask', error, ask } = result;
    return ask ? errorLine(blockLabelFromSource(source), index, type, error) : [];
  });
}

function numberProblem(block: UiBlock): string | undefined {
  if (block.type === 'approve') return amountProblem(block.amount);
  if (block.type === 'chart') return unclearProblem(chartTable(block).unclear);
  if (block.type !== 'tabs') return undefined;
  return block.tabs.flatMap(({ blocks }) => blocks.flatMap((one) => numberProblem(one) ?? []))[0];
}

function errorLine(label: string | undefined, index: number, type: string, error: string): string {
  return `[ui-error block ${blockPlace(label, index, type)}: ${error}] I send that block again, fixed.`;
}

function blockPlace(label: string | undefined, index: number, type: string): string {
  const place = `${ordinal(index + 1)} block`;
  return label ? `"${cutText(label, maxLabelChars)}" (${place})` : `(${place}, ${type})`;
}

/** Finds a name for a block in a text that may not be readable as JSON. */
function blockLabelFromSource(source: string): string | undefined {
  return labelKeys.map((key) => quotedValue(source, key)).find(Boolean);
}

function quotedValue(source: string, key: string): string | undefined {
  const entry = new RegExp(String.raw`(?<![\w-])${key}["'“”’]?\s*[:=]\s*(["'“”„‘])(.{1,80})`);
  const [, quote = '', rest = ''] = entry.exec(source) ?? [];
  return rest.split(new RegExp(`[${closingQuotes.get(quote) ?? '’'}]`))[0]?.trim();
}
