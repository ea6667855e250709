import { baseType } from '../media/mime-type.ts';
import type { StoredFile } from '../records/stored-file.ts';
import { mebibyte } from '../sizes.ts';
import { withoutEnd } from '../text/without-end.ts';

/** What one mini-app may store, so that it cannot fill the disk. */
export const appFileLimits = {
  fileBytes: 100 * mebibyte,
  blockBytes: 300 * mebibyte,
  blockFiles: 10,
  freshMs: 120_000,
};
export type AppFileLimits = typeof appFileLimits;

const extensionsByType = new Map([
  ['audio/wav', ['wav']],
  ['audio/webm', ['webm', 'weba']],
  ['audio/ogg', ['ogg', 'oga', 'opus']],
  ['audio/mpeg', ['mp3']],
  ['audio/mp4', ['m4a', 'mp4']],
  ['audio/aac', ['aac']],
  ['audio/flac', ['flac']],
  ['video/webm', ['webm']],
  ['video/mp4', ['mp4', 'm4v']],
  ['video/quicktime', ['mov']],
  ['image/png', ['png']],
  ['image/jpeg', ['jpg', 'jpeg']],
  ['image/webp', ['webp']],
  ['image/gif', ['gif']],
  ['image/avif', ['avif']],
  ['image/heic', ['heic', 'heif']],
  ['application/pdf', ['pdf']],
  ['text/plain', ['txt']],
  ['text/markdown', ['md']],
  ['text/csv', ['csv']],
  ['text/vtt', ['vtt']],
  ['application/x-subrip', ['srt']],
  ['application/json', ['json']],
]);

const typeAliases = new Map([
  ['audio/x-wav', 'audio/wav'],
  ['audio/wave', 'audio/wav'],
  ['audio/mp3', 'audio/mpeg'],
  ['audio/x-m4a', 'audio/mp4'],
]);

/** Why a file is refused, or nothing. */
export function checkAppFile(
  file: Pick<StoredFile, 'name' | 'mime' | 'size'>,
  limits: AppFileLimits,
): string | undefined {
  if (file.size <= 0) return 'The file is empty.';
  if (file.size > limits.fileBytes) return `Files from a mini-app can be at most ${appFileSizeText(limits.fileBytes)}.`;
  const extension = /\.([a-z][a-z0-9]{0,7})$/i.exec(file.name)?.[1]?.toLowerCase();
  if (extension && extensionsOf(file.mime).includes(extension)) return undefined;
  return 'Mini-apps can hand back audio, video, images, PDFs and text files.';
}

/** Why one more file does not fit the block, or nothing. */
export function checkAppBlock(
  held: { count: number; bytes: number },
  size: number,
  limits: AppFileLimits,
): string | undefined {
  if (held.count >= limits.blockFiles) return `This mini-app already stored ${limits.blockFiles} files.`;
  if (held.bytes + size > limits.blockBytes)
    return `This mini-app already stored ${appFileSizeText(limits.blockBytes)}.`;
  return undefined;
}

function appFileSizeText(bytes: number): string {
  if (bytes < mebibyte) return `${Math.max(1, Math.round(bytes / 1024))} KB`;
  return `${Number((bytes / mebibyte).toFixed(1))} MB`;
}

/** Browsers label the same container as audio or as video. */
function extensionsOf(mime: string): string[] {
  const bare = baseType(mime);
  const type = typeAliases.get(bare) ?? bare;
  const twin = type.replace(/^(?:audio|video)/, (kind) => (kind === 'audio' ? 'video' : 'audio'));
  return extensionsByType.has(type) ? [type, twin].flatMap((each) => extensionsByType.get(each) ?? []) : [];
}

/** The type that a file is stored under: its own if that is accepted, else none; without one, its extension's. */
export function resolveAppFileMime(declared: string, name: string): string {
  const bare = baseType(declared);
  const type = typeAliases.get(bare) ?? bare;
  if (type) return extensionsByType.has(type) ? type : '';
  const extension = name.split('.').slice(1).at(-1)?.toLowerCase() ?? '';
  const fitting = [...extensionsByType].filter(([, extensions]) => extensions.includes(extension));
  return (fitting.find(([, [own]]) => own === extension) ?? fitting[0])?.[0] ?? '';
}

/** A harmless name of at most 120 characters, whose extension fits the type. */
export function appFileName(written: string, mime: string): string {
  const name = (written.split(/[/\\]/).at(-1) ?? '')
    .replace(/[\p{Cc}\p{Bidi_Control}<>:"|?*]/gu, '_')
    .replace(/^[.\s]+/, '')
    .trim();
  const [, stem = name, own = ''] = /^(.*)\.([a-z][a-z0-9]{0,7})$/i.exec(name) ?? [];
  const allowed = extensionsOf(mime);
  const extension = allowed.includes(own.toLowerCase()) ? own.toLowerCase() : allowed[0];
  const ending = extension ? `.${extension}` : '';
  return (withoutEnd(stem.slice(0, 120 - ending.length), /[.\s]/) || 'file') + ending;
}
