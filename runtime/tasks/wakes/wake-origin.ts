import { jsonObject, type Row, toJson } from '../../../common/columns.ts';
import { appSource, mailOriginKey, normalizeOrigin, type Origin } from '../../../common/origin.ts';

const appPrefix = appSource('');

/** Work started by new mail always carries a mail part: one that names no message permits nothing. */
export function withMailProvenance(origin: Origin | undefined): Origin | undefined {
  if (!origin || mailOriginKey(origin)) return origin;
  const isNewMail = origin.source.startsWith(appPrefix) && origin.label.startsWith('New mail in ');
  return isNewMail ? { ...origin, ...unknownMail(origin.source) } : origin;
}

export function mailOriginJson(origin: Origin | undefined): string | null {
  if (!mailOriginKey(origin)) return null;
  return toJson({ mailProvenance: origin?.mailProvenance, mailScope: origin?.mailScope });
}

export function originFromRow(row: Row): Origin | undefined {
  if (!row.source) return undefined;
  const source = String(row.source);
  const mail = row.mail_origin === null ? {} : (jsonObject(row.mail_origin) ?? unknownMail(source));
  return withMailProvenance(normalizeOrigin({ ...mail, source, label: row.source_label }));
}

function unknownMail(source: string): Pick<Origin, 'mailProvenance'> {
  return { mailProvenance: { appId: source.slice(appPrefix.length), messageIds: [] } };
}
