import { agentLineSilent, isAgentTextLine, isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { agentIdsOf, hasMember } from '../../../../common/chats/members.ts';
import { personLineMeta } from '../../../../common/dictation/spoken-line.ts';
import { humanId, isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { Member } from '../../../../common/records/conversation.ts';
import { type AuthorKind, isWords, type Message } from '../../../../common/records/message.ts';
import { isWindow } from '../../../../common/rpc.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import type { ModelChoice } from '../../../models/chat-model-choice.ts';
import type { Services } from '../../../services.ts';
import { callerScopeNow } from '../../../visibility/caller.ts';
import { colleaguesBehind } from '../../../visibility/colleague-turn.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { pickedHome } from '../../../visibility/words-nearby.ts';
import { agentBody } from './agent-body.ts';
import { mentionsOf } from './line-mentions.ts';
import { messageIdFor } from './message-id.ts';
import type { NewLine } from './send-line.ts';

/** Whom the line goes to and which model answers it, whoever sends it sees to. */
type Composed = Omit<NewLine, keyof ModelChoice | 'deliver'>;

/** The line as it will be stored, but for its sequence number and model hint. */
export function composeLine(services: Services, members: readonly Member[], input: Composed): Message {
  const { conversationId, authorId, authorKind = authorKindOf(authorId), kind = 'text', body = '', ...more } = input;
  const { clientId, attachments = [], priority = 'normal', silent, speech, marks, meta = {}, ...rest } = more;
  const { taskId, runId, replyTo, writtenEarlier, mentions: named = [], ...others } = rest;
  others satisfies NothingElse;
  const createdAt = afterJoinings(members, services.clock.now());
  const given = named.filter((id) => hasMember(members, id));
  // An older app noted the agents alone; and nobody else ever goes by the owner's name.
  const isForPeople = given.some(isPersonId);
  const nameable = writtenEarlier
    ? members.filter(({ memberId, kind }) => memberId === humanId || (kind !== 'agent' && !isForPeople))
    : members;
  const mentions = [...new Set([...given, ...mentionsOf(services, nameable, authorId, body)])];
  const line: Message = {
    id: messageIdFor(conversationId, clientId, createdAt),
    conversationId,
    seq: 0,
    authorId,
    authorKind,
    kind,
    body:
      authorKind === 'agent' && isWords({ kind }) ? agentBody(services, runId, services.secrets.redact(body)) : body,
    attachments,
    mentions,
    priority,
    state: 'final',
    silent: silent ?? !isWords({ kind }),
    meta: authorKind === 'human' ? personLineMeta(meta, speech, body, marks) : { ...meta },
    createdAt,
  };
  const pc = isWrittenHere(services, authorKind, authorId) && services.pcs.self()?.id;
  if (pc) line.meta.pc = pc;
  if (isAgentTextLine(line)) line.silent = agentLineSilent(silent, mentions);
  if (taskId) line.taskId = taskId;
  if (runId) {
    line.runId = runId;
    // Another PC of the company has the line, but not the turn.
    const behind = colleaguesBehind(services, runId);
    if (behind.length > 0) line.meta.behind = behind;
    const toldAtHome = pickedHome(services.runs.get(runId));
    if (toldAtHome) line.meta.toldAtHome = toldAtHome;
  }
  if (replyTo) addReply(line, services.chats.message(replyTo), members);
  return line;
}

/**
 * By an agent at work here, or by this PC's own person in its window. Of anybody else's line it would say that they lead the
 * company.
 */
function isWrittenHere(services: Pick<Services, 'pcs'>, authorKind: AuthorKind, authorId: string): boolean {
  const scope = callerScopeNow();
  const isInWindow = authorId === humanId && scope !== undefined && isWindow(scope);
  return authorKind === 'agent' || isInWindow || isPartnerHere(services, authorId);
}

/**
 * Colleagues and outsiders read from their joining on: after one by a clock that is ahead, they would miss the lines
 * until then. More than a day ahead, it is not followed.
 */
function afterJoinings(members: readonly Member[], now: number): number {
  const joinings = members.filter(({ kind, memberId }) => kind !== 'agent' && memberId !== humanId);
  return Math.max(now, ...joinings.map(({ joinedAt }) => joinedAt).filter((at) => at <= now + dayMs));
}

function authorKindOf(authorId: string): AuthorKind {
  if (isHumanId(authorId)) return 'human';
  return authorId === systemId ? 'system' : 'agent';
}

/** A person's reply that names nobody is meant for the agent it answers. */
function addReply(line: Message, answered: Message | undefined, members: readonly Member[]): void {
  if (answered?.conversationId !== line.conversationId) return;
  line.replyTo = answered.id;
  const unaddressed = isPersonTextLine(line) && !line.silent && line.mentions.length === 0;
  if (unaddressed && agentIdsOf(members).includes(answered.authorId)) line.mentions = [answered.authorId];
}
