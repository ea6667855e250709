import { humanId } from '../../../common/ids.ts';
import type { CallLine, CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { knownMemberName, memberDisplayName } from '../../org/member-names.ts';
import type { Services } from '../../services.ts';

const linesKept = 120;
const maxChars = 1000;

/** The call in which a line was said, or that a note is about. */
export function callIdOf({ meta }: Message): string | undefined {
  const id = meta.call?.id ?? meta.status?.details?.callId;
  return typeof id === 'string' ? id : undefined;
}

/** The record with what the line says now. */
export function withLine(services: Services, record: CallRecord, line: Message): CallRecord {
  if (line.state !== 'final' || (line.kind !== 'text' && line.kind !== 'status')) return record;
  const text = textOf(line);
  if (record.lines.some(({ messageId }) => messageId === line.id)) return withText(record, line.id, text);
  if (!text) return record;
  const said: CallLine = { at: line.createdAt, ...speakerOf(services, record, line), text, messageId: line.id };
  return { ...record, lines: [...record.lines, said].slice(-linesKept) };
}

/** An empty text takes the line out. */
export function withText(record: CallRecord, messageId: string, text: string): CallRecord {
  const isThere = record.lines.some((line) => line.messageId === messageId && line.text !== text);
  if (!isThere) return record;
  const lines = record.lines.flatMap((line) => {
    if (line.messageId !== messageId) return line;
    return text ? { ...line, text } : [];
  });
  return { ...record, lines };
}

export function textOf({ kind, body, meta }: Message): string {
  return cutText((kind === 'status' ? (meta.status?.text ?? body) : body).trim(), maxChars);
}

function speakerOf(
  services: Services,
  { participant: holder }: CallRecord,
  { authorKind, authorId, meta: { call } }: Message,
): Pick<CallLine, 'from' | 'name'> {
  const { participant = holder, name } = call ?? {};
  if (authorKind === 'system' && /^(caller|app):/.test(participant))
    return { from: participant, name: name ?? participant };
  if (authorKind === 'agent')
    return { from: `agent:${authorId}`, name: knownMemberName(services, authorId) ?? 'Agent' };
  if (authorKind === 'human' && authorId === humanId)
    return { from: participant, name: knownMemberName(services, authorId) ?? 'You' };
  return { from: `${authorKind}:${authorId}`, name: memberDisplayName(services, authorId) };
}
