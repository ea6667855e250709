import { attempt } from '../../../common/attempt.ts';
import { isByPersonLike, isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { humanId } from '../../../common/ids.ts';
import { isWords, type Message } from '../../../common/records/message.ts';
import { dateAndTime } from '../../../common/time/format-time.ts';
import { boundWords } from '../../models/helper-calls/bound-words.ts';
import type { PageOptions } from '../../org/chats/stores/message-store.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { isStillHeard } from './forgotten-lines.ts';
import { withDots } from './texts.ts';

export interface ChatLine {
  message: Message;
  /** Masked, trimmed and cut. */
  body: string;
  /** With its time and speaker. */
  text: string;
}

interface LineLimits {
  /** Of all lines together. A person's lines are taken even beyond it. */
  chars: number;
  bodyChars?: { person: number; other: number };
  /** Stands behind the agent's own name. */
  ownMark?: string;
}

const excerpts = { recent: { limit: 12, chars: 6000 }, chat: { limit: 60, chars: 12_000 } };

export type ExcerptSize = 'none' | keyof typeof excerpts;

/** Said to the agent by the owner, a colleague or an outside contact. */
export function isPersonLine(line: Message, agentId: string): boolean {
  return line.authorId !== agentId && (line.kind === 'text' || line.kind === 'answer') && isByPersonLike(line);
}

function speakerName(services: Services, { authorId }: Message): string {
  const lookUp = () => services.agents.get(authorId)?.name ?? services.people.nameOf(authorId) ?? 'Contact';
  return (authorId !== humanId && attempt(lookUp)) || 'The person';
}

/** The finished lines of a chat, and none of a chat that the agent is not in. */
export function readableLines({ chats }: Services, agentId: string, chatId: string, page: PageOptions): Message[] {
  return chats.isMember(chatId, agentId)
    ? chats.messages(chatId, page).filter(({ state }) => state !== 'streaming')
    : [];
}

/** Without what a model was picked for, and what it answered: that is for no other model's eyes. */
export function withoutPicked(lines: Message[]): Message[] {
  let isPicked = false;
  return lines.filter((line) => {
    if (isPersonTextLine(line)) {
      const { modelHint = {} } = line.meta;
      const hints = [modelHint, ...Object.values(modelHint.others ?? {})];
      isPicked = hints.some(({ modelId = 'auto', free }) => modelId !== 'auto' && !free);
    }
    return !isPicked;
  });
}

/** What a stranger says in a chat is no reason to note anything for the company. */
export function withoutStrangers(services: Services, agentId: string, lines: Message[]): Message[] {
  return lines.filter(
    (line) => !line.meta.passedOn && !speakersOf(services, agentId, [line]).colleagues.some(isOutsider),
  );
}

/** As many of the newest as fit, oldest first, of those that were not forgotten. */
export function chatLines(services: Services, agentId: string, messages: Message[], limits: LineLimits): ChatLine[] {
  const lines: ChatLine[] = [];
  let total = 0;
  const zone = personZone(services);
  for (const message of messages.filter(isStillHeard(services, agentId)).toReversed()) {
    const byPerson = isPersonLine(message, agentId);
    const whole = isWords(message) ? services.secrets.redact(message.body).trim() : '';
    const body = withDots(whole, limits.bodyChars?.[byPerson ? 'person' : 'other'] ?? Infinity);
    const mark = message.authorId === agentId ? (limits.ownMark ?? '') : '';
    const text = `${dateAndTime(message.createdAt, zone)}, ${speakerName(services, message)}${mark}: ${body}`;
    if (!body || (lines.length > 0 && !byPerson && total + text.length > limits.chars)) continue;
    total += text.length;
    lines.unshift({ message, body, text });
  }
  return lines;
}

/** What goes along with an agent's question. */
export function chatExcerpt(
  services: Services,
  agentId: string,
  chatId?: string,
  size: ExcerptSize = 'recent',
): string {
  if (size === 'none' || !chatId) return '';
  const { limit, chars } = excerpts[size];
  const said = readableLines(services, agentId, chatId, { limit });
  const mayRead = boundWords(services, agentId).picked ? said : withoutPicked(said);
  const lines = chatLines(services, agentId, mayRead, { chars });
  return lines.map(({ text }) => text).join('\n');
}
