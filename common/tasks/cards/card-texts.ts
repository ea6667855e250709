import { trimmed } from '../../json.ts';
import type { Task } from '../../records/task.ts';
import { oneLine } from '../../text/cut-text.ts';
import { splitWords } from '../../text/fold-text.ts';

/** "Deploy: …", "Anna – …". The colon of "14:30" or "https://" ends no label. */
const leadingLabel = /^[^:–\r\n?]{1,40}(?::(?!\/\/)(?!(?<=\d:)\d)|–(?!(?<=\d–)\d))/;
const sentenceEnd = /[.?!](?=\s|$)/;

/** The reason of a wait as its first sentence and the rest. */
export function splitWaitReason(why: string): { question: string; context: string } {
  const text = why.trim().replace(leadingLabel, '').trim() || why.trim();
  const end = (sentenceEnd.exec(text)?.index ?? text.length) + 1;
  return { question: text.charAt(0).toUpperCase() + text.slice(1, end), context: text.slice(end).trim() };
}

const questionWord =
  /^(?:which|what|who(?:m|se)?|where|when|why|how|welche[mnrs]?|was(?! (?:the|it|this|that|s?he|they|my|your)\b)|we[mnr]|wessen|wo(?:hin|her|für|mit|von|zu)?|wann|warum|wie)\b/i;

/** No "Yes" answers it. In English and German, as the time phrases are. */
export function isOpenQuestion(question: string): boolean {
  return question.trim().endsWith('?') && questionWord.test(question.trim());
}

/** Equal for two reasons that ask the same. */
export function questionKey(why: string): string {
  const { question } = splitWaitReason(why);
  return splitWords(question.toLowerCase().normalize('NFD').replace(/\p{M}/gu, '')).join(' ');
}

export interface Question {
  id: string;
  from: readonly string[];
  question: string;
}

export function questionOf(ask: Task): Question {
  return { id: ask.id, from: [ask.createdBy], question: askQuestion(ask) };
}

/** In full, where the to-do's title holds only its beginning. */
export function askQuestion({ widget = {}, title }: Task): string {
  const own = trimmed(widget.question) || trimmed(widget.title);
  const shown = title.trim();
  if (own || !shown.endsWith('…')) return own || shown;
  const beginning = oneLine(shown.slice(0, -1));
  const texts = [widget.action, widget.label, widget.instructions].map(trimmed);
  return texts.find((text) => text && oneLine(text).startsWith(beginning)) ?? shown;
}

export function askContext({ notes, widget }: Task): string {
  return notes.trim() || trimmed(widget?.why);
}
