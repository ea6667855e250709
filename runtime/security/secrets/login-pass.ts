import { firstChars } from '../../../common/text/cut-text.ts';
import type { LoginPass } from '../gate/gate-request.ts';
import type { GroupRow, SecretRow } from './vault/secret-store.ts';

export function loginPass({ id, label, createdAt, source }: SecretRow | GroupRow, site: string): LoginPass {
  return { id, entry: `${createdAt} ${source ?? ''}`, label: firstChars(label, 60), site };
}
