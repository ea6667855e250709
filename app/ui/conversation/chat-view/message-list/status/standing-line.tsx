import { isCallRecord } from '../../../../../../common/chats/call-lines.ts';
import { CallItem } from '../../../../calls/transcript/call-item.tsx';
import type { Line } from '../../../../data/lines/line.ts';
import { KeptLine } from './kept-line.tsx';

/** A status line that no group folds away. */
export function StandingLine({ message }: { message: Line }) {
  return isCallRecord(message) ? <CallItem message={message} /> : <KeptLine message={message} />;
}
