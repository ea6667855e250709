import { isHumanId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
import { belongToTurn, type Speakers } from '../../turns/input/speakers.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isPersonSource, wordsOfSource } from '../../visibility/whose-voice.ts';
import {
  answersIn,
  colleaguesIn,
  joinedWords,
  nobodysWords,
  ownersAnswers,
  type WhoseWords,
} from '../../visibility/whose-words.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import type { CallAtWork } from './call-at-work.ts';

/** Whose lines the agents follow. */
const saysToAgents: Readonly<Record<LineInCall['who'], boolean>> = {
  person: true,
  caller: true,
  app: true,
  agent: false,
  voice: false,
};

export function isSaidToAgents({ who }: Pick<LineInCall, 'who'>): boolean {
  return saysToAgents[who];
}

/**
 * Whoever spoke last is whose word the agents follow. What was said before is read along, and orders nothing. Before
 * anybody's words are there, it is whoever speaks into the call's voices.
 */
export function wordsInCall(call: Pick<CallAtWork, 'lines' | 'seats' | 'answers'>): WhoseWords {
  const [first = nobodysWords, ...more] = [...call.seats.values()].map((source) => wordsOfSource(source, call));
  return call.lines.findLast(isSaidToAgents)?.whose ?? joinedWords(first, ...more);
}

/** What the owner answered in these lines goes along, whoever spoke last. */
export function withAnswers(words: WhoseWords, lines: readonly LineInCall[]): WhoseWords {
  const answers = lines.flatMap(({ whose }) => answersIn(whose));
  return answers.length > 0 ? joinedWords(words, ownersAnswers(answers)) : words;
}

/** For what the agents do after it: anybody who spoke or was on the line may have asked for any of it. */
export function wordsAfterCall(call: CallAtWork): WhoseWords {
  const said = call.lines.filter(isSaidToAgents).map(({ whose }) => whose);
  const strangers = [...call.strangers].map((source) => wordsOfSource(source, call));
  return joinedWords(wordsInCall(call), ...said, ...strangers);
}

/** A caller or an app hears what is said, whether or not they have spoken. */
export function isOutsideOnLine({ lines, seats }: Pick<CallAtWork, 'lines' | 'seats'>): boolean {
  const { who = 'person' } = lines.findLast(isSaidToAgents) ?? {};
  return who !== 'person' || [...seats.values()].some((source) => !isPersonSource(source));
}

/** Nobody's, when the lines are the agents' own. */
export function speakersOfLines(lines: readonly LineInCall[]): Speakers {
  const line = lines.findLast(isSaidToAgents);
  return line ? speakersOfWords(line.whose) : { person: false, colleagues: [] };
}

export function speakersOfWords(words: WhoseWords): Speakers {
  return { person: words.some(({ id }) => isHumanId(id)), colleagues: colleaguesIn(words) };
}

/** Whether a turn may learn of the call: one for colleagues only of calls in chats that they read. */
export function mayFollowCall(services: Services, { runId, work }: Turn, chatId: string): boolean {
  const view = colleagueView(services, runId);
  return !view || work.conversationId === chatId || view.readsFrom(chatId) !== undefined;
}

/** Whether their words may enter the running turn. */
export function mayEnterTurn(services: Services, turn: Turn, chatId: string, speakers: Speakers): boolean {
  return mayFollowCall(services, turn, chatId) && belongToTurn(services, turn.runId, speakers);
}
