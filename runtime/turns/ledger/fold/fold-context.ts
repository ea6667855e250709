import { humanId } from '../../../../common/ids.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { unpartedSign } from '../../../../common/text/unparted-sign.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { tokensForChars } from '../../../engines/shared/tokens-for-chars.ts';
import { type ContextItem, currentCost } from '../context-item.ts';
import { maxCondensedChars } from '../item-marks.ts';
import { withArguments } from '../original.ts';
import type { FoldView } from './fold-view.ts';
import { FoldReport, type HidePick, hideItems } from './hide-items.ts';

const maxShare = 0.6;
const stemLength = 5;
const minLongWords = 5;

const numberPattern = /\d+(?:[.,:'’]\d+)+|\d{2,}/g;
const valuePattern = new RegExp(
  [
    String.raw`https?://[^\s)\]>"]+`,
    String.raw`\b[A-Za-z]:\\[^\s"]*`,
    String.raw`(?<![\p{L}\p{N}/.])(?:/[\p{L}\p{N}_.\-]+){2,}`,
    String.raw`\b[a-z]{2,}_[a-z0-9]{6,}\b`,
    numberPattern.source,
  ].join('|'),
  'gu',
);
/** Letters of scripts that part their words. */
const longWord = new RegExp(String.raw`(?:(?!${unpartedSign})\p{L}){5,}`, 'gu');

export const maxHandoverChars = 12_000;
const partChars = 4000;
const maxParts = 8;
const restNoteChars = 30;

interface FoldRequest extends HidePick {
  condense?: readonly { id: string; text: string }[];
  handover?: string;
}

/** The agent's own fold. Refusals are part of the answer. */
export function foldContext(view: FoldView, runId: string, { condense = [], handover, ...pick }: FoldRequest): string {
  const report = new FoldReport();
  const { said, refused } = report;
  hideItems(view, pick, report);

  const condensed: string[] = [];
  for (const { id, text } of condense) {
    const item = view.resolve(id);
    const problem = typeof item === 'string' ? item : condenseItem(view, item, text.trim(), report);
    if (problem) refused.push(`${id} (${problem})`);
    else if (typeof item !== 'string') condensed.push(item.itemId);
  }
  if (condensed.length > 0) said.push(`condensed: ${condensed.join(', ')}`);

  const checkpoints = handover?.trim() ? writeHandover(view, runId, handover) : [];
  if (checkpoints.length > 0) said.push(`hand-over: ${checkpoints.join(', ')} (kept whole)`);
  if (refused.length > 0) said.push(`left as they are: ${refused.join('; ')}`);
  if (said.length === 0) return 'context.fold needs hide, hideBefore, condense or handover.';

  if (report.savedTokens > 0) {
    said.push(
      `About ${report.savedTokens} tokens less in my context from my next turn on; context.restore brings any of them back.`,
    );
  }
  const big = view.biggest().map(({ itemId, tokens }) => `${itemId} ${tokens}t`);
  return [...said, big.length > 0 ? `Still big: ${big.join(', ')}.` : 'Nothing big is left in full.'].join('\n');
}

/** Gives the problem, if there is one. */
function condenseItem(view: FoldView, item: ContextItem, short: string, report: FoldReport): string | undefined {
  const { ledger, secrets } = view.services;
  const original = ledger.original(view.agentId, view.thread, item.itemId);
  const problem =
    view.foldBlocker(item) ??
    original?.withheld ??
    (!original || original.pruned ? 'its original is gone' : condenseProblem(withArguments(original), short));
  if (problem) return problem;

  const line = view.lineOf(item);
  const isPersons = line?.authorId === humanId && line.authorKind === 'human';
  const condensed = `${isPersons ? "Keywords (not the person's words): " : ''}${secrets.redact(short)}`;
  view.mark([{ itemId: item.itemId, state: 'condensed', condensed }]);
  report.savedTokens += currentCost(item) - tokensForChars(condensed.length);
  return undefined;
}

/** Why a short text may not stand in the original's place. */
export function condenseProblem(original: string, short: string): string | undefined {
  if (!short) return 'it is empty';
  if (short.length > maxCondensedChars) return 'it is longer than 4000 characters';
  if (short.length > maxShare * original.length) return 'it saves too little';
  const values = newValuesIn(original, short);
  if (values.length > 0) return `it names values the original lacks: ${values.slice(0, 3).join(', ')}`;
  const lower = original.toLowerCase();
  const words = [...new Set(short.toLowerCase().match(longWord))];
  const known = words.filter((word) => lower.includes(word.slice(0, stemLength)));
  if (words.length < minLongWords || 2 * known.length >= words.length) return undefined;
  return 'it is about something else: most of its words are not in the original';
}

/** The addresses, paths, ids and numbers that the short text has made up. */
function newValuesIn(original: string, short: string): string[] {
  const digitsOf = (number: string) => number.replace(/[.,'’ ]/g, '');
  const plain = (text: string) => text.toLowerCase().replace(/[\\/]+/g, '/');
  const numbers = new Set(original.match(numberPattern)?.map(digitsOf));
  const text = plain(original);
  const values = new Set(short.match(valuePattern)?.map((value) => withoutEnd(value, /[.,;:'’)]/)));
  return [...values].filter((value) => !numbers.has(digitsOf(value)) && !text.includes(plain(value)));
}

/** Gives the ids of the checkpoints that hold it. */
function writeHandover({ services, agentId, thread }: FoldView, runId: string, given: string): string[] {
  const { db, runs, ledger, secrets } = services;
  const parts = partsOf(secrets.redact(given.trim()));
  return db.tx(() => {
    for (const [index, text] of parts.entries()) {
      const place = parts.length > 1 && { part: index + 1, parts: parts.length };
      runs.item(runId, { kind: 'note', name: 'Hand-over', data: { checkpoint: true, text, ...place } });
    }
    return ledger.handover(agentId, thread, runId);
  });
}

/** Masking can make a text longer than the tool allows. */
function partsOf(text: string): string[] {
  const parts: string[] = [];
  for (let rest = text; rest; ) {
    const isCut = parts.length === maxParts - 1 && rest.length > partChars;
    const part = firstChars(rest, isCut ? partChars - restNoteChars : partChars);
    rest = rest.slice(part.length);
    if (isCut) return [...parts, `${part}… [${rest.length} more chars]`];
    parts.push(part);
  }
  return parts;
}
