import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import { escapeRegExp } from '../../../../common/text/escape.ts';
import { parseVoiceAnswer, withoutTags } from '../talker/voice-answer.ts';
import type { NamedAgent } from './verdict-texts.ts';

const summaryChars = 200;

export interface Verdict {
  /** By agent: what the call gave it to do, in a few words or none. */
  acts: Map<string, string>;
  summary?: string;
  /** Without an answer that names an agent, those that have unread lines act. */
  wasRead: boolean;
  silent: boolean;
}

export function readVerdict(answer: string | undefined, agents: readonly NamedAgent[], fallback: readonly string[]) {
  const lines = (answer ?? '').split(/\r?\n/).map(withoutMarks);
  const named = agents.flatMap((agent) => {
    const said = lines.flatMap((line) => verdictOn(line, agent) ?? [])[0];
    return said ? [{ id: agent.id, ...said }] : [];
  });
  const wasRead = named.length > 0;
  const silent = !wasRead && answer !== undefined && parseVoiceAnswer(answer).silent === true;
  const byDefault = wasRead || silent ? [] : fallback;
  const acts = new Map(byDefault.map((id) => [id, '']));
  for (const { id, yes, text } of named) if (yes) acts.set(id, text);
  return { acts, summary: summaryIn(lines), wasRead, silent } satisfies Verdict;
}

/** "- Ben (the books): yes – sends the offer" */
function verdictOn(line: string, { id, name }: NamedAgent): { yes: boolean; text: string } | undefined {
  const names = [name, id].map((one) => escapeRegExp(withoutMarks(one))).join('|');
  const form = new RegExp(
    `^(?:[-–—•\\d.) ]*[-–—•.) ])?(?:${names}) ?(?:\\([^()]*\\) ?)?[:–—-] ?(ja|yes|nein|no)(?![\\p{L}\\p{N}])(.*)$`,
    'iu',
  );
  const [, verdict, rest = ''] = form.exec(line) ?? [];
  if (!verdict) return undefined;
  return { yes: /^(?:ja|yes)$/i.test(verdict), text: withoutTags(rest).replace(/^[\s:,–—-]+/, '') };
}

function summaryIn(lines: readonly string[]): string | undefined {
  const [found] = lines.flatMap((line) => /^[-–— ]*summary ?:(.*)$/i.exec(line)?.[1] ?? []);
  return firstChars(withoutTags(found ?? ''), summaryChars) || undefined;
}

/** Without what Markdown makes a word bold or a name code. */
function withoutMarks(text: string): string {
  return oneLine(text.replace(/[*_`]/g, ''));
}
