import { mediaTimeText } from '../../../../../common/media/media-time.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { cutText, oneLine } from '../../../../../common/text/cut-text.ts';

/** The versions of one clip, oldest first. */
interface Render {
  key: string;
  latest: MediaEntry;
  versions: MediaEntry[];
}

const versionEndings = [
  /[ ._-]*\(\d+\)$/,
  /[ ._-]*(?<!\d)\d{8}(?:[ ._t-]?\d{4,6})?$/,
  /[ ._-]*(?<!\p{L})(?:v|ver|version|rev|take|draft|render|cut)[ ._-]*\d{1,3}$/u,
  /[ ._-]+\d{1,3}$/,
  /[ ._-]+(?:final|draft|preview|proxy|lowres|hq|new|old)$/,
];

/** A video's name without what tells its versions apart. */
function videoRenderKey(name: string): string {
  const base = pathBaseName(name)
    .toLowerCase()
    .replace(/\.[a-z\d]{1,5}$/, '');
  let key = base;
  for (;;) {
    const ending = versionEndings.find((pattern) => pattern.test(key));
    if (!ending) return key || base;
    key = key.replace(ending, '');
  }
}

/** The render with the newest version comes first. */
export function groupRenders(records: readonly MediaEntry[]): Render[] {
  const renders = new Map<string, Render>();
  for (const video of records.filter(({ kind }) => kind === 'video').sort((a, b) => a.createdAt - b.createdAt)) {
    const key = videoRenderKey(video.name);
    const versions = [...(renders.get(key)?.versions ?? []), video];
    renders.delete(key);
    renders.set(key, { key, latest: video, versions });
  }
  return [...renders.values()].reverse();
}

/** Names a moment of a video in a message. The start of the id follows where the name alone does not say which. */
export function clipToken(video: MediaEntry, ms: number, all: readonly MediaEntry[]): string {
  const whole = clipName(video.name);
  const name = cutText(whole, 80);
  const unclear = name !== whole || all.some((other) => other.fileId !== video.fileId && clipName(other.name) === name);
  return `[${name} @ ${mediaTimeText(ms)}${unclear ? ` · ${video.fileId.slice(0, 8)}` : ''}] `;
}

function clipName(name: string): string {
  const plain = name
    .replace(/[\p{Cc}\p{Bidi_Control}]/gu, ' ')
    .replaceAll('[', '(')
    .replaceAll(']', ')');
  return oneLine(plain).replace(/ ?@ ?/g, '@') || 'clip';
}
