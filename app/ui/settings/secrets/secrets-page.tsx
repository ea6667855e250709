import './secrets-page.css';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { systemId } from '../../../../common/ids.ts';
import { toldApart } from '../../../../common/named.ts';
import {
  groupFieldTemplates,
  type Listed,
  type SecretFolder,
  type SecretGroupInfo,
  type SecretInfo,
  secretRoutes,
} from '../../../../common/records/secret.ts';
import { isTamselsOwn, type SecretUse, secretUses } from '../../../../common/secrets/secret-uses.ts';
import { capitalized, countOf, firstLine } from '../../../../common/text/cut-text.ts';
import { firstListed } from '../../../../common/text/first-listed.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { dayMonth } from '../../../../common/time/format-time.ts';
import { Button } from '../../controls/button.tsx';
import { Callout } from '../../controls/callout.tsx';
import { Check } from '../../controls/choices/checkbox.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Group } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { together } from '../../controls/listen.ts';
import { runOrNotify, showToast, toastError } from '../../controls/notices/toasts.ts';
import { secretGroupList, secretList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { AddSecretsBand } from '../../secrets/add-secrets-band.tsx';
import type { FormTarget, MissingSecret } from '../../secrets/form/form-state.ts';
import { secretKindLabel } from '../../secrets/secret-labels.ts';
import { ListState } from '../list-state.tsx';

const noFolder: SecretFolder = { missing: [], notices: [] };
const maxExportIds = 200;
const exportNoticeMs = 15_000;

const routeLabels = new Map([
  ['logins', 'Logins'],
  ['payment', 'Payment'],
  ['keys', 'Keys and tokens'],
  ['servers', 'Servers'],
  ['notes', 'Notes'],
]);

export function SecretsPage() {
  const { entries, notices, error, loading, reload } = useCatalog();
  const [selection, setSelection] = useState(() => selectionOf('none'));
  const [form, setForm] = useState<{ key: string; target?: FormTarget }>();
  const mayDelete = mayDeleteSecrets();
  const selects = mayDelete || canCall('secrets.export');
  // The form of an entry that is gone would store it anew.
  const openForm = form?.target && !entries.some(({ id }) => id === form.key) ? undefined : form;

  function row(entry: SecretEntry) {
    const { id, target } = entry;
    const mayEdit = mayDelete && canCall(target.group ? 'secrets.saveGroup' : 'secrets.save');
    return (
      <SecretEntryRow
        key={id}
        entry={entry}
        selected={isSelected(selection, entry)}
        onSelect={selects ? (ticked) => setSelection(withTick(selection, id, ticked)) : undefined}
        onEdit={mayEdit ? () => setForm({ key: id, target }) : undefined}
        onDelete={mayDelete ? () => deleteEntry(entry).then(reload) : undefined}
      />
    );
  }

  function list() {
    if (error || loading || entries.length === 0)
      return (
        <Rows>
          <ListState loading={loading} error={error} empty>
            No secrets stored
          </ListState>
        </Rows>
      );
    return [...new Set(entries.map(({ route }) => route))].map((route) => {
      const own = entries.filter((entry) => entry.route === route);
      const notice = notices.find(({ id }) => id === route);
      return (
        <div key={route} class="secret-route">
          <h3>{routeLabel(route)}</h3>
          {notice && <Callout tone="warn">{notice.text}</Callout>}
          <Rows>{own.map(row)}</Rows>
        </div>
      );
    });
  }

  const actions = selects && (
    <BulkActions
      empty={entries.length === 0}
      selected={error || loading ? [] : entries.filter((entry) => isSelected(selection, entry))}
      onBase={(base) => setSelection(selectionOf(base))}
      onDeleted={reload}
    />
  );
  return (
    <Group
      title="Secrets"
      hint="Grouped by route. Agents add their own and use each by its handle; values stay encrypted and are never shown."
      actions={actions}
    >
      {canCall('secrets.save') && (
        <AddSecretsBand
          form={openForm}
          onForm={(open) => setForm(open ? { key: 'new' } : undefined)}
          onSaved={reload}
        />
      )}
      {list()}
    </Group>
  );
}

interface BulkActionsProps {
  empty: boolean;
  selected: readonly SecretEntry[];
  onBase(base: SecretSelection['base']): void;
  onDeleted(): unknown;
}

function mayDeleteSecrets(): boolean {
  return canCall('secrets.delete') && canCall('secrets.deleteGroup');
}

function BulkActions({ empty, selected, onBase, onDeleted }: BulkActionsProps) {
  const [exporting, runExport] = useBusyAction();
  const [deleting, runDelete] = useBusyAction();
  const stored = selected.filter(({ target }) => !target.missing);
  return (
    <div class="line wrap">
      <span class="line secret-bases">
        <Button variant="ghost" disabled={empty} onClick={() => onBase('all')}>
          All
        </Button>
        <Button variant="ghost" disabled={empty} onClick={() => onBase('none')}>
          None
        </Button>
      </span>
      <span class="count">{selected.length} selected</span>
      {canCall('secrets.export') && (
        <Button
          busy={exporting}
          disabled={deleting || stored.length === 0}
          onClick={() => runExport(() => exportEntries(stored), 'Could not export')}
        >
          Export
        </Button>
      )}
      {mayDeleteSecrets() && (
        <Button
          danger
          busy={deleting}
          disabled={exporting || selected.length === 0}
          onClick={() => runDelete(() => deleteEntries(selected).then(onDeleted))}
        >
          Delete
        </Button>
      )}
    </div>
  );
}

interface SecretEntryRowProps {
  entry: SecretEntry;
  selected: boolean;
  onSelect?(selected: boolean): void;
  onEdit?(): void;
  onDelete?(): void;
}

function SecretEntryRow({ entry, selected, onSelect, onEdit, onDelete }: SecretEntryRowProps) {
  const { name, hint, target } = entry;
  return (
    <div class="setting secret-entry">
      {onSelect && <Check label={`Select ${name}`} checked={selected} onChange={onSelect} />}
      <div class="text">
        <b>{name}</b>
        <FactLine entry={entry} />
      </div>
      <div class="control">
        {!target.missing &&
          (hint ? (
            <code class="muted ellipsis">{hint}</code>
          ) : (
            <code class="muted" role="img" aria-label="Hidden value">
              ••••••••
            </code>
          ))}
        {onEdit && (
          <Button variant="ghost" aria-label={`Edit ${name}`} onClick={onEdit}>
            Edit
          </Button>
        )}
        {onDelete && (
          <Button variant="ghost" aria-label={`Delete ${name}`} onClick={onDelete}>
            Delete
          </Button>
        )}
      </div>
    </div>
  );
}

function FactLine({ entry: { description = '', kind, tags, problem, usedBy, source } }: { entry: SecretEntry }) {
  const before = presentTexts([firstLine(description).trim(), secretKindLabel(kind), tags?.join(', ')]);
  const after = presentTexts([usedBy && `Used by ${usersText(usedBy)}`, source && `Saved from ${source}`]);
  return (
    <small>
      {before.join(' · ')}
      {problem && (
        <>
          {' · '}
          <span class="toned tone-warn">{problem}</span>
        </>
      )}
      {after.map((fact) => ` · ${fact}`)}
    </small>
  );
}

/** What the vault and the catalog files hold, kept current while the page is shown. */
function useCatalog() {
  const secrets = useList(secretList);
  const groups = useList(secretGroupList);
  const folder = useLoad(async () => (canCall('secrets.folder') ? rpc.call('secrets.folder') : noFolder), []);
  useEffect(() => together(rpc.on('secrets.changed', folder.reload), rpc.onOpen(folder.reload)), []);
  const { missing, notices } = folder.data ?? noFolder;
  return {
    entries: useMemo(() => secretEntries(secrets.data, groups.data, missing), [secrets.data, groups.data, missing]),
    notices,
    error: secrets.error ?? groups.error,
    loading: secrets.loading || groups.loading || folder.loading,
    reload: () => Promise.all([secrets.reload(), groups.reload(), folder.reload()]),
  };
}

/** What the person ticked or unticked since "All" or "None". An entry that arrives later follows the base. */
interface SecretSelection {
  base: 'all' | 'none';
  ticks: ReadonlyMap<string, boolean>;
}

function selectionOf(base: SecretSelection['base']): SecretSelection {
  return { base, ticks: new Map() };
}

/** Tamsel's own credentials are selected only by hand. */
function isSelected({ base, ticks }: SecretSelection, { id, usedBy }: SecretEntry): boolean {
  return ticks.get(id) ?? (base === 'all' && !isTamselsOwn(usedBy));
}

function withTick({ base, ticks }: SecretSelection, id: string, ticked: boolean): SecretSelection {
  return { base, ticks: new Map(ticks).set(id, ticked) };
}

async function deleteEntry(entry: SecretEntry): Promise<void> {
  const question = { title: `Delete ${entry.name}?`, body: whatGoesWith(entry) };
  if (await confirmDialog({ ...question, confirmLabel: 'Delete', danger: true }))
    await runOrNotify(() => remove(entry), 'Could not delete');
}

/** Only these go, whatever arrives while the question is open. */
async function deleteEntries(entries: readonly SecretEntry[]): Promise<void> {
  const [first, ...others] = entries;
  if (first && others.length === 0) return deleteEntry(first);
  const title = `Delete ${countOf(entries.length, 'entry', 'entries')}?`;
  const used = entries.flatMap(({ name, usedBy }) => (usedBy ? `${name} (by ${usersText(usedBy)})` : []));
  const stops = `In use: ${listText(used)} – that stops until a new one is saved.`;
  const names = firstListed(entries.map(({ name }) => name));
  const lost = `${names}. Agents using them lose access; your linked PCs remove them too.`;
  const body = presentTexts([lost, used.length > 0 && stops]).join(' ');
  if (!(await confirmDialog({ title, body, confirmLabel: 'Delete', danger: true }))) return;
  const failures: unknown[] = [];
  for (const entry of entries) await remove(entry).catch((error) => failures.push(error));
  if (failures.length > 0)
    toastError(failures[0], `${entries.length - failures.length} deleted – the others could not be deleted`);
}

/** One call takes a limited number of ids, and writes a file of its own. */
async function exportEntries(entries: readonly SecretEntry[]): Promise<void> {
  for (let from = 0; from < entries.length; from += maxExportIds) {
    const ids = entries.slice(from, from + maxExportIds).map(({ id }) => id);
    const { file, count, skipped } = await rpc.call('secrets.export', { ids });
    const left =
      skipped > 0 ? pcText(` ${skipped} skipped (a group of free fields, or a value this PC cannot read).`) : '';
    const title = `${countOf(count, 'entry', 'entries')} exported`;
    showToast({ title, body: `${file} – it holds every value in plain text.${left}` }, exportNoticeMs);
  }
}

function remove({ id, target }: SecretEntry): Promise<unknown> {
  return rpc.call(target.group ? 'secrets.deleteGroup' : 'secrets.delete', { id });
}

function usersText(uses: readonly SecretUse[]): string {
  return listText(uses.map((use) => secretUses[use].by));
}

function whatGoesWith({ usedBy, target: { missing, fields } }: SecretEntry): string {
  if (usedBy) return `It is used by ${usersText(usedBy)} – that stops until a new one is saved.`;
  if (missing) return 'Its file is deleted.';
  const own = fields ? `Its ${countOf(fields.length, 'field goes', 'fields go')} with it. ` : '';
  return `${own}Agents using it lose access.`;
}

/** A row of the page. */
interface SecretEntry {
  id: string;
  /** Among namesakes with what tells it apart. */
  name: string;
  createdAt?: number;
  route: string;
  kind: string;
  description?: string;
  tags?: string[];
  source?: string;
  usedBy?: readonly SecretUse[];
  /** What the person has to enter before agents can use it. */
  problem?: string;
  hint?: string;
  target: FormTarget;
}

function routeLabel(route: string): string {
  return routeLabels.get(route) ?? capitalized(route.replaceAll('-', ' '));
}

function secretEntries(
  secrets: readonly Listed<SecretInfo>[],
  groups: readonly Listed<SecretGroupInfo>[],
  missing: readonly MissingSecret[],
): SecretEntry[] {
  const singles = secrets.filter(({ group, createdBy }) => !group && createdBy !== systemId);
  const fields = new Map(groups.map(({ id }): [string, SecretInfo[]] => [id, []]));
  for (const secret of secrets) if (secret.group) fields.get(secret.group.id)?.push(secret);
  const entries: SecretEntry[] = [
    ...singles.map(singleEntry),
    ...groups.map((group) => groupEntry(group, fields.get(group.id) ?? [])),
    ...missing.map(missingEntry),
  ];
  const savedOn = ({ createdAt }: SecretEntry) => (createdAt ? dayMonth(createdAt, undefined, 0) : undefined);
  const names = toldApart(entries, ({ name }) => name, [({ hint }) => hint, ({ source }) => source, savedOn]);
  return entries
    .map((entry, at) => ({ ...entry, name: names[at] ?? entry.name, route: entry.route || 'notes' }))
    .sort(
      (a, b) =>
        placeIn(secretRoutes, a.route) - placeIn(secretRoutes, b.route) ||
        a.route.localeCompare(b.route) ||
        a.name.localeCompare(b.name),
    );
}

function singleEntry(secret: Listed<SecretInfo>): SecretEntry {
  return { ...secret, name: secret.label, problem: secret.unreadable && 'Re-enter value', target: { secret } };
}

function groupEntry(group: Listed<SecretGroupInfo>, own: SecretInfo[]): SecretEntry {
  const order = groupFieldTemplates[group.kind].map(({ field }) => field);
  const fields = own.toSorted((a, b) => placeIn(order, a.field) - placeIn(order, b.field) || a.createdAt - b.createdAt);
  return {
    ...group,
    name: group.label,
    problem: fields.some(({ unreadable }) => unreadable) ? 'Re-enter unreadable fields' : undefined,
    hint: fields.find(({ field, hint }) => hint && (field === 'username' || field === 'number'))?.hint,
    target: { group, fields },
  };
}

function missingEntry(missing: MissingSecret): SecretEntry {
  return { ...missing, description: missing.purpose, problem: 'Value missing', target: { missing } };
}

/** What the order does not name comes after all that it names. */
function placeIn(order: readonly string[], name = ''): number {
  return order.includes(name) ? order.indexOf(name) : order.length;
}
