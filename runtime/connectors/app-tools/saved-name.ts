import { extensionOfType } from '../../../common/media/mime-type.ts';
import { percentDecoded } from '../../../common/percent-decoded.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { slugOf } from '../../../common/text/slug.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

export function hasMediaExtension(path: string): boolean {
  return /\.(?:mp3|wav|ogg|opus|flac|m4a|aac|webm|mp4|mov|png|jpe?g|webp|gif|pdf|zip)$/i.test(path);
}

/** A file's own name where its address has one, else one made of the app's name and the kind of file. */
export function savedName(file: { address: string; app: string; kind: string; mime: string }): string {
  const last = tryParseUrl(file.address)?.pathname.split('/').at(-1) ?? '';
  const own = lastChars(percentDecoded(last), 80);
  if (/\.[a-z\d]{1,5}$/i.test(own)) return own;
  const extension = extensionOfType(file.mime);
  return `${own || `${slugOf(file.app) || 'app'}-${file.kind}`}${extension ? `.${extension}` : ''}`;
}
