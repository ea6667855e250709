import type { CallLine, CallRecord } from '../records/call.ts';
import type { Message } from '../records/message.ts';

type Line = Pick<Message, 'kind' | 'meta'>;

/** The status line that holds a call with its transcript. */
export function isCallRecord({ kind, meta }: Line): boolean {
  return kind === 'status' && Array.isArray(meta.call?.lines);
}

/** A line spoken in a call, or a note about one: never unread, never a chat's last line, never a notice. */
export function isCallNoteRow(line: Line): boolean {
  if (line.meta.call) return !isCallRecord(line);
  return line.kind === 'status' && typeof line.meta.status?.details?.callId === 'string';
}

/** May stand in the chat list as the chat's last line. */
export function showsInPreview(line: Line & Pick<Message, 'silent'>): boolean {
  return isCallRecord(line) || !(line.silent || isCallNoteRow(line));
}

export function callRecordOf(line: Line): CallRecord | undefined {
  return isCallRecord(line) ? (line.meta.call as CallRecord) : undefined;
}

/** The other lines tell who came and went, and how the voices fared. */
export function isSaid({ from }: Pick<CallLine, 'from'>): boolean {
  return !from.startsWith('system:');
}
