import { baseType } from '../facts/file-types.ts';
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

const extensions = new Map(
  Object.entries({
    'image/png': 'png',
    'image/jpeg': 'jpg',
    'image/webp': 'webp',
    'audio/mpeg': 'mp3',
    'audio/wav': 'wav',
    'audio/ogg': 'ogg',
    'audio/flac': 'flac',
    'audio/mp4': 'm4a',
    'audio/aac': 'aac',
    'video/mp4': 'mp4',
    'video/webm': 'webm',
    'video/quicktime': 'mov',
  }),
);

export function extensionOfType(mime: string): string | undefined {
  return extensions.get(mime);
}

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
