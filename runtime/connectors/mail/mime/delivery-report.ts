import { openAttachments, parseMessage } from './parse-message.ts';
import { firstHeader, splitHeaders } from './split-headers.ts';

const originals = /^(message\/(rfc822|global|rfc822-headers|global-headers)|text\/rfc822-headers)$/;

/**
 * The Message-ID of the letter that did not arrive, from a mail server's report. None for a report that it did, or that it
 * is only late.
 */
export function failedLetter(raw: Buffer): string | undefined {
  const parts = openAttachments(raw);
  const status = parts.find(({ type }) => /^message\/(global-)?delivery-status$/.test(type))?.bytes.toString('latin1');
  const actions = [...(status ?? '').matchAll(/^Action:[ \t]*([a-z]+)/gim)].map(([, action = '']) =>
    action.toLowerCase(),
  );
  if (actions.length > 0 && !actions.includes('failed')) return undefined;
  const original = parts.find(({ type }) => originals.test(type));
  const id = original && firstHeader(splitHeaders(original.bytes).headers, 'message-id');
  // Some servers only quote the letter.
  const quoted = id ?? /^[> ]*Message-ID:[ \t]*(<[^\s<>]+>)/im.exec(parseMessage(raw).text)?.[1];
  return /<[^\s<>]+>/.exec(quoted ?? '')?.[0];
}
