// What the person has typed or picked in a widget and not sent yet.
import { readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';

const parts = ['', '.values', '.files', '.note', '.checked', '.picked', '.pasted'];

export function readWidgetDraft(key: string): unknown {
  return readLocalJson(`ot.draft.${key}`);
}

/** No value removes the draft. */
export function writeWidgetDraft(key: string, value: unknown): void {
  writeLocal(`ot.draft.${key}`, value === undefined ? undefined : JSON.stringify(value));
}

/** A line that is being edited stays in its editor when the person looks elsewhere. */
export function editDraftKey(lineId: string): string {
  return `edit.${lineId}`;
}

export function clearWidgetDrafts(key: string): void {
  for (const part of parts) writeWidgetDraft(key + part, undefined);
}
