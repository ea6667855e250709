import { baseType } from '../../../common/media/mime-type.ts';
import type { MediaKind } from '../../../common/records/media-entry.ts';
import { encodingOf } from '../../../common/text/text-encoding.ts';
import { looksLikeText, sniffMime } from '../../../machine/files/sniff-mime.ts';

const textTypes = new Map(
  Object.entries({
    md: 'text/markdown',
    markdown: 'text/markdown',
    csv: 'text/csv',
    tsv: 'text/tab-separated-values',
    json: 'application/json',
    html: 'text/html',
    htm: 'text/html',
    css: 'text/css',
    js: 'text/javascript',
    mjs: 'text/javascript',
    ts: 'text/x-typescript',
    tsx: 'text/x-typescript',
    xml: 'application/xml',
    svg: 'image/svg+xml',
    yaml: 'application/yaml',
    yml: 'application/yaml',
    srt: 'application/x-subrip',
    vtt: 'text/vtt',
  }),
);

/** What spreadsheets and older programs write in other encodings than UTF-8. */
const plainTypes = ['txt', 'csv', 'tsv', 'srt'];

const officeTypes = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  odt: 'application/vnd.oasis.opendocument.text',
  ods: 'application/vnd.oasis.opendocument.spreadsheet',
  odp: 'application/vnd.oasis.opendocument.presentation',
};

export type OfficeKind = keyof typeof officeTypes;

const officeKinds = Object.keys(officeTypes) as OfficeKind[];

const documentType =
  /^(?:text\/|application\/(?:pdf|json|xml|yaml|rtf|epub\+zip|msword|vnd\.(?:ms-|openxmlformats-officedocument|oasis\.opendocument)))/;

/** The type that a stored file gets. The bytes decide; a sender's claim of a text type is never believed. */
export function decideMime(head: Buffer, name: string, hint = ''): string {
  const sniffed = sniffMime(head);
  const extension = /\.([a-z\d]{1,10})$/i.exec(name)?.[1]?.toLowerCase() ?? '';
  const office = sniffed === 'application/zip' && officeKind(extension);
  if (sniffed) return office ? officeTypes[office] : sniffed;
  const isText = looksLikeText(head) || (plainTypes.includes(extension) && encodingOf(head) !== undefined);
  if (head.length > 0 && isText) return textTypes.get(extension) ?? 'text/plain';
  return /^(?!text\/)[a-z]+\/[a-z\d.+-]{1,100}$/i.test(hint) ? hint.toLowerCase() : 'application/octet-stream';
}

export function mediaKindOf(mime: string): MediaKind {
  const type = baseType(mime);
  const kind = (['image', 'audio', 'video'] as const).find((kind) => type.startsWith(`${kind}/`));
  return kind ?? (documentType.test(type) ? 'document' : 'other');
}

export function isAudioOrVideo(mime: string): boolean {
  return ['audio', 'video'].includes(mediaKindOf(mime));
}

export function isTextMime(mime: string): boolean {
  return mime.startsWith('text/') || [...textTypes.values()].includes(mime);
}

/** By type or by extension. */
export function officeKind(typeOrName: string): OfficeKind | undefined {
  const given = baseType(typeOrName);
  return officeKinds.find((kind) => given === kind || given === officeTypes[kind]);
}

export function hasExtractableText(mime: string): boolean {
  return isTextMime(mime) || mime === 'application/pdf' || officeKind(mime) !== undefined;
}
