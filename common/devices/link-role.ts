import type { Device } from '../records/device.ts';

/** How a linked PC stands to this one: of the same leadership, an employee's, or the company owner's. */
export type LinkRole = 'ceo' | 'employee' | 'employer';

export function linkRole({ personId, joinedAs }: Pick<Device, 'personId' | 'joinedAs'>): LinkRole {
  if (personId || joinedAs === 'colleague') return 'employee';
  return joinedAs === 'employee' ? 'employer' : 'ceo';
}
