import { LenientJsonError } from './dialect.ts';
import { LenientJsonReader } from './lenient-json-reader.ts';

const smartQuotes = /[“”„″]/g;

/** The values that stand one after another in a text. Throws `LenientJsonError`. */
export function parseLenientJson(written: string): unknown[] {
  const text = written.replace(/^\ufeff/, '');
  try {
    return readLenientValues(text);
  } catch (firstError) {
    const straightened = text.replace(smartQuotes, '"');
    if (straightened === text) throw firstError;
    try {
      return readLenientValues(straightened);
    } catch {
      throw firstError;
    }
  }
}

function readLenientValues(text: string): unknown[] {
  const reader = new LenientJsonReader(text);
  if (!reader.peek()) throw new LenientJsonError('empty block', 0);
  const values = [reader.value()];
  while (reader.peek(',;')) values.push(reader.value());
  return values;
}
