import { plainSnippet } from '../text/plain-text.ts';

/** How texts name a mailbox. */
export function mailboxLabel({ mail, name }: { mail?: { address: string }; name: string }): string {
  return plainSnippet(mail?.address, 120) || plainSnippet(name, 60) || 'a mailbox';
}
