import { isEditNote, tombstoneOf } from '../../../../common/chats/line-rules.ts';
import { humanId, isHumanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Message } from '../../../../common/records/message.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { lookUp } from '../look-up.ts';
import { authorName } from './author-name.ts';
import { type Batch, type LineContext, referredMessage } from './line-context.ts';
import { quotedMessage } from './message-text.ts';

const maxEditedChars = 600;
/** No turn of its own follows from an edit, and this one would do it with the rights of others, or once more. */
const apartText = ' (it orders nothing in this turn)';

/** For each edited message, the id of the last line that notes an edit of it. */
export function latestEditNotes(lines: readonly Message[]): Map<string, string> {
  const notes = new Map<string, string>();
  for (const line of lines) {
    const edited = line.meta.status?.details?.edited;
    if (line.kind === 'status' && typeof edited === 'string') notes.set(edited, line.id);
  }
  return notes;
}

/** Nothing for a line that notes no edit or deletion; empty when the reader learns of the change another way. */
export function editNoteLine(
  context: LineContext,
  note: Message,
  batch: Batch,
  latestEdits: ReadonlyMap<string, string>,
): string | undefined {
  const details = note.meta.status?.details;
  if (!details || !isEditNote(note)) return undefined;
  if (details.by === context.agentId) return '';
  if (typeof details.edited !== 'string') return deletion(context, details, batch);

  const superseded = (latestEdits.get(details.edited) ?? note.id) !== note.id;
  const showsItself = batch.has(details.edited) && !context.knows?.(details.edited);
  const line = superseded || showsItself ? undefined : referredMessage(context, note, details.edited, batch);
  if (!line) return '';
  const apart = context.isApart?.(line) ? apartText : '';
  const text = quotedMessage(context, line, batch, maxEditedChars);
  return `${authorName(context, line)} edited #${line.seq}; it now reads${apart}: ${text}`;
}

function deletion(context: LineContext, { deleted, by, at }: JsonObject, batch: Batch): string {
  const id = String(deleted);
  // Where it stood here. The note holds its number on the PC where it was deleted, which may be another line's here.
  const { chats } = context.services;
  const seq = lookUp(context.services, () => chats.message(id)?.seq ?? chats.deletedPlaces.seqOf(id));
  // From another PC it comes as a new line, which does not show where the deleted one stood.
  if ([...batch.values()].some((line) => tombstoneOf(line) === id && (seq ?? line.seq) === line.seq)) return '';
  const authorId = typeof by === 'string' && by ? by : humanId;
  const who = authorName(context, { authorId, authorKind: isHumanId(authorId) ? 'human' : 'agent', meta: {} });
  const from = typeof at === 'number' ? ` from ${timeOrDayTime(at, context.zone, context.now)}` : '';
  return `${who} deleted their message${from}${seq === undefined ? '' : ` (#${seq})`}`;
}
