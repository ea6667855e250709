import { dropUndefined } from '../../../common/columns.ts';
import type { Listed, SecretFacts } from '../../../common/records/secret.ts';

/** The count of uses only orders the agents' catalog; no page shows it. */
export function secretView<Entry extends SecretFacts>(entry: Entry, usedByApp = false): Listed<Entry> {
  return dropUndefined({ ...entry, uses: undefined, usedByApp: usedByApp || undefined });
}
