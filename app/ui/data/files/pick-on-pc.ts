import { type Attachment, attachmentOf } from '../../../../common/records/message.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { desktopApi } from '../../foundation/hosts.ts';

/** The desktop app has a chooser of its own, which stores what the person takes. */
export const picksOnPc = desktopApi?.files?.pick !== undefined;

export async function pickOnPc(kind: 'files' | 'images'): Promise<Attachment[]> {
  const stored = await runOrNotify(() => desktopApi?.files?.pick?.(kind), 'Upload failed');
  return (stored ?? []).map(attachmentOf);
}
