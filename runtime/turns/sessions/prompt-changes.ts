// A context that goes on has read the prompt before, and is told only what has changed in it.

import { attempt } from '../../../common/attempt.ts';
import type { Mode } from '../../../common/records/mode.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { lackedName, withLacked } from '../../prompts/sections/lacked-section.ts';
import { joinSections, type SystemSection } from '../../prompts/sections/prompt.ts';
import { lineChanges } from '../../prompts/texts/line-changes.ts';
import type { Services } from '../../services.ts';
import type { AttemptContext } from './attempt-context.ts';

/** `lacks`: what it said of tools that the agent lacks. */
export type SentSections = Record<string, { hash: string; title: string; lacks?: string }>;

const maxChangeChars = 6000;
/** What the companion pointed at for one turn goes on to hold, though later prompts don't repeat it. */
const lastingSection = 'memory';
const opening =
  "Parts of my standing text changed since this session began. Under each part's name stand its lines as they were (was) and as they read now (now), or, where more changed than reads as lines, the part itself; the new text holds.";

export function promptKeyOf(stableText: string, toolNames: readonly string[]): string {
  return sha256Hex(`${stableText}\0${toolNames.toSorted().join('\n')}`);
}

/** A tool that the context was told to be lacking may lack still, though nothing names it any more. */
export function withToldLacks(
  { services, turn, prompt: { sections } }: Pick<AttemptContext, 'services' | 'turn' | 'prompt'>,
  previous: SentSections | undefined,
): readonly SystemSection[] {
  const told = previous?.[lackedName]?.lacks;
  if (!told) return sections;
  const text = `${told}\n${textsByName(sections)[lackedName]}`;
  return withLacked(sections, text, { services, mode: turn.work.agent.mode, runId: turn.runId });
}

export function volatileChanges(
  sections: readonly SystemSection[],
  previous: SentSections = {},
): { text: string; sections: SentSections } {
  const sent: SentSections = {};
  for (const { name, text, failed } of sections) {
    const title = firstChars(headingOf(text).replace(/\(.*/, '').trim(), 60) || name;
    const lacks = name === lackedName && { lacks: text };
    const entry = failed ? previous[name] : { hash: sha256Hex(text).slice(0, 24), title, ...lacks };
    if (entry) sent[name] = entry;
  }
  const changed = sections.filter(({ name }) => sent[name]?.hash !== previous[name]?.hash);
  const gone = Object.entries(previous).flatMap(([name, { title }]) =>
    sent[name] || name === lastingSection ? [] : title,
  );
  const goneLine = { name: 'gone', text: gone.length > 0 ? `No longer current: ${gone.join(', ')}.` : '' };
  return { text: joinSections([...changed, goneLine]), sections: sent };
}

export function stableChanges(
  sections: readonly SystemSection[],
  previous: Record<string, string>,
): { text: string; stable: Record<string, string> } {
  const stable = textsByName(sections);
  const entries = Object.keys({ ...stable, ...previous }).flatMap((name) => {
    const [was, now] = [previous[name] ?? '', stable[name] ?? ''];
    const lines = was === now ? '' : lineChanges(was, now)?.join('\n');
    if (lines === '') return [];
    const heading = firstChars(headingOf(now || was), 80) || name;
    return `## ${heading}\n${lines && lines.length <= maxChangeChars ? lines : wholePart(name, was, now)}`;
  });
  return { text: entries.length > 0 ? [opening, ...entries].join('\n\n') : '', stable };
}

export function textsByName(sections: readonly SystemSection[]): Record<string, string> {
  return Object.fromEntries(sections.map(({ name, text }) => [name, text]));
}

export function modeChangeNote({ modes }: Services, oldKey: string, mode: Mode): string {
  return `My mode is now ${mode.name || mode.key} (was ${attempt(() => modes.get(oldKey))?.name || oldKey}).`;
}

function wholePart(name: string, was: string, now: string): string {
  if (!now) return 'This part is not in my standing text any more.';
  if (name === 'system-md' && howIWork(was) === howIWork(now)) {
    return 'More of this part changed than reads as lines; it is my SYSTEM.md, and the whole of it as it reads now stands there.';
  }
  return `More of this part changed than reads as lines, so it stands here as it reads now:\n${now}`;
}

function howIWork(text: string): string {
  const start = text.indexOf('# How I work');
  return start < 0 ? '' : (text.slice(start).split(/^## My role/m)[0] ?? '');
}

function headingOf(text: string): string {
  return firstLine(text)
    .replace(/^#+\s*/, '')
    .trim();
}
