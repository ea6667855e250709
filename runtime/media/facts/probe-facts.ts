import { dropUndefined } from '../../../common/columns.ts';
import { baseType } from '../../../common/media/mime-type.ts';
import type { MediaFacts } from '../../../common/records/media-entry.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { hasImageSize, imageSize } from '../../../machine/files/image-size.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';
import { probeMatroska } from './probe-matroska.ts';
import { probeMp3 } from './probe-mp3.ts';
import { probeMp4 } from './probe-mp4.ts';
import { probeFlac, probeOgg, probeWav } from './probe-sound.ts';

const imageHeadBytes = 512 * 1024;
const maxCountedPdfBytes = 64 * mebibyte;

/** What a recording's headers say. A probe may throw on a malformed file. */
export interface RecordingFacts {
  durationMs?: number;
  width?: number;
  height?: number;
  audioOnly?: boolean;
}

type PageCounter = (bytes: Uint8Array) => Promise<number | undefined>;

const recordingProbes: [string[], (reader: WindowReader) => Promise<RecordingFacts>][] = [
  [['audio/wav', 'audio/x-wav', 'audio/wave'], probeWav],
  [['audio/mpeg', 'audio/mp3'], probeMp3],
  [['audio/ogg', 'audio/opus', 'video/ogg'], probeOgg],
  [['audio/flac', 'audio/x-flac'], probeFlac],
  [['audio/mp4', 'audio/x-m4a', 'video/mp4', 'video/quicktime', 'video/x-m4v'], probeMp4],
  [['video/webm', 'audio/webm', 'video/x-matroska', 'audio/x-matroska'], probeMatroska],
];

const probeFor = (type: string) => recordingProbes.find(([types]) => types.includes(type))?.[1];

/** Whether a probe could add something. */
export function needsFacts({ mime, width, durationMs, pages }: MediaFacts & { mime: string }): boolean {
  const type = baseType(mime);
  if (hasImageSize(type)) return width === undefined;
  return type === 'application/pdf' ? pages === undefined : durationMs === undefined && probeFor(type) !== undefined;
}

/** Fails only when the file cannot be opened. */
export function probeStoredFile(path: string, mime: string, countPages: PageCounter): Promise<MediaFacts> {
  return withWindowReader(path, (reader) => probeFacts(reader, mime, countPages));
}

/** A malformed file gives no facts, never an error. */
export function probeFacts(reader: WindowReader, mime: string, countPages: PageCounter): Promise<MediaFacts> {
  return readFacts(reader, baseType(mime), countPages).then(dropUndefined, () => ({}));
}

async function readFacts(reader: WindowReader, type: string, countPages: PageCounter): Promise<MediaFacts> {
  if (hasImageSize(type)) return imageSize(await reader.read(0, imageHeadBytes), type) ?? {};
  if (type === 'application/pdf') {
    return reader.size > maxCountedPdfBytes ? {} : { pages: await countPages(await reader.read(0, reader.size)) };
  }
  const { durationMs = 0, audioOnly, width, height } = (await probeFor(type)?.(reader)) ?? {};
  const wholeMs = Math.round(durationMs);
  return {
    width,
    height,
    durationMs: Number.isSafeInteger(wholeMs) && wholeMs > 0 ? wholeMs : undefined,
    kind: audioOnly && type.startsWith('video/') ? 'audio' : undefined,
  };
}
