import { isAgentTextLine } from '../../../../common/chats/line-rules.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Message } from '../../../../common/records/message.ts';
import { absolutizeLinks } from '../../../media/absolutize-links.ts';
import { hasFileRefs } from '../../../media/block-file-refs.ts';
import type { HandedFile } from '../../../media/file-store.ts';
import { ifBuilt } from '../../../not-built.ts';
import type { Services } from '../../../server/services.ts';
import { guarded } from '../../../storage/log/log.ts';
import { unarchiveForLine } from '../archiving.ts';
import { importOutputs } from '../files/import-outputs.ts';

type LineEvent = 'message.created' | 'message.updated';

interface Publishing {
  deliver: boolean;
  /** "message.updated" for a streamed line that has become final. */
  event?: LineEvent;
  files?: HandedFile[];
}

/** For a line just posted or finished: the files an agent names are taken in first, so nobody sees it without them. */
export function publishLine(
  s: Services,
  line: Message,
  { deliver, event = 'message.created', files = [] }: Publishing,
): void {
  const isAnswer = isAgentTextLine(line) && line.state === 'final';
  if (isAnswer) guarded(s.log, 'message paths not made absolute', () => absolutizeMessagePaths(s, line));
  const imports = ifBuilt(s.files) && (files.length > 0 || (isAnswer && hasFileRefs(line.body)));
  if (!imports) {
    publishMessage(s, line, event, deliver);
    return;
  }
  s.db.afterCommit(() => {
    importOutputs(s, line, files)
      .then((imported) => imported && publishMessage(s, imported, event, deliver))
      .catch((error) => s.log.error('agent outputs not published', { messageId: line.id, error: errorText(error) }));
  });
}

/** Announces a stored line and its chat after the commit. A failed delivery never fails the post. */
export function publishMessage(s: Services, line: Message, event: LineEvent, deliver = false): void {
  const fields = { messageId: line.id };
  s.db.afterCommit(() => {
    s.bus.emit(event, line);
    if (deliver) guarded(s.log, 'chat not unarchived', () => unarchiveForLine(s, line), fields);
    const chat = s.chats.summaryIfAny(line.conversationId);
    if (!chat) return;
    s.bus.emit('conversation.upserted', chat);
    if (deliver) guarded(s.log, 'delivery failed', () => s.delivery.onMessage(line, chat), fields);
  });
}

function absolutizeMessagePaths(s: Services, line: Message): void {
  const body = absolutizeLinks(s.paths.workspace, line.body);
  if (body === line.body) return;
  s.chats.messageStore.update({ ...line, body });
  line.body = body;
}
