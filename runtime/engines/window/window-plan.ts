import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { condensedCost } from './condensed-call.ts';
import { isNativeShellCall, omittedShellCallsNote } from './native-shell-calls.ts';
import { isOutput, itemTokenEstimate, type PlanEntry, type WindowItem } from './window-item.ts';

const finishedWorkReason = 'finished work, kept as a trace';
const condensedPrefix = 'Output set aside when that piece of work was finished.';
const valuesHeading = '\nValues in it: ';
const maxBudget = 2000;
const maxOpening = 200;

const nameChar = String.raw`[\p{L}\p{N}_.\-]`;
const fileEndings = 'json|md|py|ts|js|cjs|mjs|txt|csv|html|ps1|sh|eml|pdf|png|jpg|yaml|yml|toml|xml|log|docx|xlsx';

/** Each begins only at the start of a word, so that a long run of letters is not searched from each of them. */
const valuePattern = new RegExp(
  [
    String.raw`(?:https?|file)://[^\s)\]>"'\x60\\,]+`,
    String.raw`(?<![\w.+\-])[\w.+\-]+@[\w\-]+(?:\.[\w\-]+)+`,
    String.raw`\b[A-Za-z]:(?:\\+${nameChar}+)+`,
    `(?<!${nameChar}|<)(?:[A-Za-z]:|~|${nameChar}+)?(?:/${nameChar}+)+`,
    String.raw`(?<!${nameChar})${nameChar}+\.(?:${fileEndings})\b`,
    String.raw`\b[a-z]{2,}_[a-z0-9]{8,}\b`,
  ].join('|'),
  'gu',
);

interface PlanOptions {
  /** Items that must stay. */
  pinned: ReadonlySet<string>;
  /** The runs whose work is current: the running turn and the one before it. */
  runs: ReadonlySet<string>;
  /** When given, the outputs that are current, in place of those of `runs`. */
  recent?: ReadonlySet<string>;
}

/** Hides the reasoning of finished runs, and condenses their outputs where that saves anything. */
export function windowPlan(items: readonly WindowItem[], { pinned, runs, recent }: PlanOptions): PlanEntry[] {
  return items.flatMap((item): PlanEntry | [] => {
    const { itemId, runId } = item;
    if (!runId || item.state !== 'keep' || item.nested || pinned.has(itemId)) return [];
    const tokens = itemTokenEstimate(item);
    if (item.kind === 'reasoning' && tokens > 0 && !runs.has(runId)) {
      return { itemId, state: 'hidden', saves: tokens, reason: finishedWorkReason };
    }
    if (!isOutput(item) || (recent ? recent.has(itemId) : runs.has(runId))) return [];
    const text = condensedText(item);
    const saves = tokens - condensedCost(item, text);
    return saves > 0 ? { itemId, state: 'condensed', saves, text, reason: finishedWorkReason } : [];
  });
}

function condensedText({ call, text = '', origin }: WindowItem): string {
  if (call && isNativeShellCall(call, origin?.engine)) return omittedShellCallsNote(1);
  return condensedOutput(call?.output ?? text);
}

/** What stays of a finished output: how it began, and the addresses, paths and ids that later work may need. */
export function condensedOutput(text: string): string {
  const budget = Math.min(maxBudget, Math.floor(0.4 * text.length));
  const opening = firstChars(oneLine(text), Math.min(maxOpening, Math.floor(budget / 3)));
  if (!opening) return condensedPrefix;

  const found = (text.match(valuePattern) ?? []).filter((value) => value.length <= maxBudget);
  let list = '';
  for (const value of new Set(found.map((value) => withoutEnd(value, /[.,;:)\]]/)))) {
    if (opening.length + list.length + value.length + 2 <= budget) list += list ? `, ${value}` : value;
  }
  return `${condensedPrefix} It began: ${opening} …${list && valuesHeading + list}`;
}
