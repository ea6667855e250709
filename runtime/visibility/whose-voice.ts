import { externalSafeName } from '../../common/chats/external-ids.ts';
import { systemId } from '../../common/ids.ts';
import type { Message } from '../../common/records/message.ts';
import { ownersAnswers, type WhoseWords, wordsFor } from './whose-words.ts';

/** "person-mic" and "person" are the person; "caller:<name>" and "app:<name>" come through the Audio Port. */
export type SpeechSource = 'person-mic' | 'person' | `caller:${string}` | `app:${string}`;

/** Of somebody whose sound a program brings. */
export type StrangersSource = Exclude<SpeechSource, 'person-mic' | 'person'>;

export function isPersonSource(source: SpeechSource): source is 'person-mic' | 'person' {
  return source === 'person-mic' || source === 'person';
}

/** How a caller or an app is called. */
export function sourceName(source: SpeechSource): string {
  return source.replace(/^[^:]*:/, '');
}

/** What the owner answers when they speak into a call now. */
export interface Answering {
  /** The lines of turns for others. */
  answers(): string[];
}

/** Of whoever sits before a voice, from the moment they sit there: their words are written down later, or never. */
export function wordsOfSource(source: SpeechSource, call: Answering): WhoseWords {
  return isPersonSource(source) ? ownersAnswers(call.answers()) : wordsOfStranger(sourceName(source));
}

/** Somebody whom nobody here knows but by the name that they go by in the call. */
export function wordsOfStranger(name: string): WhoseWords {
  return wordsFor([idOfStranger(name)]);
}

/** Who spoke a line that the call's voice wrote down, in the name of nobody here. */
export function strangerOfLine({ authorId, meta: { call } }: Pick<Message, 'authorId' | 'meta'>): string | undefined {
  const [, name] = (authorId === systemId && /^(?:caller|app):(.*)$/s.exec(call?.participant ?? '')) || [];
  return name === undefined ? undefined : idOfStranger(name);
}

function idOfStranger(name: string): string {
  return `ext:call:${externalSafeName(name, 'caller')}`;
}
