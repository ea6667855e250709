import { redactText } from '../../common/redaction/redact-text.ts';
import type { Services } from '../services.ts';

/** Known secrets go by their handles; whatever looks like a secret or names a person goes by its pattern. */
export function redactForMaker({ secrets }: Pick<Services, 'secrets'>, text: string): string {
  return redactText(secrets.redact(text));
}
