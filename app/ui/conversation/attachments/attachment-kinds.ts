import type { MediaKind } from '../../../../common/records/media-entry.ts';
import type { Attachment } from '../../../../common/records/message.ts';

const videoContainer = /^(video\/(webm|mp4|ogg|x-matroska|quicktime)|application\/ogg)\s*(;|$)/i;
const recordingName = /^Recording \d{4}-\d\d-\d\d \d\d-\d\d\.(webm|m4a|mp4|ogg)$/;

export function isImageAttachment({ mime }: Attachment): boolean {
  return mime.startsWith('image/');
}

/** Browsers record sound into containers that are named for video. */
export function isAudioAttachment({ mime, name }: Attachment, knownKind?: MediaKind): boolean {
  return (
    /^\s*audio\//i.test(mime) ||
    (videoContainer.test(mime.trim()) && (knownKind === 'audio' || recordingName.test(name)))
  );
}
