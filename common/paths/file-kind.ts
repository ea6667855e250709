export type FileKind = 'pdf' | 'image' | 'video' | 'audio' | 'file';

const kinds: [FileKind, mime: RegExp, name: RegExp][] = [
  ['pdf', /^application\/pdf/i, /\.pdf$/i],
  ['image', /^image\//i, /\.(png|jpe?g|gif|webp|avif|bmp|svg)$/i],
  ['video', /^video\//i, /\.(mp4|webm|mov|m4v|mkv|ogv)$/i],
  ['audio', /^audio\//i, /\.(mp3|wav|ogg|oga|m4a|aac|flac|opus)$/i],
];

export function fileKind(mime: string, name: string): FileKind {
  return kinds.find(([, ofMime, ofName]) => ofMime.test(mime) || ofName.test(name))?.[0] ?? 'file';
}

export function textKind(mime: string, name: string): 'markdown' | 'html' | 'plain' | undefined {
  if (fileKind(mime, name) !== 'file') return undefined;
  if (/^text\/(x-)?markdown/i.test(mime) || /\.(md|markdown)$/i.test(name)) return 'markdown';
  if (/^text\/html/i.test(mime) || /\.html?$/i.test(name)) return 'html';
  const plain = /^(text\/|application\/(json|xml))/i.test(mime) || /\.(txt|log|csv|tsv|json|xml|ya?ml)$/i.test(name);
  return plain ? 'plain' : undefined;
}
