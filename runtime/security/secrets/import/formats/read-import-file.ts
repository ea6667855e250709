import { throwBadRequest } from '../../../../../common/errors.ts';
import { isPlainObject, tryParseJson } from '../../../../../common/json.ts';
import { maxImportChars } from '../../../../../common/records/secret.ts';
import { parseSecretsText } from '../../../../../common/secrets/parse-secrets-text.ts';
import { minValueChars } from '../../masking/spelling.ts';
import { readBitwardenJson } from './bitwarden-json.ts';
import { fitItem } from './fit-item.ts';
import { envFormat, jsonFormat } from './format-names.ts';
import type { ImportItem, ReadEntry, SkippedEntry } from './import-item.ts';
import { checkEntryCount, skippedEntry } from './import-item.ts';
import { keyValueSkipReason } from './named-values.ts';
import { readPasswordCsv } from './password-csv.ts';

interface ImportFile {
  format: string;
  items: ImportItem[];
  skipped: SkippedEntry[];
}

/** A refusal is always in our own words: a parser's would quote the file, and with it a password. */
export function readImportFile(text: string, fileName?: string): ImportFile {
  if (text.length > maxImportChars) throwBadRequest('The file is too large (at most 5 MB).');
  const { format, entries } = readEntries(text, fileName);
  return {
    format,
    items: entries.filter((entry) => entry.type !== 'skipped').map(fitItem),
    skipped: entries.filter((entry) => entry.type === 'skipped'),
  };
}

function readEntries(text: string, fileName?: string): { format: string; entries: ReadEntry[] } {
  const start = text.trimStart();
  if (start.startsWith('{')) return readJson(start);
  if (/^<(?:\?xml|KeePassFile)/i.test(start)) {
    throwBadRequest('KeePass XML is not read. In KeePass or KeePassXC export as CSV and choose that file.');
  }
  const entries = readPairs(text);
  return entries ? { format: envFormat, entries } : readPasswordCsv(text, fileName);
}

function readJson(text: string): { format: string; entries: ReadEntry[] } {
  const file = tryParseJson(text);
  if (!isPlainObject(file)) throwBadRequest('The JSON file could not be read.');
  // An export that is locked by a password has no list of items at all.
  if (file.encrypted === true) {
    throwBadRequest(
      'This Bitwarden export is encrypted. Export it again as "JSON" or ".csv" (not the encrypted format).',
    );
  }
  if (Array.isArray(file.items)) return { format: 'Bitwarden', entries: readBitwardenJson(file, file.items) };
  const entries =
    readPairs(text) ??
    throwBadRequest(
      'This JSON file is no Bitwarden export and no list of names with text values. Export the passwords as CSV and choose that file.',
    );
  return { format: jsonFormat, entries };
}

function readPairs(text: string): ReadEntry[] | undefined {
  const pairs = parseSecretsText(text);
  checkEntryCount(pairs?.length ?? 0);
  return pairs?.map(({ name, value }) => {
    const reason = keyValueSkipReason({ name, value }, minValueChars);
    return reason ? skippedEntry(name, reason) : { type: 'value', name, value };
  });
}
