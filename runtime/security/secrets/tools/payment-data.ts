import type { Services } from '../../../services.ts';
import { isPaymentSecret } from '../secret-refusal.ts';

export function namesPaymentData({ secrets }: Pick<Services, 'secrets'>, ids: readonly string[]): boolean {
  return ids.some((id) => {
    const { row, group } = secrets.find(id) ?? {};
    return (
      row !== undefined &&
      isPaymentSecret({ kind: row.kind, groupKind: group?.kind, route: (group ?? row).route ?? null })
    );
  });
}
