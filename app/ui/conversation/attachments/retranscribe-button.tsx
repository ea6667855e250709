import { IconButton } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import type { Line } from '../../data/lines/line.ts';
import { isOwnLine } from '../../data/lines/line.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

/** The recording of the reader's own line that could not be heard. */
export function retryDictationFile(line: Line): string | undefined {
  const { dictation } = line.meta;
  return dictation?.failed && isOwnLine(line) && canCall('voice.retranscribe') ? dictation.fileId : undefined;
}

export function RetranscribeButton({ messageId }: { messageId: string }) {
  const [busy, run] = useBusyAction();
  return (
    <IconButton
      icon="arrow-clockwise"
      label={busy ? 'Transcribing' : 'Transcribe again'}
      busy={busy}
      onClick={() => run(() => rpc.call('voice.retranscribe', { messageId }), 'Dictation not transcribed')}
    />
  );
}
