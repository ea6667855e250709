import { baseType, extensionOfType } from '../../../common/media/mime-type.ts';
import type { GenerationKind } from './generation-kinds.ts';
import { sniffAudio, sniffImage } from './http/sniff-answer.ts';

const aliases = new Map(
  Object.entries({
    'audio/mp3': 'audio/mpeg',
    'audio/x-wav': 'audio/wav',
    'audio/wave': 'audio/wav',
    'audio/m4a': 'audio/mp4',
    'video/mov': 'video/quicktime',
  }),
);

/** An MP4 does not say in its head whether it has a picture. */
export function typeForKind(mime: string, kind: GenerationKind): string {
  return kind !== 'video' && mime === 'video/mp4' ? 'audio/mp4' : mime;
}

/** The bytes decide, then what the provider declared. */
export function mediaTypeOf(
  bytes: Buffer,
  declared: string,
  kind: GenerationKind,
): { mime: string; extension: string } {
  const usual =
    kind === 'image'
      ? { mime: 'image/png', extension: 'png' }
      : kind === 'video'
        ? { mime: 'video/mp4', extension: 'mp4' }
        : { mime: 'audio/mpeg', extension: 'mp3' };
  const sniffed = kind === 'image' ? sniffImage(bytes) : sniffAudio(bytes);
  const mime = typeForKind(sniffed ?? aliases.get(baseType(declared)) ?? baseType(declared), kind) || usual.mime;
  return { mime, extension: extensionOfType(mime) ?? usual.extension };
}
