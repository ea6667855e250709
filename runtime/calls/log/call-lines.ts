import type { CallLine, CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { knownMemberName, memberDisplayName } from '../../visibility/member-names.ts';

const linesKept = 120;
const maxChars = 1000;

/** The call in which a line was said, or that a note is about. */
export function callIdOf({ meta }: Message): string | undefined {
  const id = meta.call?.id ?? meta.status?.details?.callId;
  return typeof id === 'string' ? id : undefined;
}

/** The record with what these lines of its chat say now. */
export function withLines(services: Services, record: CallRecord, lines: readonly Message[]): CallRecord {
  const ofCall = lines.filter((line) => callIdOf(line) === record.id && line.state === 'final');
  const known = new Set(record.lines.map(({ messageId }) => messageId));
  const revised = ofCall.reduce(
    (now, line) => (known.has(line.id) ? withText(now, line.id, textOf(line)) : now),
    record,
  );
  const said = ofCall.flatMap((line): CallLine[] => {
    const text = line.kind === 'text' || line.kind === 'status' ? textOf(line) : '';
    if (!text || known.has(line.id)) return [];
    return [{ at: line.createdAt, ...speakerOf(services, record, line), text, messageId: line.id }];
  });
  if (said.length === 0) return revised;
  // Those of another PC come late.
  const inOrder = [...revised.lines, ...said].sort((a, b) => a.at - b.at);
  return { ...revised, lines: inOrder.slice(-linesKept) };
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
  if (authorKind === 'human' && authorId === services.pcs.person())
    return { from: participant, name: knownMemberName(services, authorId) ?? 'You' };
  return { from: `${authorKind}:${authorId}`, name: memberDisplayName(services, authorId) };
}
