import { isAgentTextLine } from '../../../../common/chats/line-rules.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Message } from '../../../../common/records/message.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { absolutizeLinks } from '../../../media/absolutize-links.ts';
import { hasFileRefs, hasUnstoredFiles } from '../../../media/block-file-refs.ts';
import type { HandedFile } from '../../../media/blocks/agent-attachments.ts';
import { filesMeant } from '../../../media/files-meant.ts';
import { linkNames } from '../../../media/link-names.ts';
import type { Services } from '../../../services.ts';
import { askedInLine } from '../../../tasks/asks/asked-person.ts';
import { holdsCompany } from '../../../visibility/partner.ts';
import { unarchiveForLine } from '../archiving.ts';
import { importOutputs, noteHandedFiles, tellOfLostFiles } from '../files/import-outputs.ts';

const linesAfterCrash = 50;

type LineEvent = 'message.created' | 'message.updated';

interface Publishing {
  deliver: boolean;
  /** "message.updated" for a streamed line that has become final. */
  event?: LineEvent;
  files?: HandedFile[];
  /** Its agent may know already which files could not be stored. */
  isRepeat?: boolean;
}

/** For a line just posted or finished: the files an agent names are taken in first, so nobody sees it without them. */
export function publishLine(
  services: Services,
  line: Message,
  { deliver, event = 'message.created', files = [], isRepeat }: Publishing,
): void {
  const isAnswer = isAgentTextLine(line) && line.state === 'final';
  if (isAnswer) guarded(services.log, 'message paths not made absolute', () => absolutizeMessagePaths(services, line));
  if (isAnswer) guarded(services.log, 'whom a line asks not noted', () => noteAsked(services, line));
  const imports = files.length > 0 || (isAnswer && hasFileRefs(line.body));
  if (!imports) {
    publishMessage(services, line, event, deliver);
    return;
  }
  noteHandedFiles(services, line.id, files);
  services.db.afterCommit(() => {
    importOutputs(services, line, files, isRepeat)
      .then((imported) => imported && publishMessage(services, imported, event, deliver))
      .catch((error) =>
        services.log.error('agent outputs not published', { messageId: line.id, error: errorText(error) }),
      );
  });
}

/** Takes in the files of the last lines that a crash kept from being stored, or tells their agents which are lost. */
export function storeLastFiles(services: Services): void {
  tellOfLostFiles(services);
  const lines = services.chats.messageStore.newest(linesAfterCrash);
  const since = (lines[0]?.createdAt ?? 0) - 10 * minuteMs;
  for (const line of lines) {
    const isAnswer = isAgentTextLine(line) && line.state === 'final' && line.createdAt >= since;
    if (isAnswer && hasUnstoredFiles(line.body) && !services.pcs.agentElsewhere(line.authorId)) {
      publishLine(services, line, { deliver: false, event: 'message.updated', isRepeat: true });
    }
  }
}

/** Announces a stored line and its chat after the commit. A failed delivery never fails the post. */
export function publishMessage(
  services: Pick<Services, 'clock' | 'log' | 'db' | 'bus' | 'chats' | 'delivery'>,
  line: Message,
  event: LineEvent,
  deliver = false,
): void {
  const fields = { messageId: line.id };
  services.db.afterCommit(() => {
    services.bus.emit(event, line);
    if (deliver) guarded(services.log, 'chat not unarchived', () => unarchiveForLine(services, line), fields);
    const chat = services.chats.summaryIfAny(line.conversationId);
    if (!chat) return;
    services.bus.emit('conversation.upserted', chat);
    if (deliver) guarded(services.log, 'delivery failed', () => services.delivery.onMessage(line, chat), fields);
  });
}

/** Each page knows by it whom the question waits for. */
function noteAsked(services: Services, line: Message): void {
  const people = services.chats.members(line.conversationId).filter(({ kind }) => kind === 'human');
  const asks = people.length > 1 ? askedInLine(services, line) : undefined;
  if (asks === line.meta.asks) return;
  line.meta = { ...line.meta, asks };
  services.chats.messageStore.update(line);
}

function absolutizeMessagePaths(services: Services, line: Message): void {
  const find = filesMeant(services, line.runId);
  const written = absolutizeLinks(find, line.body);
  // Others may not open the company's files, and would learn from a link that there is one of that name.
  const mayOpen = services.chats
    .members(line.conversationId)
    .every(({ kind, memberId }) => kind === 'agent' || holdsCompany(services, memberId));
  const body = mayOpen ? linkNames(find, written) : written;
  if (body === line.body) return;
  services.chats.messageStore.update({ ...line, body });
  line.body = body;
}
