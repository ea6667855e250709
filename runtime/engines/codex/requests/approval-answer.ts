import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';

const decisions = { allowed: 'accept', refused: 'decline' };
const olderDecisions = { allowed: 'approved', refused: 'denied' };

/** Never for the session: the next step like it is asked about again. */
export type Grant = keyof typeof decisions;

export const approvalMethods = new Map<
  string,
  { kind: 'command' | 'fileChange' | 'permissions'; decisions?: typeof decisions }
>([
  ['item/commandExecution/requestApproval', { kind: 'command', decisions }],
  ['execCommandApproval', { kind: 'command', decisions: olderDecisions }],
  ['item/fileChange/requestApproval', { kind: 'fileChange', decisions }],
  ['applyPatchApproval', { kind: 'fileChange', decisions: olderDecisions }],
  ['item/permissions/requestApproval', { kind: 'permissions' }],
]);

export function approvalAnswer(method: string, { permissions }: JsonObject, grant: Grant): JsonObject {
  const known = approvalMethods.get(method);
  if (!known) return {};
  if (known.decisions) return { decision: known.decisions[grant] };
  return { permissions: grant === 'refused' ? {} : asObject(permissions), scope: 'turn' };
}
