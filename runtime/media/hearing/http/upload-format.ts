import { baseType } from '../../../../common/media/mime-type.ts';
import { mebibyte } from '../../../../common/sizes.ts';

/** The largest recording that a transcription endpoint takes. */
export const maxUploadBytes = 25 * mebibyte;

const typesOfFormat = {
  webm: ['audio/webm', 'video/webm'],
  ogg: ['audio/ogg', 'audio/opus'],
  m4a: ['audio/mp4', 'audio/m4a', 'audio/x-m4a'],
  mp4: ['video/mp4'],
  mp3: ['audio/mpeg', 'audio/mp3'],
  wav: ['audio/wav', 'audio/x-wav', 'audio/wave'],
  flac: ['audio/flac', 'audio/x-flac'],
};

/** The extension under which a transcription endpoint takes this recording as it is. */
export function uploadExtension(mime: string, name: string): string | undefined {
  const formats = Object.entries(typesOfFormat);
  const format =
    formats.find(([, types]) => types.includes(baseType(mime))) ??
    formats.find(([extension]) => name.toLowerCase().endsWith(`.${extension}`));
  return format?.[0];
}
