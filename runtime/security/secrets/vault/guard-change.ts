import type { GroupKind, SecretKind } from '../../../../common/records/secret.ts';
import { siteSources } from '../../../net/sites.ts';
import { isPaymentSecret } from '../secret-refusal.ts';
import type { SecretVault } from '../secret-vault.ts';
import type { SecretRow } from './secret-store.ts';

/** What protects a stored value: whether it pays, and which sites may have it. */
interface Filed {
  kind: SecretKind;
  source: string | null;
}

interface FiledGroup {
  kind: GroupKind;
  source: string | null;
  route: string | null;
}

/** What a change would do to the protection of a value that stays. */
export interface LooserSecret {
  /** It would no longer count as payment data. */
  leavesPayment: boolean;
  /** Other sites would get it unasked. */
  changesSite: boolean;
}

/** Fails when the value would be less protected and whoever changes it may not do that. */
export function guardChange(
  { store, options }: SecretVault,
  before: SecretRow,
  after: Filed & { route: string | null },
  group?: FiledGroup,
): void {
  const held = store.group(before.groupId);
  const pays = (secret: Filed & { route: string | null }, of?: FiledGroup) =>
    isPaymentSecret({ kind: secret.kind, groupKind: of?.kind, route: (of ?? secret).route });
  const sites = siteSources(before.source, held?.source);
  const next = siteSources(after.source, group?.source);
  const leavesPayment = pays(before, held) && !pays(after, group);
  const changesSite = sites.length > 0 && (next.length === 0 || next.some((site) => !sites.includes(site)));
  if (leavesPayment || changesSite) options.guardLoosening?.({ leavesPayment, changesSite });
}
