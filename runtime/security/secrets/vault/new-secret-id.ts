import { secretHandlePattern } from '../../../../common/secrets/secret-handles.ts';
import { freeName } from '../../../../common/text/free-name.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import type { SecretStore } from './secret-store.ts';

type Named = readonly { id: string }[];
/** The vault's store: two PCs that are apart must not give one id to two secrets, or one of them would be lost. */
type Where = Pick<SecretStore, 'pc'>;

/** A free id that reads like the label. Every model sees it: label and `wanted` must be clean of the value. */
export function newSecretId(where: Where, secrets: Named, groups: Named, label: string, wanted = ''): string {
  const taken = new Set([...secrets, ...groups].map(({ id }) => id.toLowerCase()));
  return freeSecretId(where, (id) => taken.has(id), label, wanted);
}

/** `newSecretId` for a caller that would otherwise read all ids for each new one. */
export function freeSecretId({ pc }: Where, isTaken: (id: string) => boolean, label: string, wanted = ''): string {
  const own = wanted
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^[-_]+|[-_]+$/g, '')
    .slice(0, 60);
  const base = own.length >= 3 ? own : `sec_${slugOf(label.replace(secretHandlePattern, ' '), 48) || 'secret'}`;
  return freeName(pc > 1 ? `${base.slice(0, 50)}-pc${pc}` : base, isTaken, { longest: 64 });
}
