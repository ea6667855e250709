import type { Services } from '../../services.ts';

/** As the firm calls the person for whom this PC works; nothing where it is their own. */
export function titleAtFirm({ pcs, numbers }: Pick<Services, 'pcs' | 'numbers'>): string | undefined {
  if (!pcs.hasEmployer()) return undefined;
  const self = numbers.self();
  const person = self && numbers.user(self.user);
  // Until the firm has said who they are there, they still count as the head of their own.
  return (person?.role === 'member' && person.title) || 'Employee';
}
