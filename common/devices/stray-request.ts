import type { StrayRequest } from '../records/pairing.ts';

const kinds = { pc: 'PC', phone: 'phone', browser: 'browser' };

/** "Eve’s PC asks at Ann’s PC" */
export function strayTitle({ proposedName, name, deviceKind, at }: StrayRequest): string {
  const who = proposedName ? `${proposedName}’s ${kinds[deviceKind]}` : name;
  return `${who} asks at ${at.person}’s PC`;
}

export const strayHelp = 'Enter the code again while this PC can be reached.';
