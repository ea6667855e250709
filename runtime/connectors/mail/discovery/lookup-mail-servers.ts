import { refuseNotBuilt } from '../../../not-built.ts';
import type { Outside } from '../../../outside/outside.ts';
import type { MailServer } from '../mail-server.ts';

/** `user` only where the provider wants another login than the address. `unsupported` is a text for the person. */
export type MailLookup = { imap: MailServer; smtp: MailServer; user?: string } | { unsupported: string };

/** Finds the servers of an address. Never throws. */
export async function lookupMailServers(_address: string, _outside: Outside): Promise<MailLookup> {
  return refuseNotBuilt('mail server discovery');
}
