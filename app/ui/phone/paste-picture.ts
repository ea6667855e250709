import { attempt } from '../../../common/attempt.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asText } from '../../../common/json.ts';
import { base64Length } from '../../../common/methods/files.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { editableFields } from '../controls/listen.ts';
import { bytesOfBase64 } from '../data/files/base64.ts';

const maxPastedChars = base64Length(15 * mebibyte);

/** Hands a picture from the phone's clipboard to the field in focus, as the browser's own paste would. */
export function pastePicture(payload: JsonObject): void {
  const file = pastedImageFile(payload);
  const field = document.activeElement;
  if (!file || !field?.matches(editableFields)) return;
  const clipboardData = new DataTransfer();
  clipboardData.items.add(file);
  field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}

export function pastedImageFile(payload: JsonObject): File | undefined {
  const [data, type] = [asText(payload.data), asText(payload.mime).toLowerCase()];
  if (data.length > maxPastedChars || !/^image\/[a-z\d.+-]+$/.test(type)) return undefined;
  const bytes = attempt(() => bytesOfBase64(data));
  if (!bytes?.length) return undefined;
  const name = lastChars((asText(payload.name).split(/[/\\]/).at(-1) ?? '').trim(), 120);
  const extension = type.slice('image/'.length).split('+')[0] || 'png';
  return new File([bytes], name || `pasted-${Date.now()}.${extension}`, { type });
}
