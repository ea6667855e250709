import type { OfficeKind } from '../facts/file-types.ts';
import { convertExcel } from './convert-excel.ts';
import { convertSlides } from './convert-slides.ts';
import { convertWord } from './convert-word.ts';
import { OfficePackage } from './office-package.ts';
import { OfficeText, officeLimits } from './office-text.ts';

const converters = { docx: convertWord, xlsx: convertExcel, pptx: convertSlides };

/** Markdown; empty for a file that is too large or cannot be read. */
export async function readOfficeText(bytes: Buffer, kind: OfficeKind): Promise<string> {
  if (bytes.length > officeLimits.bytes) return '';
  const text = new OfficeText();
  try {
    await converters[kind](new OfficePackage(bytes), text);
  } catch {
    if (!text.truncated) return '';
  }
  return text.toString();
}
