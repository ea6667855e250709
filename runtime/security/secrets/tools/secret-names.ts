import type { SecretInfo } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';

export function secretName({ label, group, field }: SecretInfo): string {
  return group ? `${field ?? 'field'} of ${group.label}` : label;
}

export function handlesByField(fields: readonly SecretInfo[]): Record<string, string> {
  return Object.fromEntries(fields.map(({ field = 'field', id }) => [field, secretHandle(id)]));
}

/** Others are not told which entries there are. */
export function refusedUnknown({ services, runId }: ToolContext, ids: readonly string[] = []): string | undefined {
  if (ids.length === 0 || colleagueView(services, runId)) return undefined;
  const known = [...services.secrets.list(), ...services.secrets.groups()].map(({ id }) => id);
  return ids.some((id) => known.includes(id)) ? undefined : 'None of these ids is an entry: secrets.list shows them.';
}
