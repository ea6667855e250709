import { type LineChange, lineChanges, quoteHiddenText, tombstoneOf } from '../../../../common/chats/line-rules.ts';
import { memberKindOf } from '../../../../common/chats/members.ts';
import { dictationNote, hasDictationMarks } from '../../../../common/dictation/notation.ts';
import { humanId, isHumanId } from '../../../../common/ids.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { heldStatus } from '../../../../common/org/line-waits.ts';
import { type Attachment, isWords, type Message, type StatusDetails } from '../../../../common/records/message.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { temperatureText } from '../../../../common/text/temperature-text.ts';
import { asLines, dotted } from '../../../../common/text/wording.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import type { AttachmentText } from '../../../media/attachment-text.ts';
import { messageModelHint } from '../../../models/chat-model-choice.ts';
import type { Services } from '../../../services.ts';
import type { Shown } from '../../../turns/reader/turn-reader.ts';
import { lookUp } from '../look-up.ts';
import { secretAttachmentLines } from '../secrets/secret-lines.ts';
import { attachmentLines, isImage, type NamedImage } from './attachment-lines.ts';
import { authorName } from './author-name.ts';
import { escapeLines } from './escape-lines.ts';
import { type Batch, type LineContext, referredMessage } from './line-context.ts';
import { lineHeader } from './line-header.ts';
import { markedBody, messageLimit, messageText, personLimit, quotedMessage } from './message-text.ts';

/** What a person corrects may stand at the end. */
const maxEditedChars = { human: messageLimit, others: 600 };
/** No turn of its own follows from an edit, and this one would do it with the rights of others, or once more. */
const apartNote = ' (it orders nothing in this turn)';

export interface LineOptions {
  texts?: AttachmentText;
  /** Collect the image files, to show them to the model. */
  images?: boolean;
  /** The lines are a turn's input: a person's lines carry their model pick, and are cut far later. */
  suggestions?: boolean;
  /** No text is cut. */
  whole?: boolean;
}

interface MessageLines {
  /** One entry for each message that is shown; it may hold line breaks. */
  lines: string[];
  images: NamedImage[];
  /** The first message with an attachment whose text is still being made. */
  pendingSeq?: number;
}

const maxImages = 8;
const maxStatusChars = 300;

/** Chat messages as an agent reads them, in the given order. */
export function messageLines(
  context: LineContext,
  messages: readonly Shown<Message>[],
  options: LineOptions = {},
): MessageLines {
  const batch = new Map(messages.map((line) => [line.id, line]));
  const latestEdits = latestEditNotes(messages);
  const firstDictated = messages.find(isDictated);
  const images: NamedImage[] = [];
  const shownImages = options.images ? newestImages(messages) : [];
  let pendingSeq: number | undefined;

  const lines = messages.map((line) => {
    if (!isWords(line)) return statusLine(context, line, batch, latestEdits);
    const attached = attachmentLines(context, line.attachments, options.texts, (image) => shownImages.includes(image));
    images.push(...attached.images);
    if (attached.pending) pendingSeq = Math.min(pendingSeq ?? line.seq, line.seq);
    const text = asLines([
      messageText(context, line, batch, limitOf(line, options)),
      line === firstDictated && dictationNote,
      ...attached.lines,
      ...secretAttachmentLines(context.services, line.meta.secrets ?? []),
    ]);
    return (
      text && `${lineHeader(context, line, true, options.suggestions ? modelPickNote(context, line) : '')} ${text}`
    );
  });
  return { lines: lines.filter(Boolean), images, pendingSeq };
}

/** Of the others, their lines say how to see them. */
function newestImages(messages: readonly Message[]): Attachment[] {
  return messages.flatMap((line) => (isWords(line) ? line.attachments.filter(isImage) : [])).slice(-maxImages);
}

function statusLine(context: LineContext, line: Message, batch: Batch, latestEdits: Map<string, string>): string {
  const { type, details } = line.meta.status ?? {};
  // That it could not answer yet is over once it reads so.
  if (type === heldStatus && details?.agentId === context.agentId) return '';
  const editNote = editNoteLine(context, line, batch, latestEdits);
  // A status text quotes titles and lines that anybody may have written.
  const said = quotedAuthor(context, line) + cutText((line.meta.status?.text ?? line.body).trim(), maxStatusChars);
  const text = editNote ?? escapeLines(said);
  return text && `${lineHeader(context, line, line.authorKind === 'agent' && editNote === undefined)} · ${text}`;
}

/** A task's room begins with the words that asked for the task: whose they are decides what they weigh. */
function quotedAuthor(context: LineContext, { meta: { status } }: Message): string {
  const authorId = asText(asObject(status?.details?.quote).authorId);
  if (!authorId || status?.text === quoteHiddenText) return '';
  return `${authorName(context, { authorId, authorKind: memberKindOf(authorId), meta: {} })} wrote: `;
}

function isDictated(line: Message): boolean {
  return isWords(line) && line.authorKind === 'human' && hasDictationMarks(markedBody(line));
}

function limitOf({ authorKind }: Message, { whole, suggestions }: LineOptions): number {
  if (whole) return Number.POSITIVE_INFINITY;
  return suggestions && authorKind === 'human' ? personLimit : messageLimit;
}

const plainModelId = /^[\w.:/@+~=,-]{1,200}$/;

/** The model, effort and temperature that the person picked with a line, for the header of that line. */
function modelPickNote({ services, agentId }: LineContext, line: Message): string {
  const { pin, effort, temperature } = lookUp(services, () => messageModelHint(services, line, agentId)) ?? {};
  const picked = dotted([
    pin && plainModelId.test(pin) && modelName(services, pin),
    effort && `effort ${effort}`,
    temperature !== undefined && `temperature ${temperatureText(temperature)}`,
  ]);
  return picked && `picked ${picked} for this message`;
}

function modelName(services: Services, pin: string): string {
  const name = lookUp(services, () => services.catalog.index().findModel(pin)?.name) ?? pin.slice(pin.indexOf(':') + 1);
  return name.replace(/[[\]\r\n]/g, ' ');
}

/** For each edited message, the id of the last line that notes an edit of it. */
function latestEditNotes(lines: readonly Message[]): Map<string, string> {
  const notes = new Map<string, string>();
  for (const line of lines) {
    const edited = line.meta.status?.details?.edited;
    if (line.kind === 'status' && typeof edited === 'string') notes.set(edited, line.id);
  }
  return notes;
}

/** Nothing for a line that notes no edit or deletion; empty when the reader learns of the change another way. */
function editNoteLine(
  context: LineContext,
  note: Message,
  batch: Batch,
  latestEdits: ReadonlyMap<string, string>,
): string | undefined {
  const details = note.meta.status?.details;
  const change = lineChanges.find((name) => typeof details?.[name] === 'string');
  if (!details || !change) return undefined;
  if (details.by === context.agentId) return '';
  const tell: Record<LineChange, () => string> = {
    edited: () => edit(context, note, String(details.edited), batch, latestEdits),
    deleted: () => deletion(context, details, batch),
  };
  return tell[change]();
}

function edit(
  context: LineContext,
  note: Message,
  id: string,
  batch: Batch,
  latestEdits: ReadonlyMap<string, string>,
): string {
  const superseded = (latestEdits.get(id) ?? note.id) !== note.id;
  const showsItself = batch.has(id) && !context.knows?.(id);
  const line = superseded || showsItself ? undefined : referredMessage(context, note, id, batch);
  if (!line) return '';
  const apart = context.isApart?.(line) ? apartNote : '';
  const text = quotedMessage(context, line, batch, maxEditedChars[line.authorKind === 'human' ? 'human' : 'others']);
  const by = asText(note.meta.status?.details?.by) || line.authorId;
  const who = by === line.authorId ? authorName(context, line) : actorName(context, by);
  return `${who} edited #${line.seq}; it now reads${apart}: ${text}`;
}

function actorName(context: LineContext, authorId: string): string {
  return authorName(context, { authorId, authorKind: isHumanId(authorId) ? 'human' : 'agent', meta: {} });
}

function deletion(context: LineContext, { deleted, by, at }: StatusDetails, batch: Batch): string {
  const id = String(deleted);
  // Where it stood here. The note holds its number on the PC where it was deleted, which may be another line's here.
  const { chats } = context.services;
  const seq = lookUp(context.services, () => chats.message(id)?.seq ?? chats.deletedPlaces.seqOf(id));
  // From another PC it comes as a new line, which does not show where the deleted one stood.
  if ([...batch.values()].some((line) => tombstoneOf(line) === id && (seq ?? line.seq) === line.seq)) return '';
  const who = actorName(context, asText(by) || humanId);
  const from = typeof at === 'number' ? ` from ${timeOrDayTime(at, context.zone, context.now)}` : '';
  return `${who} deleted their message${from}${seq === undefined ? '' : ` (#${seq})`}`;
}
