import { readSpeechParam } from '../../../../common/dictation/spoken-line.ts';
import { sentOf } from '../../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../../common/fields/params.ts';
import { isId } from '../../../../common/ids.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { refuseArchived } from '../../../org/chats/archiving.ts';
import { ownClientId } from '../../../org/chats/lines/message-id.ts';
import type { NewLine } from '../../../org/chats/lines/send-line.ts';
import type { Services } from '../../../services.ts';
import { type ChatAccess, readsTime } from '../../../visibility/chat-access.ts';
import { colleagueMaySeeFile, fileForColleague } from '../../../visibility/colleague-files.ts';
import { colleagueUploaded } from '../../../visibility/colleague-uploads.ts';
import { idFromColleague } from '../../../visibility/ids-for-colleague.ts';
import { colleagueChatView } from '../../callers/chat-caller.ts';
import { requireColleague } from '../../callers/who-calls.ts';
import type { Handler } from '../../registrar.ts';
import { readAttachments, readLineLevel } from '../messages/line-params.ts';

const lineKeys = [
  'conversationId',
  'body',
  'attachments',
  'mentions',
  'priority',
  'silent',
  'replyTo',
  'clientId',
  'speech',
  'ultra',
  'marks',
];

/** A CEO who only looked on joins the chat with their first line. */
export const postColleagueLine: Handler<'messages.send'> = async (params, context) => {
  const { services } = context;
  const caller = colleagueChatView(services, requireColleague(context));
  rejectUnknownParams(sentOf(params), lineKeys);
  const access = caller.reads(params.conversationId);
  refuseArchived(access.chat);
  const line = await readColleagueLine(services, caller.id, access, params);

  const stored = services.db.tx(() => {
    if (!access.member) services.chats.setMembers(access.chat.id, { add: [caller.id] }, caller.id);
    return services.chats.send(line);
  });
  return caller.message(stored);
};

async function readColleagueLine(
  services: Services,
  personId: string,
  access: ChatAccess,
  params: ParamsOf<'messages.send'>,
): Promise<NewLine> {
  const { chat } = access;
  const { body, speech } = params;
  readSpeechParam(speech);
  const attachments = await readAttachments(services, chat.id, params.attachments, {
    fileOf: (fileId) => attachableFile(services, personId, chat.id, fileId),
  });
  if (!body.trim() && attachments.length === 0) rejectParam('body', 'text or an attachment');
  const answered = params.replyTo === undefined ? undefined : services.chats.message(params.replyTo);
  return {
    conversationId: chat.id,
    authorId: personId,
    body,
    attachments,
    mentions: params.mentions?.map((id) => idFromColleague(personId, id)),
    ...readLineLevel(params),
    replyTo: answered?.conversationId === chat.id && readsTime(access, answered.createdAt) ? answered.id : undefined,
    // Their page names its lines before they are stored.
    clientId: isId(params.clientId, 'msg') ? params.clientId : ownClientId(personId, params.clientId),
    speech,
    marks: params.marks,
    meta: params.ultra ? { ultra: true } : {},
  };
}

/** The right is checked before the store is asked, so that a hidden file is refused like a missing one. */
function attachableFile(
  { db, files }: Services,
  personId: string,
  chatId: string,
  fileId: string,
): StoredFile | undefined {
  const upload = colleagueUploaded(db, personId, fileId, chatId);
  if (!upload && !colleagueMaySeeFile(db, personId, fileId, { ownUploads: false })) {
    rejectParam('attachments', 'files of your own chats');
  }
  const file = files.get(fileId);
  return file && { ...fileForColleague(db, personId, file), ...upload };
}
