import { chmodSync, lstatSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { rejectedPath } from '../../../storage/text-files/rejected-file.ts';
import type { TextDocument } from '../../../storage/text-files/text-document.ts';
import type { SecretVault } from '../secret-vault.ts';
import { maskForFile } from './catalog-entries.ts';

const maxMaskedBytes = 16 * mebibyte;

/** Keeps a file that the app cannot use as the rejected copy, masked as far as it can be read. Throws when it cannot. */
export function keepUnusable(
  vault: SecretVault,
  document: Pick<TextDocument, 'file' | 'keepRejected' | 'writeRejected'>,
): void {
  const status = lstatSync(document.file);
  const bytes =
    status.isFile() && status.size <= maxMaskedBytes ? attempt(() => readFileSync(document.file)) : undefined;
  const isUtf16 = bytes?.[0] === 0xff && bytes[1] === 0xfe;
  const text = bytes?.toString(isUtf16 ? 'utf16le' : 'utf8') ?? '';
  const masked = maskForFile(vault, text);
  if (masked !== text) document.writeRejected(masked);
  else if (!document.keepRejected()) throw new Error('The file could not be moved aside.');
  else if (status.isFile()) attempt(() => chmodSync(rejectedPath(document.file), 0o600));
}
