import { OstrelError } from '../../../common/errors.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { analyzerLimits, type MediaTask } from './media-limits.ts';

interface JobTexts {
  busy: string;
  missing: string;
  slow: string;
  gone: string;
  start: string;
}

export const jobTexts: Record<MediaTask, JobTexts> = {
  keyframes: {
    busy: 'Several videos are being read already. Try again in a minute.',
    missing: 'The video is not in the file store on this PC.',
    slow: 'Reading the video took longer than',
    gone: 'The video reader stopped; the file may be damaged.',
    start: 'The video reader did not start.',
  },
  audio: {
    busy: 'Several recordings are being decoded already. Try again in a minute.',
    missing: 'The recording is not in the file store on this PC.',
    slow: 'Decoding the recording took longer than',
    gone: 'The sound decoder stopped; the file may be damaged or too large for the memory left.',
    start: 'The sound decoder did not start.',
  },
  image: {
    busy: 'Several images are being prepared already. Try again in a moment.',
    missing: 'The image is not in the file store on this PC.',
    slow: 'Preparing the image took longer than',
    gone: 'The image reader stopped; the file may be damaged or too large.',
    start: 'The image reader did not start.',
  },
};

const minutes = Math.round(analyzerLimits.audio.wholeMs / minuteMs);

const reasons: Record<MediaTask, Record<string, string> & { decode: string }> = {
  keyframes: {
    decode: 'This video cannot be read here: the format or codec is not supported, or the file is damaged.',
    'no-video': 'This file has no picture, only sound. Use media.transcribe for what is said.',
    duration: 'The length of this video could not be read.',
    seek: 'This video could not be searched for frames; the file may be damaged.',
    encode: 'A frame of this video could not be encoded.',
  },
  audio: {
    decode: 'This recording cannot be read here: the format or codec is not supported, or the file is damaged.',
    'no-audio':
      'This file has no sound that can be read here: no sound track, or a sound codec this app cannot decode.',
    'too-long': `This recording is over ${minutes} minutes in a format that is only read whole here (MP4, M4A, MOV); send it as MP3, OGG or WebM, or in shorter pieces.`,
    'too-far': `Only the first ${minutes} minutes of a recording can be decoded here; ask for a part that ends by then, or send the later part as a file of its own.`,
    'too-large': 'This file is too large to read its sound here (over 512 MB); send a shorter piece or only its sound.',
  },
  image: {
    decode:
      'This image cannot be read here: the format is not supported (for example TIFF or HEIC) or the file is damaged.',
    'too-large': 'This image is too large to prepare here.',
    encode: 'This image could not be converted to JPEG or PNG.',
  },
};

/** What the person reads for a reason that the page gave. */
export function jobFailure(task: MediaTask, reason: unknown): OstrelError {
  const texts = reasons[task];
  const text = typeof reason === 'string' && Object.hasOwn(texts, reason) ? texts[reason] : undefined;
  return new OstrelError(task === 'keyframes' ? 'unavailable' : 'bad_request', text ?? texts.decode);
}
