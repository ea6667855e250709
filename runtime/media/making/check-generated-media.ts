import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import type { GenerationKind } from './generation-kinds.ts';
import { generationKinds } from './generation-kinds.ts';
import type { GeneratedMedia } from './generation-request.ts';
import { failedIn } from './http/error-marks.ts';
import { mediaMaxBytes, sniffAudio, sniffImage } from './http/sniff-answer.ts';
import { typeForKind } from './media-types.ts';

/** Gives the media with the type that its bytes bear out. */
export function checkGeneratedMedia(kind: GenerationKind, media: GeneratedMedia): GeneratedMedia {
  const { bytes } = media;
  const returned = (words: string) => failedIn('answered', `${generationKinds[kind].what} returned ${words}.`);
  if (bytes.length === 0) throw returned('nothing');
  if (bytes.length > mediaMaxBytes[kind]) throw returned(`more than ${Math.round(mediaMaxBytes[kind] / mebibyte)} MB`);
  if (kind === 'image') {
    const mime = sniffImage(bytes);
    if (!mime) throw returned('data that is not a PNG, JPEG or WebP image');
    return { ...media, mime };
  }
  const [family, wanted] = kind === 'video' ? ['video/', 'a video'] : ['audio/', 'audio'];
  if (hasMark(bytes, '{') || hasMark(bytes, '<')) throw returned(`text instead of ${wanted}`);
  const isDeclared = media.mime && media.mime !== 'application/octet-stream';
  const mime = typeForKind(isDeclared ? media.mime : (sniffAudio(bytes) ?? ''), kind);
  if (!mime.startsWith(family)) throw returned(`${firstChars(mime, 100) || 'an unknown format'} instead of ${wanted}`);
  return { ...media, mime };
}
