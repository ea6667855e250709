import { showToast } from '../../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../../controls/pick-files.ts';
import { onPhone } from '../../../../foundation/layout.ts';
import { canRecord } from '../../../../voice/devices/can-record.ts';
import { attachingChats, composerBusy } from '../../../../voice/voice-state.ts';
import { attachFiles } from '../attach-files.ts';
import { openRecordBar, type RecordRequest } from './record-request.ts';

type Kind = RecordRequest['kind'];

/** A phone's own camera app does better than a page. */
export function recordsLive(kind: Kind): boolean {
  return canRecord(kind) && !(kind === 'video' && onPhone());
}

export async function startRecording(chatId: string, kind: Kind): Promise<void> {
  if (composerBusy(chatId)) {
    const isAttaching = attachingChats.peek().has(chatId);
    const title = isAttaching ? 'The recording is still being attached' : 'Attach or discard the recording first';
    return showToast({ title }, 4000);
  }
  if (recordsLive(kind)) return openRecordBar(chatId, { kind });
  const file = await recordElsewhere(chatId, kind);
  if (file) openRecordBar(chatId, { kind, file });
}

/** With the system's recorder or camera. A picture joins the draft like any other. */
export async function recordElsewhere(chatId: string, kind: Kind): Promise<File | undefined> {
  const [file] = await pickFiles(
    kind === 'audio' ? { accept: 'audio/*' } : { accept: 'video/*', capture: 'environment' },
  );
  if (!file?.type.startsWith('image/')) return file;
  await attachFiles(chatId, [file]);
  return undefined;
}
