import { type FetchAttributes, imapText } from '../imap/response-values.ts';
import type { MessageRef } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { type ParsedMail, parseMessage } from '../mime/parse-message.ts';
import type { MailToolContext } from './mail-tool-context.ts';

interface LoadedMessage {
  message: MessageRef;
  attributes: FetchAttributes;
  mail: ParsedMail;
  /** It is longer than what was fetched. */
  truncated: boolean;
}

const readItems = 'FLAGS RFC822.SIZE BODY.PEEK[]<0.2097152>';

/** The first 2 MiB of a message. */
export async function loadMessage({ mailbox, target }: MailToolContext, id: string): Promise<LoadedMessage> {
  const message = await mailbox.locate(id);
  target.assertCurrent?.();
  const attributes = (await mailbox.fetch([message.uid], readItems)).get(message.uid);
  target.assertCurrent?.();
  if (!attributes) throw new MailError('That message is gone (moved or deleted) – search again.');
  const body = attributes.get('BODY[]');
  const raw = body instanceof Buffer ? body : Buffer.from(imapText(body) ?? '');
  const truncated = Number(attributes.get('RFC822.SIZE')) > raw.length;
  return { message, attributes, mail: parseMessage(raw), truncated };
}
