import { callParticipants } from '../../../common/calls/call-participants.ts';
import { messageLevel, storedLevel } from '../../../common/chats/line-levels.ts';
import { maxAttachments, maxBodyLength } from '../../../common/chats/line-limits.ts';
import { hasMember } from '../../../common/chats/members.ts';
import { boolToInt, eachField, jsonList, orNull, toJson } from '../../../common/columns.ts';
import { marksAfterEdit, personLineMeta } from '../../../common/dictation/spoken-line.ts';
import { isFileId, isId } from '../../../common/ids.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { MetaWith } from '../../../common/records/line-columns.ts';
import {
  type Attachment,
  attachmentOf,
  type Message,
  type MessageMeta,
  messageFromRow,
} from '../../../common/records/message.ts';
import { mentionsAfterEdit } from '../../org/chats/lines/line-mentions.ts';
import type { TaskRoomNeeds } from '../../org/task-rooms/task-room.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { type ChatAccess, colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { colleagueMaySeeFile, fileForColleague } from '../../visibility/colleague-files.ts';
import { idFromColleague } from '../../visibility/ids-for-colleague.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { chatMissing } from '../kinds/tables/require-chat.ts';
import { heldLine } from './company-agent-held.ts';
import { madeAt } from './linked-times.ts';
import { FileUnproven } from './proven-files.ts';
import type { MemberReader } from './record-for-member.ts';

const maxFileName = 200;
/** An agent's answer has no other bound than its model's. */
const maxAnswerLength = 1_000_000;

/**
 * A line that a member's PC wrote, as it may stand here: what that member could post or edit on the page. An agent that
 * runs on their PC speaks for them. Nothing for any other line.
 */
export function takenLine(
  services: TaskRoomNeeds & Pick<Services, 'pcs' | 'files' | 'calls' | 'devices' | 'kv' | 'numbers' | 'settings'>,
  id: string,
  state: JsonObject,
  reader: MemberReader,
): JsonObject | undefined {
  const { chats, db } = services;
  const { personId } = reader;
  const given = messageFromRow({ ...state, id });
  const { conversationId: chatId, body } = given;
  const authorId = idFromColleague(personId, given.authorId);
  const isPersons = authorId === personId;
  const isHeld = given.kind === 'status' && !isPersons;
  if ((given.kind !== 'text' && !isHeld) || given.state !== 'final') return undefined;
  if (body.length > (isPersons ? maxBodyLength : maxAnswerLength)) return undefined;
  if (!isPersons && !runsThere(services, authorId, reader)) return undefined;

  // What is said about a task opens its room, as on the page.
  if (!chats.get(chatId) && colleagueCanSeeTask(db, personId, { id: chatId }))
    ensureTaskRoom(services, chatId, personId);
  const access = colleagueChatAccess(db, personId, chatId);
  if (!access && !chats.get(chatId)) throw chatMissing(chatId);
  const members = chats.members(chatId);
  // The owner may have archived the chat: the member's PC knows nothing of that, and the line would be lost.
  if (!access?.member || !hasMember(members, authorId)) return undefined;

  if (isHeld)
    return isLineId(id, authorId) ? heldLine(services, idApart(id, authorId), given, reader.deviceId) : undefined;
  const known = chats.message(id);
  if (known && known.authorId !== authorId) return takenLine(services, idApart(id, authorId), state, reader);
  if (known) {
    const isTheirs = known.authorId === authorId && known.conversationId === chatId && known.kind === 'text';
    const { pc, ...meta } = marksAfterEdit(known, body).meta;
    // As they stand here, but for what has changed with the words.
    const { marks, call } = meta;
    // Whatever their PC says: those who have read it see that it was changed.
    const { createdAt, editedAt = createdAt } = known;
    const changedAt = Math.max(madeAt(services, reader.deviceId, given.editedAt), editedAt);
    const edited_at = body === known.body ? orNull(known.editedAt) : changedAt;
    // The line may be from when they led the company: what their PC makes of it now is a member's word.
    const mark = isPersons && body !== known.body ? {} : { pc };
    return isTheirs
      ? {
          id,
          body,
          mentions: toJson(mentionsAfterEdit(services, known, body)),
          meta: toJson({ ...meta, marks, call, ...mark } satisfies LaterMeta),
          edited_at,
        }
      : undefined;
  }
  const attachments = jsonList(state.attachments).slice(0, maxAttachments);
  const attached = attachments.flatMap((entry) => attachedFile(services, personId, asObject(entry)) ?? []);
  if (!isLineId(id, authorId) || attached.length < attachments.length || !(body.trim() || attached.length > 0))
    return undefined;
  const lineHere = (lineId?: string) => visibleLine(services, access, lineId);
  const call = isPersons ? callSaidIn(services, given, reader) : undefined;
  const writtenAt = madeAt(services, reader.deviceId, given.createdAt);
  // Silent for those over there alone: the call's voice answers it here.
  const isSilent = given.silent && (call !== undefined || !given.meta.call?.relay);
  const { priority, silent } = storedLevel(isSilent ? 'silent' : messageLevel({ priority: given.priority }));
  return {
    id,
    conversation_id: chatId,
    author_id: authorId,
    author_kind: isPersons ? 'human' : 'agent',
    kind: 'text',
    body,
    attachments: toJson(attached),
    mentions: toJson(given.mentions.map((it) => idFromColleague(personId, it)).filter((it) => hasMember(members, it))),
    priority,
    reply_to: orNull(lineHere(given.replyTo)),
    state: 'final',
    silent: boolToInt(silent),
    meta: toJson(
      isPersons
        ? personMeta(given, call)
        : ({
            behind: [personId],
            readThere: readThereOf(services, access, given),
            pc: reader.deviceId,
          } satisfies TakenMeta<'agent'>),
    ),
    created_at: readsTime(access, writtenAt) ? writtenAt : services.clock.now(),
  };
}

/** All that may come along with such a line. */
type TakenMeta<Author extends 'person' | 'agent'> = {
  [Key in MetaWith<{ fromMember: { by: Author } }>]: MessageMeta[Key];
} & MessageMeta;

/** What may still change there, once the line stands here. */
type LaterMeta = { [Key in MetaWith<{ fromMember: { later: true } }>]: MessageMeta[Key] };

/** Of two lines with one id, that of the later author goes by this one on every PC. */
export function idApart(lineId: string, authorId: string): string {
  return `${lineId}~${authorId}`;
}

function isLineId(id: string, authorId: string): boolean {
  const [first = ''] = id.split('~');
  return isId(first, 'msg') && (id === first || id === idApart(first, authorId));
}

function runsThere({ agents }: Pick<Services, 'agents'>, agentId: string, { deviceId }: MemberReader): boolean {
  const agent = agents.get(agentId);
  return agent?.deviceId === deviceId && agent.archivedAt === undefined;
}

/** One that nobody has here is their own. */
function attachedFile(
  { db, files }: Pick<Services, 'db' | 'files'>,
  personId: string,
  given: JsonObject,
): Attachment | undefined {
  const fileId = asText(given.fileId);
  const file = files.get(fileId);
  if (file) {
    if (!colleagueMaySeeFile(db, personId, fileId)) throw new FileUnproven(fileId);
    return attachmentOf(fileForColleague(db, personId, file));
  }
  if (!isFileId(fileId)) return undefined;
  const [name, mime] = [given.name, given.mime].map((text) => asText(text).slice(0, maxFileName));
  return eachField({
    fileId,
    name: name || 'file',
    mime: mime || 'application/octet-stream',
    size: asNumber(given.size) ?? 0,
    width: asNumber(given.width),
    height: asNumber(given.height),
    durationMs: asNumber(given.durationMs),
    original: undefined,
  });
}

/** A line that another one names, if it stands in the same chat and that member sees it. */
function visibleLine(
  { chats }: Pick<Services, 'chats'>,
  access: ChatAccess,
  id: string | undefined,
): string | undefined {
  const line = id === undefined ? undefined : chats.message(id);
  return line?.conversationId === access.chat.id && readsTime(access, line.createdAt) ? line.id : undefined;
}

/** Another PC of the company may have the line already, of which this one has yet to hear. */
function readThereOf(
  services: Pick<Services, 'chats'>,
  access: ChatAccess,
  { meta: { readThere: id } }: Message,
): string | undefined {
  return isId(id, 'msg') && !services.chats.message(id) ? id : visibleLine(services, access, id);
}

/** The call of this company in which the member said it, on a device of that PC. */
function callSaidIn(
  { calls, pcs }: Pick<Services, 'pcs' | 'calls'>,
  { conversationId, meta }: Message,
  { deviceId }: MemberReader,
): MessageMeta['call'] {
  const { id = '', participant, to } = meta.call ?? {};
  const record = calls.log.record(conversationId, id);
  const devices = record ? callParticipants(record) : [];
  const device = devices.find((one) => one.pc === deviceId && one.participant === participant);
  const isOurs = typeof to === 'string' && (pcs.isThisPc(to) || pcs.isOwnPc(to));
  return device && { id, participant, name: device.name, relay: true, ...(isOurs && { to }) };
}

function personMeta({ body, meta }: Message, call: MessageMeta['call']): TakenMeta<'person'> {
  const spoken = { ...meta.marks, waitedMs: meta.waitedMs };
  const { via, speech, marks, waitedMs } = personLineMeta({}, meta.speech, body, spoken);
  return { via, speech, marks, waitedMs, ultra: meta.ultra === true || undefined, call };
}
