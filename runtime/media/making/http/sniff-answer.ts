// What a provider's bytes are. Narrower than `sniffMime`: only what providers make counts here.
import { mebibyte } from '../../../../common/sizes.ts';
import { hasMark } from '../../../../machine/files/byte-marks.ts';

/** The largest answer that is taken, by what is made. */
export const mediaMaxBytes = {
  image: 20 * mebibyte,
  speech: 20 * mebibyte,
  music: 60 * mebibyte,
  sound: 20 * mebibyte,
  video: 200 * mebibyte,
};

export function sniffImage(bytes: Buffer): 'image/png' | 'image/jpeg' | 'image/webp' | undefined {
  if (bytes.length > 8 && hasMark(bytes, '\x89PNG')) return 'image/png';
  if (bytes.length > 3 && hasMark(bytes, '\xff\xd8\xff')) return 'image/jpeg';
  return bytes.length > 12 && hasMark(bytes, 'RIFF') && hasMark(bytes, 'WEBP', 8) ? 'image/webp' : undefined;
}

export function sniffAudio(bytes: Buffer): string | undefined {
  if (bytes.length < 12) return undefined;
  if (hasMark(bytes, 'RIFF') && hasMark(bytes, 'WAVE', 8)) return 'audio/wav';
  if (hasMark(bytes, 'ID3') || bytes.readUInt16BE(0) >= 0xffe0) return 'audio/mpeg';
  if (hasMark(bytes, 'OggS')) return 'audio/ogg';
  if (hasMark(bytes, 'fLaC')) return 'audio/flac';
  if (hasMark(bytes, 'ftypqt  ', 4)) return 'video/quicktime';
  if (hasMark(bytes, 'ftyp', 4)) return hasMark(bytes, 'M4A ', 8) ? 'audio/mp4' : 'video/mp4';
  return hasMark(bytes, '\x1a\x45\xdf\xa3') ? 'video/webm' : undefined;
}
