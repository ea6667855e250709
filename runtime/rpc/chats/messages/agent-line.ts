import { blockErrorLines } from '../../../../common/blocks/message/block-error-lines.ts';
import type { SentMessage } from '../../../../common/chats/answers.ts';
import { OstrelError } from '../../../../common/errors.ts';
import {
  type Params,
  readOptionalId,
  readOptionalMemberIds,
  readString,
  rejectParam,
} from '../../../../common/fields/params.ts';
import { isGiven } from '../../../../common/json.ts';
import { ingestBlockTodos } from '../../../org/chat-blocks/block-todos.ts';
import { isLiveAgentId } from '../../../org/member-ids.ts';
import type { Services } from '../../../services.ts';
import { readAttachments, readLineLevel } from './line-params.ts';

const personsOnly = ['model', 'effort', 'pin', 'speech', 'secrets', 'ultra', 'marks'];
const maxAgentBody = 60_000;

/** `messages.send` from an agent's command line: the line is the agent's own. */
export function postAgentLine(
  services: Services,
  conversationId: string,
  agentId: string,
  params: Params,
): SentMessage {
  if (!isLiveAgentId(services, agentId)) {
    throw new OstrelError('forbidden', 'This agent is archived or gone.', { details: { agentId } });
  }
  const refused = personsOnly.find((key) => isGiven(params[key]));
  if (refused)
    rejectParam(refused, "no value on an agent's line (text, attachments, mentions, priority or silent, replyTo)");
  const body = readString(params, 'body', { max: maxAgentBody, multiline: true, allowEmpty: true });
  if (!body.trim()) rejectParam('body', 'text');

  const turns = services.dispatcher.activity();
  const line = services.chats.send({
    conversationId,
    authorId: agentId,
    body,
    attachments: readAttachments(services, params),
    mentions: readOptionalMemberIds(params, 'mentions', 20),
    ...readLineLevel(params),
    replyTo: readOptionalId(params, 'replyTo'),
    runId: turns.find((turn) => turn.agentId === agentId && !turn.split)?.runId,
  });
  ingestBlockTodos(services, line);
  const repair = blockErrorLines(body);
  return repair.length > 0 ? { ...line, repair } : line;
}
