import type { Attachment } from '../../common/records/message.ts';

/** The words in an attached file. Extraction and transcription are not built yet. */
export interface AttachmentText {
  /** Never waits: the extracted text or transcript, `pending` while it is being made, or a `note` why there is none. */
  text(attachment: Attachment): { text?: string; pending?: boolean; note?: string };
}
