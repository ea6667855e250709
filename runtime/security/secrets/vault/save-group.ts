import { throwNotFound } from '../../../../common/errors.ts';
import type { SecretGroupInfo, SecretInfo } from '../../../../common/records/secret.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { SecretVault } from '../secret-vault.ts';
import { maxLabelChars } from './filing.ts';
import { guardChange } from './guard-change.ts';
import type { PlannedField } from './plan-fields.ts';
import { planGroup, type SaveGroupRequest } from './plan-group.ts';
import { sealValue } from './seal-value.ts';
import { groupInfo } from './secret-info.ts';
import type { GroupRow, SecretRow, WrittenRow } from './secret-store.ts';

export interface SavedGroup {
  group: SecretGroupInfo;
  /** All it has, oldest first. */
  fields: SecretInfo[];
}

/** All values are encrypted before anything is written, so others see the old group or the whole new one. */
export async function saveGroup(
  vault: SecretVault,
  request: SaveGroupRequest,
  createdBy?: string,
): Promise<SavedGroup> {
  const { store, options } = vault;
  const ciphers: (Uint8Array | undefined)[] = [];
  for (const { existing, value } of planGroup(vault, request).planned) {
    ciphers.push(value && (await sealValue(vault, existing, value.stored)));
  }
  // Planned again after the wait: meanwhile another save may have changed the group.
  const { group, planned, untouched, remove } = planGroup(vault, request, createdBy);
  const rows = [...planned, ...untouched].map((field, index) => fieldRow(group, field, ciphers[index]));
  for (const [index, { existing, value }] of [...planned, ...untouched].entries()) {
    const row = rows[index];
    if (existing && row && !value) guardChange(vault, existing, row, group);
  }
  store.putGroup(group, rows, remove);

  for (const id of remove) vault.forget(id);
  for (const { id, kind, value } of planned) if (value) vault.teach(id, kind, value.stored);
  options.log?.info('secret group saved', { id: group.id, fields: planned.length, removed: remove.length });
  vault.changed(group.id, ...planned.map(({ id }) => id), ...remove);
  const saved = store.group(group.id) ?? throwNotFound('Group');
  return { group: groupInfo(saved), fields: store.fieldsOf(group.id).map((row) => vault.info(row, saved)) };
}

function fieldRow(
  group: WrittenRow<GroupRow>,
  { id, field, kind, existing, value }: PlannedField,
  cipher: Uint8Array | undefined,
): WrittenRow<SecretRow> {
  return {
    id,
    label: firstChars(`${group.label} · ${field}`, maxLabelChars),
    kind,
    cipher: cipher ?? existing?.cipher ?? null,
    hint: (value ?? existing)?.hint ?? null,
    description: existing?.description ?? null,
    route: null,
    tags: [],
    source: existing?.source ?? null,
    groupId: group.id,
    field,
    createdAt: group.createdAt,
    createdBy: null,
    conversationId: null,
  };
}
