import type { AppPermission } from '../../../../common/blocks/message/app-attrs.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';

/** A grant holds for these permissions and this code only, since an agent can edit its message. */
export function grantOf(permissions: AppPermission[], html: string): string {
  return `${permissions.join(' ')}:${fnvKey(html)}`;
}

export function readAppGrants(): JsonObject {
  return asObject(readLocalJson('ot.appGrants'));
}

export function grantApp(key: string, grant: string): void {
  writeLocal('ot.appGrants', JSON.stringify({ ...readAppGrants(), [key]: grant }));
}
