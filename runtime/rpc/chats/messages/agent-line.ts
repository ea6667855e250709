import { blockErrorLines } from '../../../../common/blocks/message/block-error-lines.ts';
import { hasMember } from '../../../../common/chats/members.ts';
import type { SentMessage } from '../../../../common/chats/method-answers.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { readFields } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { type Params, rejectParam } from '../../../../common/fields/params.ts';
import { isGiven } from '../../../../common/json.ts';
import { messageMethods } from '../../../../common/methods/messages.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { nameShownTo } from '../../../media/media-query.ts';
import { sendWithTodos } from '../../../org/chat-blocks/block-todos.ts';
import { unseenText } from '../../../org/chats/archiving.ts';
import { mentionsOf } from '../../../org/chats/lines/line-mentions.ts';
import type { Services } from '../../../services.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { readAttachments, readLineLevel } from './line-params.ts';

const personsOnly = ['model', 'effort', 'pin', 'speech', 'secrets', 'ultra', 'marks'] as const;

const agentLineFields = {
  ...messageMethods['messages.send'].fields,
  body: is.lines(60_000, { allowEmpty: true }),
  mentions: is.memberIds(20).maybe(),
};

/** `messages.send` from an agent's command line: the line is the agent's own. */
export async function postAgentLine(
  services: Services,
  conversationId: string,
  agentId: string,
  sent: Params,
): Promise<SentMessage> {
  if (!isLiveAgentId(services, agentId)) {
    throw new OstrelError('forbidden', 'This agent is archived or gone.', { details: { agentId } });
  }
  refusePersonsOnly(sent, "an agent's");
  const params = readFields(agentLineFields, sent);
  const { body, replyTo } = params;
  if (!body.trim()) rejectParam('body', 'text');
  checkReplyTo(services, conversationId, replyTo);

  // A name is as good as with an "@" in the text.
  const members = services.chats.members(conversationId);
  const whoIs = (named: string) =>
    hasMember(members, named) ? [named] : mentionsOf(services, members, '', `@${named}`);
  const { mentions = [] } = params;
  const unheard = mentions.filter((named) => whoIs(named).length === 0);

  const turns = services.turns.activity();
  const line = sendWithTodos(services, {
    conversationId,
    authorId: agentId,
    body,
    attachments: await readAttachments(services, conversationId, params.attachments, {
      fileOf(fileId) {
        const file = services.files.get(fileId);
        return file && { ...file, name: nameShownTo(services.db, fileId, agentId, conversationId) ?? file.name };
      },
    }),
    mentions: mentions.flatMap(whoIs),
    ...readLineLevel(params),
    replyTo,
    runId: turns.find((turn) => turn.agentId === agentId && !turn.split)?.runId,
  });
  const unseen = unseenText(services, line);
  const repair = [
    ...blockErrorLines(body),
    ...(unseen ? [unseen] : []),
    ...unheard.map((id) => `${capitalized(memberDisplayName(services, id))} is not in this chat, and was not told.`),
  ];
  return repair.length > 0 ? { ...line, repair } : line;
}

/** Of programs. A person's own words are sent all the same, when what they answer was deleted meanwhile. */
export function checkReplyTo({ chats }: Pick<Services, 'chats'>, conversationId: string, replyTo?: string): void {
  if (replyTo && chats.message(replyTo)?.conversationId !== conversationId)
    rejectParam('replyTo', 'a message of this chat');
}

export function refusePersonsOnly(sent: Params, whose: "an agent's" | "a script's"): void {
  const refused = personsOnly.find((key) => isGiven(sent[key]));
  if (refused)
    rejectParam(refused, `no value on ${whose} line (text, attachments, mentions, priority or silent, replyTo)`);
}
