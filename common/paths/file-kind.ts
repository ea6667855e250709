type FileKind = 'pdf' | 'image' | 'video' | 'audio' | 'file';

const kinds: [FileKind, mime: RegExp, name: RegExp][] = [
  ['pdf', /^application\/pdf/i, /\.pdf$/i],
  ['image', /^image\//i, /\.(png|jpe?g|gif|webp|avif|bmp|svg)$/i],
  ['video', /^video\//i, /\.(mp4|webm|mov|m4v|mkv|ogv)$/i],
  ['audio', /^audio\//i, /\.(mp3|wav|ogg|oga|m4a|aac|flac|opus)$/i],
];

const plainMime = /^(text\/|application\/(json|xml|(x-)?yaml|x-ndjson)\s*(;|$))/i;
const plainName = /\.(txt|log|[ct]sv|jsonl?|ya?ml|toml|ini|xml|tsx?|m?js|py|ps1|sh|sql|css|srt|vtt)$/i;

export function fileKind(mime: string, name: string): FileKind {
  return kinds.find(([, ofMime, ofName]) => ofMime.test(mime) || ofName.test(name))?.[0] ?? 'file';
}

export function textKind(mime: string, name: string): 'markdown' | 'html' | 'plain' | undefined {
  if (fileKind(mime, name) !== 'file') return undefined;
  if (/^text\/(x-)?markdown/i.test(mime) || /\.(md|markdown|mdx)$/i.test(name)) return 'markdown';
  if (/^text\/html/i.test(mime) || /\.html?$/i.test(name)) return 'html';
  return plainMime.test(mime) || plainName.test(name) ? 'plain' : undefined;
}
