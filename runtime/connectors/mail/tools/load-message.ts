import { mebibyte } from '../../../../common/sizes.ts';
import type { ImapValue } from '../imap/parse-list.ts';
import { imapText, listOf } from '../imap/response-values.ts';
import type { FoundLetter } from '../mailbox/found-letters.ts';
import type { MessageRef } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { type HeaderParams, parseParams } from '../mime/header-params.ts';
import { type ParsedMail, parseMessage } from '../mime/parse-message.ts';
import { attachmentName, type MailAttachment } from '../mime/walk-parts.ts';
import type { MailToolContext } from './mail-tool-context.ts';

export interface LoadedMessage {
  message: MessageRef;
  letter: FoundLetter;
  mail: ParsedMail;
  /** From here or from another program, which marked it. */
  isAnswered: boolean;
  /** It is longer than what was fetched. */
  truncated: boolean;
}

const sliceBytes = 2 * mebibyte;
/** Enough for an attachment of 25 MB; most mail servers take no more. */
const maxWholeBytes = 40 * mebibyte;
const maxParts = 1000;
const maxTexts = 20;
const maxTextBytes = 100_000;

/** The first 2 MiB of a message. */
export async function loadMessage(context: MailToolContext, id: string): Promise<LoadedMessage> {
  const message = await context.mailbox.locate(id);
  const letter = await loadSlice(context, message, 0);
  const bytes = letter.bytes();
  const truncated = letter.size > bytes.length;
  return { message, letter, mail: parseMessage(bytes), isAnswered: letter.is('answered'), truncated };
}

/** In slices, so that only a server that stops sending is too slow. */
export async function loadWhole(context: MailToolContext, id: string): Promise<Buffer> {
  const message = await context.mailbox.locate(id);
  const slices: Buffer[] = [];
  for (let size = 0; size < maxWholeBytes; ) {
    context.signal?.throwIfAborted();
    const bytes = (await loadSlice(context, message, size)).bytes();
    // Only this is the end: a server may give less than was asked for, and be wrong about a message's size.
    if (bytes.length === 0) return Buffer.concat(slices);
    slices.push(bytes);
    size += bytes.length;
  }
  throw new MailError(`That message is larger than ${maxWholeBytes / mebibyte} MB.`);
}

async function loadSlice({ mailbox, target }: MailToolContext, { uid }: MessageRef, from: number) {
  target.assertCurrent?.();
  const items = `FLAGS RFC822.SIZE BODY.PEEK[]<${from}.${sliceBytes}>`;
  const letter = (await mailbox.fetch([uid], items)).get(uid);
  target.assertCurrent?.();
  if (!letter) throw new MailError('That message is gone (moved or deleted) – search again.');
  return letter;
}

/** A part as the server describes it. */
interface DescribedPart extends MailAttachment {
  /** Such as "2.1". */
  section: string;
  isText: boolean;
  /** Another part says the same. */
  isTwin?: boolean;
}

interface WholeMail extends Pick<ParsedMail, 'text' | 'attachments'> {
  /** Some of the text is still missing. */
  truncated: boolean;
  /** There may be attachments that are not listed. */
  maybeMore: boolean;
}

/** Completes a mail of which only the start was read: a phone writes its words behind the pictures. */
export async function withLaterParts(
  { mailbox }: MailToolContext,
  { uid }: MessageRef,
  { text, attachments, leaves }: ParsedMail,
): Promise<WholeMail> {
  const structure = (await mailbox.fetch([uid], 'BODYSTRUCTURE')).get(uid)?.structure;
  const parts = describedParts(structure, '').slice(0, maxParts);
  if (parts.length === 0) return { text, attachments, truncated: true, maybeMore: true };
  const later = parts.slice(leaves).filter(({ isText, isTwin }) => isText && !isTwin);
  const texts = [text];
  for (const { section } of later.slice(0, maxTexts)) {
    const items = `BODY.PEEK[${section}.MIME] BODY.PEEK[${section}]<0.${maxTextBytes}>`;
    const found = (await mailbox.fetch([uid], items)).get(uid);
    if (!found) continue;
    const [header, body] = [found.bytes(`${section}.MIME`), found.bytes(section)];
    texts.push(parseMessage(Buffer.concat([header, Buffer.from('\r\n'), body])).text);
  }
  return {
    text: texts.filter((piece) => piece.trim()).join('\n\n'),
    attachments: parts.filter(({ isText }) => !isText).map(({ name, type, size }) => ({ name, type, size })),
    truncated: later.length > maxTexts || parts[leaves - 1]?.isText === true,
    maybeMore: false,
  };
}

/** Without those that hold others, in the order of the message. */
function describedParts(value: ImapValue | undefined, section: string): DescribedPart[] {
  const fields = listOf(value);
  if (!Array.isArray(fields[0])) return fields.length > 0 ? [describedPart(fields, section || '1')] : [];
  const end = fields.findIndex((field) => !Array.isArray(field));
  const inner = fields
    .slice(0, end < 0 ? undefined : end)
    .flatMap((part, at) => describedParts(part, `${section}${section && '.'}${at + 1}`));
  // The last alternative says all that the others say.
  if (/^alternative$/i.test(imapText(fields[end]) ?? '')) {
    for (const part of inner.filter(({ isText }) => isText).slice(0, -1)) part.isTwin = true;
  }
  return inner;
}

function describedPart(fields: ImapValue[], section: string): DescribedPart {
  const [major, minor, , , , encoding, octets] = fields;
  const type = `${imapText(major)}/${imapText(minor)}`.toLowerCase();
  // Texts and messages have fields of their own in between.
  const extra = type.startsWith('text/') ? 1 : type === 'message/rfc822' ? 3 : 0;
  const [kind, given] = listOf(fields[8 + extra]);
  const name = attachmentName(headerOf(type, fields[2]), headerOf(imapText(kind) ?? '', given));
  // Four digits for three bytes, in lines of 76.
  const share = /base64/i.test(imapText(encoding) ?? '') ? 57 / 78 : 1;
  return { section, type, name: name ?? '', isText: name === undefined, size: Math.round(Number(octets) * share) || 0 };
}

/** The header that the server took apart, with all that its parameters may have encoded. */
function headerOf(value: string, params: ImapValue | undefined): HeaderParams {
  const texts = listOf(params).map((text) => imapText(text) ?? '');
  const pairs = texts.flatMap((text, at) => (at % 2 ? `; ${texts[at - 1]}="${text.replace(/["\\]/g, '\\$&')}"` : []));
  return parseParams(value + pairs.join(''));
}
