import { useState } from 'preact/hooks';
import type { JsonObject } from '../../../../common/json.ts';
import { runOrNotify, toastError } from '../../controls/notices/toasts.ts';
import { uploadInPieces } from '../../data/files/upload-file.ts';
import type { Recording, Take } from './recording.ts';
import { extensionOf } from './recording-names.ts';

interface AskedTake {
  submit(answer: JsonObject): Promise<boolean>;
  maxBytes?: number;
}

/** Answers an ask with a take. What could not be sent stays for another try. */
export function useSendTake(recorder: Recording, { submit, maxBytes = Infinity }: AskedTake) {
  const [uploaded, setUploaded] = useState<number>();

  async function send({ blob, mime }: Take, kind: 'recording' | 'voice-over', facts: JsonObject): Promise<void> {
    if (blob.size > maxBytes) {
      return toastError(new Error('This recording is too large. Record a shorter take.'), 'Upload failed');
    }
    const stamp = new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-');
    const name = (blob instanceof File && blob.name) || `${kind}-${stamp}.${extensionOf(mime)}`;
    setUploaded(0);
    const file = await runOrNotify(() => uploadInPieces(blob, name, { onProgress: setUploaded }), 'Upload failed');
    const answer = file && { file: file.id, name: file.name || name, mime, size: file.size, ...facts };
    if (answer && (await submit(answer))) recorder.reset();
    setUploaded(undefined);
  }
  return { uploaded, send };
}
