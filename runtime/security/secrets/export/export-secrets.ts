import { dropUndefined } from '../../../../common/columns.ts';
import {
  type ExportSummary,
  type GroupKind,
  groupFieldTemplates,
  type SecretKind,
} from '../../../../common/records/secret.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { siteHost } from '../../../net/sites.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { audioPortSecretId, isPaymentSecret } from '../secret-refusal.ts';
import type { SecretVault } from '../secret-vault.ts';
import { otpauthUrl, readTotpStored } from '../totp/totp-key.ts';
import type { KnowsUses } from '../uses-of-secrets.ts';
import { effectiveRoute } from '../vault/filing.ts';
import type { GroupRow, SecretRow } from '../vault/secret-store.ts';
import { exportTarget, writeExportFile } from './export-file.ts';
import { ownedSecretEntries } from './owned-entries.ts';

const exportColumns = [
  'name',
  'url',
  'username',
  'password',
  'note',
  'totp',
  'kind',
  'description',
  'tags',
  'route',
  'number',
  'expiry',
  'cvc',
  'holder',
] as const;

interface ExportRequest {
  ids?: readonly string[];
  route?: string;
  /** An absolute path of a file or a folder. */
  file?: string;
  withoutPayment?: boolean;
  /** Leaves out the token that speaks as the person, which no agent may use. */
  byAgent?: boolean;
}

/** Writes entries with their values into a new CSV file, which an import reads back. */
export async function exportSecrets(
  services: KnowsUses & Pick<Services, 'clock' | 'log' | 'paths' | 'outside'>,
  request: ExportRequest,
): Promise<ExportSummary> {
  const { secrets, clock } = services;
  const named = request.ids ?? ownedSecretEntries(services, 'export', request.route).map(({ id }) => id);
  const rows: ExportRow[] = [];
  const notFound: string[] = [];
  let [count, skipped, payment] = [0, 0, 0];
  for (const id of new Set(named.map((id) => secrets.find(id)?.row.groupId ?? id))) {
    // Reading never waits for real, so a large vault would hold up every other call.
    await nextRound();
    const isWithheld = request.byAgent && id === audioPortSecretId;
    const entry = isWithheld ? 'unread' : await readSecretEntry(secrets, id).catch(() => 'unread' as const);
    if (!entry) notFound.push(id);
    else if (entry === 'unread') skipped++;
    else if (request.withoutPayment && isPayment(entry)) payment++;
    else {
      const own = exportRows(entry);
      rows.push(...own);
      if (own.length > 0) count++;
      else skipped++;
    }
  }
  const name = `tamsel-secrets-${localDate(clock.now(), personZone(services))}.csv`;
  const file = writeExportFile(exportTarget(services, request.file, name), exportCsv(rows));
  services.log.info('secrets exported', { count, skipped });
  return dropUndefined({
    file,
    count,
    skipped,
    notFound: notFound.length > 0 ? notFound : undefined,
    payment: payment || undefined,
  });
}

function isPayment(entry: PlainEntry): boolean {
  const { route } = entry;
  if (!entry.group) return isPaymentSecret({ kind: entry.kind, route });
  return entry.fields.some(({ kind }) => isPaymentSecret({ kind, groupKind: entry.kind, route }));
}

type ExportRow = Partial<Record<(typeof exportColumns)[number], string>>;

/** None for a group of free fields, and for a secret without a value. */
function exportRows(entry: PlainEntry): ExportRow[] {
  const { label: name, kind, route } = entry;
  const shared = {
    url: urlOf(entry.source ?? ''),
    description: entry.description ?? '',
    tags: entry.tags.join('; '),
    route,
  };
  const main: ExportRow = { ...shared, name, kind };
  if (!entry.group) return entry.value ? [{ ...main, password: entry.value }] : [];
  if (entry.kind === 'other') return [];

  const own = groupFieldTemplates[entry.kind].map(({ field }) => field);
  const rows = [main];
  for (const { field, kind, value } of entry.fields) {
    if (!value) continue;
    const column = /^notes?$/.test(field)
      ? 'note'
      : exportColumns.find((known) => known === field && own.includes(field));
    if (column && !main[column]) main[column] = value;
    else rows.push({ ...shared, name: `${name} · ${field}`, kind, password: value });
  }
  return rows;
}

function exportCsv(rows: readonly ExportRow[]): string {
  const line = (row: ExportRow) => exportColumns.map((column) => `"${row[column]?.replaceAll('"', '""') ?? ''}"`);
  return [exportColumns, ...rows.map(line)].map((cells) => `${cells.join(',')}\n`).join('');
}

function urlOf(source: string): string {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(source)) return source;
  // The form that an import reads back as this app.
  const app = /^android app ([\w.]+)$/.exec(source)?.[1];
  if (app) return `android://@${app}`;
  return siteHost(source) ? `https://${source}` : '';
}

interface PlainField {
  id: string;
  field: string;
  kind: SecretKind;
  value?: string;
}

/** An entry with its values in the clear. */
type PlainEntry = Pick<GroupRow, 'label' | 'description' | 'source' | 'tags'> & { route: string } & (
    | { group: true; kind: GroupKind; fields: PlainField[] }
    | { group: false; kind: SecretKind; value?: string }
  );

/** Nothing for an id that is no group and no secret of its own. It throws when this PC cannot decrypt a value. */
async function readSecretEntry({ store, options }: SecretVault, id: string): Promise<PlainEntry | undefined> {
  const plainValue = async ({ cipher, kind }: SecretRow) => {
    if (!cipher) return undefined;
    const stored = await options.host.decrypt(cipher);
    return kind === 'totp' ? otpauthUrl(readTotpStored(stored)) : stored;
  };
  const group = store.group(id);
  if (group) {
    const fields: PlainField[] = [];
    for (const row of store.fieldsOf(id)) {
      fields.push({ id: row.id, field: row.field ?? '', kind: row.kind, value: await plainValue(row) });
    }
    return { ...wordsOf(group), group: true, kind: group.kind, fields };
  }
  const row = store.secret(id);
  if (!row || row.groupId) return undefined;
  return { ...wordsOf(row), group: false, kind: row.kind, value: await plainValue(row) };
}

function wordsOf(entry: GroupRow | SecretRow) {
  const { label, description, source, tags } = entry;
  return { label, description, source, tags, route: effectiveRoute(entry) };
}
