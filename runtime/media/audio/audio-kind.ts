import { baseType } from '../../../common/media/mime-type.ts';
import type { Services } from '../../services.ts';

/** The runtime decodes `wav` and `pcm` itself, and the desktop host every compressed format. */
type AudioKind = 'wav' | 'pcm' | 'host';

const kinds: { kind: AudioKind; type: RegExp; name: RegExp }[] = [
  { kind: 'wav', type: /^audio\/(?:wav|x-wav|wave|vnd\.wave)$/, name: /\.wav$/i },
  { kind: 'pcm', type: /^audio\/(?:pcm|l16)$/, name: /\.pcm$/i },
  {
    kind: 'host',
    type: /^(?:audio\/(?:mpeg|mp3|opus|(?:x-)?(?:m4a|aac|flac))|(?:audio|video)\/(?:mp4|webm|ogg|x-matroska)|video\/quicktime)$/,
    name: /\.(?:mp3|m4a|mp4|m4v|aac|ogg|oga|opus|webm|flac|mov|mkv|mka)$/i,
  },
];

/** The name counts only where the type says nothing. */
export function audioKind(mime: string, name = ''): AudioKind | undefined {
  const type = baseType(mime);
  const byName = type === '' || type === 'application/octet-stream';
  return kinds.find((row) => (byName ? row.name.test(name) : row.type.test(type)))?.kind;
}

export function rawAudioKind(mime: string, name = ''): 'wav' | 'pcm' | undefined {
  const kind = audioKind(mime, name);
  return kind === 'host' ? undefined : kind;
}

export function hostDecodesAudio({ host }: Pick<Services, 'host'>): boolean {
  return typeof host.media?.audio === 'function';
}

export function canDecode(mime: string, name: string, hostDecodes: boolean): boolean {
  const kind = audioKind(mime, name);
  return kind === 'host' ? hostDecodes : kind !== undefined;
}
