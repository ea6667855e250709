import type { SecretCare } from '../../../common/browser/side-request.ts';
import type { SecretKind } from '../../../common/records/secret.ts';

export function careOf(kind: SecretKind | undefined): SecretCare {
  if (kind === 'text') return 'shown';
  return kind === 'password' || kind === 'card' ? 'secret-field' : 'covered';
}
