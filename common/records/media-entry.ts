import { eachField, jsonList, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import { unturned } from '../text/unturned.ts';

export const mediaKinds = ['image', 'audio', 'video', 'document', 'other'] as const;
export type MediaKind = (typeof mediaKinds)[number];

export const mediaLimits = { descriptionChars: 4000, tags: 30, tagChars: 60, listed: 100, maxListed: 500 };

export interface Thumbnail {
  mime: 'image/jpeg' | 'image/png';
  dataBase64: string;
}

/** What the headers of a file tell. `kind` is there when a file of a video's type holds only sound. */
export interface MediaFacts {
  kind?: MediaKind;
  width?: number;
  height?: number;
  durationMs?: number;
  pages?: number;
}

/** A stored file in the media library. */
export interface MediaEntry extends MediaFacts {
  fileId: string;
  /** The first chat that showed it. */
  conversationId?: string;
  kind: MediaKind;
  mime: string;
  name: string;
  size: number;
  /** A playable copy of a video. */
  previewFileId?: string;
  description?: string;
  tags?: string[];
  describedBy?: string;
  describedAt?: number;
  createdAt: number;
  updatedAt: number;
}

export function mediaFromRow(row: Row): MediaEntry {
  const tags = jsonList<string>(row.tags);
  return eachField({
    fileId: String(row.file_id),
    conversationId: textOrUndefined(row.conversation_id),
    kind: row.kind as MediaKind,
    mime: String(row.mime),
    name: unturned(row.name),
    size: Number(row.size),
    width: numberOrUndefined(row.width),
    height: numberOrUndefined(row.height),
    durationMs: numberOrUndefined(row.duration_ms),
    pages: numberOrUndefined(row.pages),
    previewFileId: textOrUndefined(row.preview_file_id),
    description: textOrUndefined(row.description),
    tags: tags.length > 0 ? tags : undefined,
    describedBy: textOrUndefined(row.described_by),
    describedAt: numberOrUndefined(row.described_at),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  });
}
