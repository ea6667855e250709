import { messageLevel } from '../../../common/chats/line-levels.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { CallerScope, RpcEvent } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { idFromColleague } from '../../visibility/ids-for-colleague.ts';
import { knownMemberName, memberDisplayName } from '../../visibility/member-names.ts';
import { carriesLine } from '../rpc/events/event-filter.ts';

/** Per viewer, so that streams of one viewer still share a frame and its encoding. */
const enriched = new WeakMap<RpcEvent, Map<string, RpcEvent>>();

/** A line event with what a client without records of its own needs to read it: author, chat and level. */
export function withLineFacts(services: Services, scope: CallerScope, frame: RpcEvent): RpcEvent {
  const { event, data } = frame;
  if (!carriesLine(event, data)) return frame;
  const viewer = viewerOf(scope);
  const byViewer = enriched.get(frame) ?? new Map<string, RpcEvent>();
  try {
    const own = byViewer.get(viewer) ?? { event, data: { ...data, ...lineFacts(services, data, viewer) } };
    enriched.set(frame, byViewer.set(viewer, own));
    return own;
  } catch {
    return frame;
  }
}

function viewerOf(scope: CallerScope): string {
  if (scope.kind === 'external') return scope.memberId;
  return scope.kind === 'person' ? scope.personId : humanId;
}

function lineFacts(services: Services, line: Message, viewer: string) {
  // A colleague's line comes in the colleague's own spelling of ids.
  const authorId = isPersonId(viewer) ? idFromColleague(viewer, line.authorId) : line.authorId;
  const name = knownMemberName(services, authorId) ?? memberDisplayName(services, authorId);
  return {
    author: { id: line.authorId, kind: line.authorKind, name },
    chat: { id: line.conversationId, title: chatTitleOf(services, line.conversationId, viewer) },
    level: messageLevel(line),
  };
}
