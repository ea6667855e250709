import type { Result } from '../../../common/methods/methods.ts';
import type { Services } from '../../services.ts';

/** The PCs that send what has changed since a backup. On a member's PC the company's records are views of its own. */
export function otherPcs(pcs: Services['pcs']): Result<'system.restoreStatus'>['others'] {
  const names = pcs.linked().flatMap((pc) => (pcs.roleOf(pc) === 'employee' ? [] : (pcs.nameOf(pc.id) ?? pc.name)));
  return names.length > 0 ? { names, mayPutBack: !pcs.hasEmployer() && !pcs.isMembers() } : undefined;
}

/**
 * Whether only colleagues' PCs have the company beside this one. They send none of it back, and would go on with what they
 * have seen since the backup: so its records have to count as the latest.
 */
export function onlyColleaguesFollow(pcs: Services['pcs']): boolean {
  return !pcs.hasEmployer() && !pcs.isMembers() && !otherPcs(pcs) && pcs.linked().length > 0;
}
