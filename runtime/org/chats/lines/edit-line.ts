import { summaryLine } from '../../../../common/blocks/answers/answer-text.ts';
import { interrupts } from '../../../../common/chats/line-levels.ts';
import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { marksAfterEdit } from '../../../../common/dictation/spoken-line.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { isPartnersLine, isWords, type Message } from '../../../../common/records/message.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { followRewording } from '../../../tasks/asks/ingest-blocks.ts';
import { rewordAnswer } from '../../../tasks/asks/said-answer.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { messageFileIds, reclaimFiles } from '../files/line-files.ts';
import { agentBody } from './agent-body.ts';
import { mentionsAfterEdit } from './line-mentions.ts';
import { postEditNote } from './post-status-line.ts';
import { publishMessage } from './publish-line.ts';
import { refuseWriter } from './refuse-writer.ts';

export interface Edit {
  /** What a person pasted into it, as `pastedIn` takes it. */
  pasted?: unknown;
  /** Who has put a secret's handle into the author's line. */
  hiddenBy?: string;
}

export function editMessage(
  services: Services,
  line: Message,
  text: string,
  actor: string,
  { pasted, hiddenBy }: Edit = {},
): Message {
  checkEditable(line, actor);
  if (line.authorKind === 'human') refuseWriter(services, line.conversationId, line);
  const body = line.authorKind === 'agent' && isWords(line) ? agentBody(services, line.runId, text) : text;
  if (body === line.body) return line;
  const mentions = mentionsAfterEdit(services, line, body);
  const edited = { ...marksAfterEdit(line, body, pasted), body, mentions, editedAt: services.clock.now() };
  // Changed on a phone, it is what that says.
  if (isPartnersLine(line) && !isPartnerHere(services, actor)) edited.meta = { ...edited.meta, pc: undefined };
  const { answer } = edited.meta;
  if (answer) edited.meta = { ...edited.meta, answer: { ...answer, summary: summaryLine(body) } };
  services.db.tx(() => {
    if (line.authorKind === 'agent') followQuestions(services, line, body);
    services.chats.messageStore.update(edited);
    publishMessage(services, edited, 'message.updated');
    if (answer) rewordAnswer(services, edited, hiddenBy === undefined);
    reclaimFiles(services, () => messageFileIds(line).filter((id) => !messageFileIds(edited).includes(id)));
    if (isPersonTextLine(line) || line.authorKind === 'agent')
      postEditNote(services, line, 'edited', hiddenBy ?? actor);
    services.db.afterCommit(() => services.delivery.namedAnew(edited, line));
  });
  return edited;
}

/** The edit stands, whatever happens here. */
function followQuestions(services: Services, line: Message, body: string): void {
  const follow = () => services.db.tx(() => followRewording(services, line, body));
  guarded(services.log, 'the questions of an edited line were not asked anew', follow, { messageId: line.id });
}

function checkEditable(line: Message, actor: string): void {
  const options = { details: { messageId: line.id } };
  if (actor === humanId && (line.authorId !== humanId || line.kind !== 'text')) {
    throw new OstrelError('forbidden', 'Only your own messages can be edited.', options);
  }
  if (line.authorId !== actor) throw new OstrelError('forbidden', 'Only the author can edit this message.', options);
  if (line.state === 'streaming') throw new OstrelError('conflict', 'This message is still being written.', options);
}

export function demoteMessage(services: Services, line: Message): void {
  if (!interrupts(line)) return;
  const demoted: Message = { ...line, priority: 'normal' };
  services.chats.messageStore.update(demoted);
  publishMessage(services, demoted, 'message.updated');
}
