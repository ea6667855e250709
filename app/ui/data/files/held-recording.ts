import type { Attachment } from '../../../../common/records/message.ts';

// A recording that the runtime does not have yet waits in this browser. What stands for it in a composer names it thus.

const prefix = 'held/';

export interface HeldRecording {
  key: string;
  name: string;
  size: number;
  mime?: string;
}

export function heldAttachment({ key, name, size, mime = 'audio/wav' }: HeldRecording): Attachment {
  return { fileId: prefix + key, name, mime, size };
}

/** Nothing for a file that the runtime has. */
export function heldRecordingId(fileId: string): string | undefined {
  return fileId.startsWith(prefix) ? fileId.slice(prefix.length) : undefined;
}

export function isStored({ fileId }: Pick<Attachment, 'fileId'>): boolean {
  return !fileId.startsWith(prefix);
}
