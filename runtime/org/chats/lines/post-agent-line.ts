import type { Conversation } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { HandedFile } from '../../../media/blocks/agent-attachments.ts';
import type { Services } from '../../../services.ts';
import { composeLine } from './compose-line.ts';
import { publishLine } from './publish-line.ts';
import { refuseWriter } from './refuse-writer.ts';
import { appendLine } from './send-line.ts';

export interface AgentLine
  extends Pick<Message, 'body'>,
    Partial<Pick<Message, 'state' | 'priority' | 'silent' | 'mentions' | 'taskId' | 'meta'>> {
  /** Files the engine handed over with the line. */
  files?: HandedFile[];
}

/** A line of a running turn. One that is still "streaming" is shown, and delivered once its writer publishes it as final. */
export function postAgentMessage(
  services: Services,
  chat: Conversation,
  agentId: string,
  runId: string | undefined,
  { state = 'final', files, ...fields }: AgentLine,
): Message {
  const members = services.chats.members(chat.id);
  refuseWriter(services, chat.id, { authorId: agentId, authorKind: 'agent' });
  const line = {
    ...composeLine(services, members, { ...fields, conversationId: chat.id, authorId: agentId, runId }),
    state,
  };
  services.db.tx(() => appendLine(services, line));
  publishLine(services, line, { deliver: state === 'final' && line.body.trim() !== '', files });
  return line;
}
