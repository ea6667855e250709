import { groupFieldTemplates } from '../../../../common/records/secret.ts';
import { siteHost } from '../../../net/sites.ts';
import type { PlainEntry } from './read-secret-entry.ts';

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

export type ExportRow = Partial<Record<(typeof exportColumns)[number], string>>;

/** None for a group of free fields, and for a secret without a value. */
export function exportRows(entry: PlainEntry): ExportRow[] {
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

export function exportCsv(rows: readonly ExportRow[]): string {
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
