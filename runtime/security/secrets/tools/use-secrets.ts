import { OstrelError } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { readObject } from '../../../../common/fields/params.ts';
import { secretHandle, secretHandleIds } from '../../../../common/secrets/secret-handles.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { ToolContext, ToolRun } from '../../../tools/tool-context.ts';
import { maskSecrets } from '../masking/mask-secrets.ts';
import { approveReceiver } from './approve-receiver.ts';

/** The field for variables or headers, whose values may hold handles. */
export const textsByName = is.field({ type: 'object', additionalProperties: { type: 'string' } }, (params, key) =>
  Object.fromEntries(Object.entries(readObject(params, key)).map(([name, value]) => [name, String(value)])),
);

export interface UsedSecrets {
  count: number;
  /** The text with the values in place of the handles. */
  fill(text: string): string;
  isIn(bytes: Buffer): boolean;
  /** For whatever comes back. It also knows short values and one-time codes, which the vault's own masking does not. */
  mask(text: string): string;
}

/**
 * Takes the values of the handles in these texts from the vault. `place` is the program they go to, or the site, which
 * gets what was saved for another one only when the person says so. `by`: the program that shows the site.
 */
export async function useSecrets(
  context: ToolRun,
  texts: readonly string[],
  place?: string | { site: string; by?: string },
): Promise<UsedSecrets> {
  const { services, yes } = context;
  const ids = secretHandleIds(texts.join('\n'));
  const listed = ids.length > 0 ? services.secrets.list() : [];
  const missing = ids.find((id) => !listed.some((secret) => secret.id === id));
  if (missing)
    throw new OstrelError('forbidden', `${secretHandle(missing)} is not in the secrets catalog (secrets.list).`);
  const values = new Map<string, string>();
  const isSite = typeof place === 'object';
  for (const id of ids) {
    if (isSite) await approveReceiver(context, id, place.site, place.by ? `${place.by} on ` : 'Request to ');
    values.set(id, await services.secrets.use(id, yes, isSite ? place.site : place));
  }
  return {
    count: values.size,
    fill: (text) => text.replace(/secret:\/\/([\w-]{1,128})/g, (_, id: string) => values.get(id) ?? ''),
    isIn: (bytes) => [...values.values()].some((value) => value !== '' && bytes.includes(value)),
    mask: (text) => maskSecrets(text, values),
  };
}

/** Tells the person which stored secrets a step would use. */
export function withSecretNames(
  { services }: ToolContext,
  summary: string,
  texts: readonly string[],
  how: string,
): string {
  const names = secretHandleIds(texts.join('\n')).map((id) => quoted(services.secrets.nameOf(id) ?? id, 120));
  if (names.length === 0) return summary;
  return `${summary} (with the stored ${names.length > 1 ? 'secrets' : 'secret'} ${names.join(', ')} ${how})`;
}
