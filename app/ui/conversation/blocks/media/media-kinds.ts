import { isFileId } from '../../../../../common/ids.ts';
import { fileKind } from '../../../../../common/paths/file-kind.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';

export type BlockMediaKind = 'image' | 'audio' | 'video';

export const mediaKindWords = { video: 'video', audio: 'recording', image: 'picture' };

const kinds = ['image', 'audio', 'video'] as const;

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
  const byEnding = fileKind('', withoutQuery(src));
  return kinds.find((kind) => kind === given) ?? kinds.find((kind) => kind === byEnding);
}

function withoutQuery(src: string): string {
  return src.replace(/[?#].*/s, '');
}
