import { twoDigits } from '../../../../common/time/durations.ts';

const extensions = [
  ['quicktime', 'mov'],
  ['ogg', 'ogg'],
  ['wav', 'wav'],
  ['mpeg', 'mp3'],
] as const;

/** "Video 2025-03-07 09-05.webm" */
export function recordingName(mime: string, at = new Date()): string {
  const isVideo = mime.startsWith('video/');
  return `${isVideo ? 'Video' : 'Recording'} ${stamp(at)}.${extensionOf(mime)}`;
}

export function photoName(at = new Date()): string {
  return `Photo ${stamp(at)}.jpg`;
}

export function extensionOf(mime: string): string {
  if (mime.includes('mp4')) return mime.startsWith('audio/') ? 'm4a' : 'mp4';
  return extensions.find(([part]) => mime.includes(part))?.[1] ?? 'webm';
}

function stamp(at: Date): string {
  const day = [at.getFullYear(), twoDigits(at.getMonth() + 1), twoDigits(at.getDate())].join('-');
  return `${day} ${twoDigits(at.getHours())}-${twoDigits(at.getMinutes())}`;
}
