import { attempt } from '../../../common/attempt.ts';
import { feedbackPermission } from '../../../common/security/effective-security.ts';
import type { Services } from '../../services.ts';

/** Whether agents may send reports to the maker, asked or unasked. Nothing when that cannot be told. */
export function feedbackAllowed({ security }: Pick<Services, 'security'>): boolean | undefined {
  return attempt(() => feedbackPermission(security.current()) !== 'no');
}
