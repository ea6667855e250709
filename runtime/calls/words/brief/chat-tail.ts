import { systemId } from '../../../../common/ids.ts';
import type { LiveCallState } from '../../../../common/records/call.ts';
import type { Message } from '../../../../common/records/message.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { authorName } from '../../../org/agent-texts/lines/author-name.ts';
import { lineContext } from '../../../org/agent-texts/lines/line-context.ts';
import type { Services } from '../../../services.ts';
import { isCallsChat } from '../../log/call-chat.ts';
import { linesForVoice } from '../realtime-voice.ts';

const readLines = 32;
const shownLines = 16;
const lineChars = 1000;

type Call = Pick<LiveCallState, 'callId' | 'conversationId' | 'startedAt'>;

/** The last lines of a call's chat, each with its author. Of the calls chat, only those of this call. */
export function chatTail(services: Services, { callId, conversationId, startedAt }: Call): string[] {
  const context = lineContext(services);
  const isOfCall = ({ meta, createdAt }: Message) => (meta.call ? meta.call.id === callId : createdAt >= startedAt);
  const lines = linesForVoice(services, conversationId, readLines);
  const shown = isCallsChat(services, conversationId) ? lines.filter(isOfCall) : lines;
  return shown.slice(-shownLines).map((line) => {
    const author = line.authorId === systemId && !line.meta.call ? 'Tamsel' : authorName(context, line);
    return `${author}: ${brief(services.secrets.redact(line.body), lineChars)}`;
  });
}
