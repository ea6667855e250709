import { attempt } from '../../../common/attempt.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

const extensions: Record<string, string> = {
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/opus': 'opus',
  'audio/flac': 'flac',
  'audio/mp4': 'm4a',
  'audio/aac': 'aac',
  'audio/webm': 'webm',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
};

export function hasKnownExtension(path: string): boolean {
  const extension = /\.([a-z\d]+)$/i.exec(path)?.[1]?.toLowerCase() ?? '';
  return extension === 'jpeg' || Object.values(extensions).includes(extension);
}

/** A file's own name where its address has one, else one made of the app's name and the kind of file. */
export function savedName(file: { address: string; app: string; kind: string; mime: string }): string {
  const last = tryParseUrl(file.address)?.pathname.split('/').at(-1) ?? '';
  const own = lastChars(attempt(() => decodeURIComponent(last)) ?? last, 80);
  if (/\.[a-z\d]{1,5}$/i.test(own)) return own;
  const app = file.app
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '');
  const extension = Object.hasOwn(extensions, file.mime) ? `.${extensions[file.mime]}` : '';
  return `${own || `${app || 'app'}-${file.kind}`}${extension}`;
}
