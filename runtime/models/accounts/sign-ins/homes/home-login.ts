import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import { dropUndefined } from '../../../../../common/columns.ts';
import { asNumber, asObject, asText } from '../../../../../common/json.ts';
import { readJsonFile } from '../../../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../../../machine/files/write-file-atomic.ts';

const fileName = '.tamsel-login.json';

/** What a home tells every company on this PC about its login. */
interface HomeLogin {
  email?: string;
  /** The organisation or account behind the address, also once it is signed out. */
  who?: string;
  /** When the person signed it out. */
  signedOut?: number;
}

export function homeLogin(home: string): HomeLogin {
  const { email, who, signedOut } = asObject(readJsonFile(join(home, fileName)));
  return dropUndefined({
    email: asText(email) || undefined,
    who: asText(who) || undefined,
    signedOut: asNumber(signedOut),
  });
}

/** A home that is gone, or lies on another PC, is not made by this. */
export function writeHomeLogin(home: string, patch: HomeLogin): void {
  if (!existsSync(home)) return;
  attempt(() => writeFileAtomic(join(home, fileName), JSON.stringify({ ...homeLogin(home), ...patch })));
}
