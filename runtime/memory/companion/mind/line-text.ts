import { attempt } from '../../../../common/attempt.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import { capitalized, firstChars, lastChars } from '../../../../common/text/cut-text.ts';
import { fullDateTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { ChatLine } from '../chat-lines.ts';
import { chatLines, readableLines, withoutPicked, withoutStrangers } from '../chat-lines.ts';
import { headed, paragraphs, shownText } from '../texts.ts';
import type { AgentMind } from './agent-mind.ts';
import { effortLines } from './effort-lines.ts';
import { hitLines } from './hit-lines.ts';
import type { LookRequest } from './look-request.ts';
import { takeChanges } from './memory-changes.ts';

const lineLimits = { chars: 9000, bodyChars: { person: 4000, other: 1500 }, ownMark: ' (the agent)' };
const wakeHeadings = {
  person: "What wakes the turn – the person's new message:",
  colleague: "What wakes the turn – a colleague's message:",
  task: 'What wakes the turn – its task:',
};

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
