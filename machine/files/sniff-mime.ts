import { attempt } from '../../common/attempt.ts';
import { hasMark } from './byte-marks.ts';

type Sign = [mime: string, matches: (head: Buffer) => boolean];

const begins =
  (...marks: string[]) =>
  (head: Buffer) =>
    marks.some((mark) => hasMark(head, mark));
const riff = (form: string) => (head: Buffer) => hasMark(head, 'RIFF') && hasMark(head, form, 8);
const branded =
  (...brands: string[]) =>
  (head: Buffer) =>
    head.length >= 12 && hasMark(head, 'ftyp', 4) && brands.some((brand) => hasMark(head, brand, 8));
/** For marks so short that a text may begin with them: "BMW". */
const beginsBinary = (mark: string) => (head: Buffer) => hasMark(head, mark) && !looksLikeText(head);

/** The first that matches decides. */
const signs: Sign[] = [
  ['image/png', begins('\x89PNG\r\n\x1a\n')],
  ['image/jpeg', begins('\xff\xd8\xff')],
  ['image/webp', riff('WEBP')],
  ['audio/wav', riff('WAVE')],
  ['video/x-msvideo', riff('AVI ')],
  ['image/gif', begins('GIF87a', 'GIF89a')],
  ['application/pdf', begins('%PDF-')],
  ['image/heic', branded('heic', 'heix', 'mif1', 'msf1')],
  ['image/avif', branded('avif')],
  ['audio/mp4', branded('M4A')],
  ['video/quicktime', branded('qt  ')],
  ['video/mp4', branded('')],
  ['video/webm', begins('\x1a\x45\xdf\xa3')],
  ['audio/ogg', begins('OggS')],
  ['audio/flac', begins('fLaC')],
  ['audio/mpeg', beginsBinary('ID3')],
  ['audio/mpeg', beginsWithMpegFrame],
  ['application/zip', begins('PK\x03\x04')],
  ['application/gzip', begins('\x1f\x8b')],
  ['image/bmp', beginsBinary('BM')],
  ['image/x-icon', begins('\x00\x00\x01\x00')],
];

/** So many of a file's first bytes tell its type. */
export const sniffBytes = 64 * 1024;

export function sniffMime(head: Buffer): string | undefined {
  return signs.find(([, matches]) => matches(head))?.[0];
}

/** UTF-8 without a zero byte. A character that the edge of a full window cuts in two does no harm. */
export function looksLikeText(bytes: Uint8Array): boolean {
  const head = bytes.subarray(0, sniffBytes);
  const decode = () => new TextDecoder('utf-8', { fatal: true }).decode(head, { stream: head.length === sniffBytes });
  return !head.includes(0) && attempt(decode) !== undefined;
}

/** FF FE would pass for a frame too, but is the mark of a UTF-16 text. */
function beginsWithMpegFrame([first, second = 0]: Buffer): boolean {
  return first === 0xff && second >= 0xe0 && second !== 0xfe && (second & 0b110) !== 0;
}
