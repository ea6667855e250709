import type { SecretInfo } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';

export function secretName({ label, group, field }: SecretInfo): string {
  return group ? `${field ?? 'field'} of ${group.label}` : label;
}

export function handlesByField(fields: readonly SecretInfo[]): Record<string, string> {
  return Object.fromEntries(fields.map(({ field = 'field', id }) => [field, secretHandle(id)]));
}
