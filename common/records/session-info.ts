import type { Person } from './person.ts';

/** The answer of `session.info`. */
export interface SessionInfo {
  kind: 'owner' | 'device' | 'person';
  secure: boolean;
  /** On a plain line: where the same pages are over https. */
  secureUrl?: string;
  /** Opens stored files by their plain addresses, for a while. */
  fileTicket?: string;
  /** The sections of the app that this caller is shown. */
  capabilities: string[];
  allowedMethods: string[];
  /** The methods that would be open over a secure connection. */
  insecure: string[];
  person?: Pick<Person, 'id' | 'name' | 'title' | 'scopes' | 'role'>;
}
