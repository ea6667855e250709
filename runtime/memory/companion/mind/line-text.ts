import { attempt } from '../../../../common/attempt.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import type { Run } from '../../../../common/records/run.ts';
import { capitalized, firstChars, lastChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { fullDateTime } from '../../../../common/time/format-time.ts';
import { chatModelHint } from '../../../models/chat-model-choice.ts';
import { modelName } from '../../../models/tools/set/wish-answer.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { personName } from '../../../visibility/member-names.ts';
import { newestFactsFirst, newSentences } from '../../words/dated-facts.ts';
import { type ChatLine, chatLines, readableLines, withoutPicked, withoutStrangers } from '../chat-lines.ts';
import { headed, paragraphs, shownText } from '../texts.ts';
import { modelRuns } from './agent-brief.ts';
import type { AgentMind } from './agent-mind.ts';
import { hitLines } from './hit-lines.ts';
import type { LookRequest } from './look-request.ts';
import { noteLine } from './note-line.ts';
import { cacheLife, effortKeepsCache } from './prompt-cache.ts';

const lineLimits = { chars: 9000, bodyChars: { person: 4000, other: 1500 }, ownMark: ' (the agent)' };
const wakeHeadings = {
  person: "What wakes the turn – the person's new message:",
  colleague: "What wakes the turn – a colleague's message:",
  task: 'What wakes the turn – its task:',
};

const maxChanges = 12;
const maxWords = 400;

/** The line before a turn, which holds only what the conversation has not been told, and whose words stand in it. */
export async function lineText(services: Services, mind: AgentMind, request: LookRequest, heard = 0) {
  const { clock, secrets } = services;
  const { agent, conversationId, from } = request;
  const now = attempt(() => fullDateTime(clock.now(), personZone(services))) ?? new Date(clock.now()).toISOString();
  const chat = conversationId ? newChatLines(services, mind, conversationId, heard) : undefined;
  const wordsOf = (test: (line: Message) => boolean) =>
    chat?.lines.filter(({ message }) => test(message)).map(({ body }) => body) ?? [];
  const said = secrets.redact(request.said);
  const isAbove = from === 'person' && chat?.text.includes(firstChars(said, 200));
  const around = wordsOf(({ authorId }) => authorId !== agent.id).filter((body) => !said.includes(body));
  const searched = [said, around.join('\n')].map((words) => lastChars(words, 3000));
  const text = paragraphs(
    `— ${now} —`,
    chat?.text,
    `${wakeHeadings[from]} ${isAbove ? '(the line above)' : `[${mind.tell()}] ${shownText(services, said, 4000)}`}`,
    takeChanges(services, mind),
    headed('Not kept of what I gave:', mind.refused.splice(0).join('\n')),
    await hitLines(services, mind, request, searched),
    `${effortLines(services, request)}\nMy answer as one JSON object.`,
  );
  const person = !chat && from === 'person' ? said : wordsOf(isOwnersOwn).join('\n');
  return { source: secrets.redact(text), person, chat: conversationId };
}

function newChatLines(
  services: Services,
  mind: AgentMind,
  chatId: string,
  heard: number,
): { lines: ChatLine[]; text: string } {
  const afterSeq = mind.seen.get(chatId);
  const page = afterSeq === undefined ? { limit: 12 } : { afterSeq, limit: 40 };
  const said = readableLines(services, mind.agentId, chatId, page);
  mind.seen.set(chatId, said.at(-1)?.seq ?? afterSeq ?? 0);
  const messages = withoutStrangers(services, mind.agentId, mind.bound.picked ? said : withoutPicked(said));
  const lines = chatLines(services, mind.agentId, messages, lineLimits).map((line) => ({
    ...line,
    // A note is from lines that were not heard in an earlier conversation, so only these have numbers.
    text: line.message.seq > heard ? `[${mind.tell(line.message.id)}] ${line.text}` : line.text,
  }));

  const title = services.chats.get(chatId)?.title;
  const place = title ? `the chat "${shownText(services, title, 80)}"` : 'its chat';
  const heading =
    afterSeq === undefined
      ? `${capitalized(place)}, its newest lines (oldest first):`
      : `New in ${place} since my last line:`;
  return { lines, text: headed(heading, lines.map(({ text }) => text).join('\n')) || `Nothing new in ${place}.` };
}

/** What the model is told about the effort of the coming turn. */
function effortLines(services: Services, { agent, conversationId, held, beside }: LookRequest): string {
  if (held)
    return "The main AI's coming turn runs at the effort its own request, its task or its fixed setting names – my effort is same.";
  if (beside) return "The main AI's turn has started already – my effort is same, and my pointers reach its next turn.";
  // The coming turn is in the journal already.
  const last = attempt(() => modelRuns(services, agent.id, 50).find(({ status }) => status !== 'running'));
  const context = attempt(() => effortContextLine(services, agent.id, conversationId, last));
  return [context, last && attempt(() => effortCostLine(services, last))].filter(Boolean).join('\n');
}

function effortContextLine(services: Services, agentId: string, chatId?: string, last?: Run): string {
  const picked = chatId && chatModelHint(services, chatId, agentId).effort;
  const wish = picked
    ? `; ${personName(services)} picked effort ${picked} for their newest message – what they want now`
    : '';
  return `The main AI's coming turn: ${last ? `its last turn ran on ${ranOn(services, last)}` : 'no turn yet'}${wish}.`;
}

/** Only while the last turn's cache lives, and another effort would throw it away. */
function effortCostLine(services: Services, last: Run): string {
  const { model = '', startedAt, endedAt = startedAt ?? -Infinity } = last;
  const age = services.clock.now() - endedAt;
  const life = cacheLife(services, model);
  if (effortKeepsCache(services, model) !== false || age > life.ms) return '';
  const minutes = Math.max(0, Math.round(age / minuteMs));
  return `What another effort costs now: the main AI's last turn ran ${minutes} min ago on ${ranOn(services, last)}, and its cache lives ${life.words}. On this engine another effort writes the whole context into the cache again${cachePrices(services, model)}; the same effort reads it from there.`;
}

function ranOn(services: Services, { model, effort }: Run): string {
  return `${modelName(services, model)}${effort ? ` at effort ${effort}` : ''}`;
}

function cachePrices({ catalog }: Services, modelId: string): string {
  const entry = catalog.get(modelId);
  const prior = entry && catalog.priors.priorFor(entry.provider, entry.model);
  const { priceCacheWritePerM: write, priceCachedInputPerM: read } = prior ?? {};
  if (write === undefined || read === undefined) return '';
  const dollars = (price: number) => `$${Math.round(price * 100) / 100}`;
  return ` – ${dollars(write)} per 1M tokens written against ${dollars(read)} read`;
}

/** What memory gained, changed and lost since the last line, with its words: the model goes by what it was shown last. */
function takeChanges(services: Services, mind: AgentMind): string {
  const changes = [...mind.changes].slice(-maxChanges);
  const more = mind.changes.size - changes.length;
  mind.changes.clear();
  const lines = changes.map(([key, number]) => changeLine(services, mind, key, number));
  const rest = more > 0 ? [`(and ${more} more – the word search finds them when they matter)`] : [];
  return headed('Memory changed since my last line:', [...lines, ...rest].join('\n'));
}

function changeLine(services: Services, mind: AgentMind, key: string, number: number): string {
  const { knowledge, secrets } = services;
  const [entry, note] = [mind.entries.get(number), knowledge.get(key)];
  if (!entry || !note) return `forgotten: #${number}`;
  const known = mind.shown.get(number);
  const isLong = note.body.length > maxWords;
  const before = known && isLong && knowledge.history(key).find(({ recordedAt }) => recordedAt === known);
  const fresh = before ? newSentences(before.body, note.body).join(' ') : '';
  mind.show(entry, note.recordedAt);
  const words = shownText(services, newestFactsFirst(fresh || note.body), maxWords);
  return secrets.redact(
    `${known === undefined ? 'written' : 'changed'}: ${noteLine(services, mind.agentId, number, note)} – now says: ${words}`,
  );
}
