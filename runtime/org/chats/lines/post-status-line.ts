import type { LineChange } from '../../../../common/chats/line-rules.ts';
import { agentIdsOf } from '../../../../common/chats/members.ts';
import { systemId } from '../../../../common/ids.ts';
import type { Message, StatusDetails, StatusLine } from '../../../../common/records/message.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { messageIdFor } from './message-id.ts';
import { publishMessage } from './publish-line.ts';
import { appendLine } from './send-line.ts';

type Needs = Pick<Services, 'clock' | 'log' | 'db' | 'bus' | 'chats' | 'delivery'>;

/**
 * Tells the chat's other agents, who may have read the line already, that it changed. Those at work hear it at once. By a
 * `clientId`, several PCs that see the same change make one note of it.
 */
export function postEditNote(
  services: Services,
  line: Message,
  change: LineChange,
  actor: string,
  clientId?: string,
): void {
  // An agent that has left the chat may have the line before it too.
  services.db.afterCommit(() =>
    guarded(services.log, 'changed line not heard', () => services.turns.lineChanged(line, actor)),
  );
  if (!agentIdsOf(services.chats.members(line.conversationId)).some((id) => id !== actor)) return;
  const details = { [change]: line.id, ...(change === 'deleted' && { at: line.createdAt }), seq: line.seq, by: actor };
  const note = systemStatusMessage(
    line.conversationId,
    noteOf(`Message #${line.seq} was ${change}`, details),
    services.clock.now(),
    clientId,
  );
  if (!services.chats.message(note.id)) post(services, note);
}

/** A line of the app's own for who reads the chat here. */
export function postNote(services: Needs, conversationId: string, text: string): void {
  post(services, systemStatusMessage(conversationId, noteOf(text, {}), services.clock.now()));
}

function post(services: Needs, note: Message): void {
  services.db.tx(() => appendLine(services, note));
  publishMessage(services, note, 'message.created');
}

/** Takes the deleted line's place, so that the answers to it still make sense. */
export function insertTombstone(services: Services, { id, conversationId, seq, createdAt }: Message): void {
  const tombstone = {
    ...systemStatusMessage(conversationId, noteOf('Message deleted', { tombstone: id }), createdAt),
    seq,
  };
  services.chats.messageStore.insert(tombstone);
  publishMessage(services, tombstone, 'message.created');
}

function noteOf(text: string, details: StatusDetails): StatusLine {
  return { type: 'note', text, details };
}

function systemStatusMessage(
  conversationId: string,
  status: StatusLine,
  createdAt: number,
  clientId?: string,
): Message {
  return {
    id: messageIdFor(conversationId, clientId, createdAt),
    conversationId,
    seq: 0,
    authorId: systemId,
    authorKind: 'system',
    kind: 'status',
    body: status.text,
    attachments: [],
    mentions: [],
    priority: 'normal',
    state: 'final',
    silent: true,
    meta: { status },
    createdAt,
  };
}
