import { eachField, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import { unturned } from '../text/unturned.ts';

export interface StoredFile {
  /** The SHA-256 of the content. */
  id: string;
  name: string;
  mime: string;
  size: number;
  createdAt: number;
  textPreview?: string;
  width?: number;
  height?: number;
  durationMs?: number;
}

export function fileFromRow(row: Row): StoredFile {
  return eachField({
    id: String(row.id),
    name: unturned(row.name),
    mime: String(row.mime),
    size: Number(row.size),
    createdAt: Number(row.created_at),
    textPreview: textOrUndefined(row.text_preview)?.slice(0, 400) || undefined,
    width: numberOrUndefined(row.width),
    height: numberOrUndefined(row.height),
    durationMs: numberOrUndefined(row.duration_ms),
  });
}
