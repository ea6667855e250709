import { mebibyte } from '../../../../common/sizes.ts';
import { type FetchAttributes, flagList, imapBytes } from '../imap/response-values.ts';
import type { MessageRef } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { type ParsedMail, parseMessage } from '../mime/parse-message.ts';
import type { MailToolContext } from './mail-tool-context.ts';

export interface LoadedMessage {
  message: MessageRef;
  attributes: FetchAttributes;
  mail: ParsedMail;
  /** From here or from another program, which marked it. */
  isAnswered: boolean;
  /** It is longer than what was fetched. */
  truncated: boolean;
}

const sliceBytes = 2 * mebibyte;
/** Enough for an attachment of 25 MB; most mail servers take no more. */
const maxWholeBytes = 40 * mebibyte;

/** The first 2 MiB of a message. */
export async function loadMessage(context: MailToolContext, id: string): Promise<LoadedMessage> {
  const message = await context.mailbox.locate(id);
  const { attributes, bytes } = await loadSlice(context, message, 0);
  const truncated = Number(attributes.get('RFC822.SIZE')) > bytes.length;
  return { message, attributes, mail: parseMessage(bytes), isAnswered: isAnsweredBy(attributes), truncated };
}

export function isAnsweredBy(attributes: FetchAttributes): boolean {
  return flagList(attributes.get('FLAGS')).some((flag) => flag.toLowerCase() === '\\answered');
}

/** In slices, so that only a server that stops sending is too slow. */
export async function loadWhole(context: MailToolContext, id: string): Promise<Buffer> {
  const message = await context.mailbox.locate(id);
  const slices: Buffer[] = [];
  for (let size = 0; size < maxWholeBytes; ) {
    context.signal?.throwIfAborted();
    const { bytes } = await loadSlice(context, message, size);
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
  const attributes = (await mailbox.fetch([uid], items)).get(uid);
  target.assertCurrent?.();
  if (!attributes) throw new MailError('That message is gone (moved or deleted) – search again.');
  return { attributes, bytes: imapBytes(attributes.get('BODY[]')) };
}
