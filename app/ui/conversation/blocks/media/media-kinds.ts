import { isFileId } from '../../../../../common/ids.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';

export type BlockMediaKind = 'image' | 'audio' | 'video';

export const mediaKindWords = { video: 'video', audio: 'recording', image: 'picture' };

const kinds = ['image', 'audio', 'video'] as const;
const endings = {
  image: /\.(png|jpe?g|gif|webp|svg|bmp|avif)$/i,
  audio: /\.(mp3|wav|ogg|oga|m4a|aac|flac|opus)$/i,
  video: /\.(mp4|webm|mov|m4v|mkv|ogv)$/i,
};

export function mediaKindOf(src: string, given?: string): BlockMediaKind {
  return namedKind(src, given) ?? 'image';
}

export function isReviewMedia(src: string, given?: string): boolean {
  return namedKind(src, given) !== undefined || src.startsWith('data:image/') || isFileId(src);
}

export function srcFileName(src: string): string {
  return pathBaseName(withoutQuery(src)) || src;
}

function namedKind(src: string, given?: string): BlockMediaKind | undefined {
  return kinds.find((kind) => kind === given) ?? kinds.find((kind) => endings[kind].test(withoutQuery(src)));
}

function withoutQuery(src: string): string {
  return src.replace(/[?#].*/s, '');
}
