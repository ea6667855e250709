import { countOf } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { plansForMembers } from '../../sync/members/plans-for-members.ts';

const maxNamed = 5;

/** The sign-ins of plans that a removed PC was given work on there: only their provider ends them. */
export function tellKeptLogins(
  { accounts, kv, notifications }: Pick<Services, 'accounts' | 'kv' | 'notifications'>,
  pcNames: readonly string[],
): void {
  // An employer's plans are for the employer to end.
  const logins = plansForMembers({ accounts, kv }).map(({ label, email }) => (email ? `${label} (${email})` : label));
  if (pcNames.length === 0 || logins.length === 0) return;
  const more = logins.length > maxNamed ? [countOf(logins.length - maxNamed, 'other plan')] : [];
  notifications.notify({
    kind: 'important',
    title: `${pcNames.join(', ')} may still use the company's plans`,
    body: `It was given the sign-ins of ${[...logins.slice(0, maxNamed), ...more].join(', ')}. They work there until you sign out everywhere at the provider, and sign in here again.`,
    route: '#/settings/models',
  });
}
