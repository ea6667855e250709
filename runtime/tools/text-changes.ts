// An agent changes a text that others write, too, by naming what it replaces. So whatever it hasn't seen stays as it is.
import { OstrelError } from '../../common/errors.ts';
import type { ReadOf } from '../../common/fields/fields.ts';
import { is } from '../../common/fields/is.ts';
import { editsOf } from '../../common/text/merge-edits.ts';
import { quoted } from '../../common/text/wording.ts';
import type { Services } from '../services.ts';
import { maskText } from './pipeline/masking.ts';

const changeFields = {
  old: is
    .text()
    .maybe()
    .about('The words it replaces, exactly as they stand there, and once. Without it, new is added at the end.'),
  new: is.text().about('"" takes the old words out.'),
};

type TextChange = ReadOf<typeof changeFields>;

export const textChanges = is.list(is.record(changeFields), 40);

/** The text with the changes. Where words are replaced, it is as the agent reads it: whoever writes it puts the masked values back. */
export function withChanges(
  services: Pick<Services, 'secrets'>,
  present: string,
  changes: readonly TextChange[],
  what: string,
): string {
  let text = changes.some(({ old }) => old?.trim()) ? maskText(services, present) : present;
  for (const change of changes) {
    const old = change.old?.replaceAll('\r\n', '\n').trim();
    if (!old) {
      if (repeats(text, change.new))
        throw refused(
          services,
          present,
          `${what} holds most of this already, and new words come at the end. Name what they replace: { old, new }`,
        );
      text = added(text, change.new);
      continue;
    }
    const places = placesOf(text, old);
    const [at] = places;
    if (at === undefined || places.length > 1) {
      throw refused(
        services,
        present,
        `${what} ${at === undefined ? 'does not hold' : 'holds more than once'} ${quoted(old, 200)}`,
      );
    }
    const [before, after] = [text.slice(0, at), text.slice(at + old.length)];
    const news = withoutEndsOf(change.old ?? '', change.new);
    text = before + (news || !isLine(text, old, at) ? news + after : after.slice(1));
  }
  return text;
}

/** The spaces around the old words stay where they are, so the new ones bring none of the same. */
function withoutEndsOf(old: string, text: string): string {
  const [start = '', end = ''] = [/^\s*/, /\s*$/].map((ends) => ends.exec(old.replaceAll('\r\n', '\n'))?.[0]);
  const rest = text.startsWith(start) ? text.slice(start.length) : text;
  return rest.endsWith(end) ? rest.slice(0, rest.length - end.length) : rest;
}

function refused(services: Pick<Services, 'secrets'>, present: string, why: string): OstrelError {
  return new OstrelError('conflict', `Nothing was written: ${why}. It says now:\n\n${maskText(services, present)}`);
}

/** Whether somebody sends a text whole that they have changed. */
function repeats(text: string, more: string): boolean {
  const linesOf = (each: string) => each.split('\n').flatMap((line) => line.replace(/\[[xX]\]/, '[ ]').trim() || []);
  const [lines, news] = [linesOf(text), new Set(linesOf(more))];
  return lines.length > 0 && lines.filter((line) => news.has(line)).length > lines.length / 2;
}

/** A whole line is meant before a part of another one. */
function placesOf(text: string, old: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(old); at >= 0; at = text.indexOf(old, at + 1)) places.push(at);
  const lines = places.filter((at) => isLine(text, old, at));
  return lines.length > 0 ? lines : places;
}

function isLine(text: string, old: string, at: number): boolean {
  return /(^|\n)$/.test(text.slice(0, at)) && /^(\n|$)/.test(text.slice(at + old.length));
}

function added(text: string, more: string): string {
  const isPoint = (line = '') => /^\s*(?:[-*+]|\d+[.)])\s/.test(line);
  const isNext = isPoint(text.trimEnd().split('\n').at(-1)) && isPoint(more);
  return [text.trimEnd(), more.trim()].filter(Boolean).join(isNext ? '\n' : '\n\n');
}

/** Whether a whole text only adds to the one that it replaces. */
export function keepsAll(present: string, text: string): boolean {
  const [before, after] = [present, text].map((each) => each.trimEnd().split(/[ \t]*\n/));
  return editsOf(before ?? [], after ?? []).every(({ from, to }) => from === to);
}
