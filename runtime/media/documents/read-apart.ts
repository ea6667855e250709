import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';

/** As text, of a picture at the size that models take. */
export const maxPictureBytes = 16 * mebibyte;

/** The PDF library and its canvas run in a process of their own: a hostile file can keep it busy or fill its memory, but not ours. */
export function readApart(
  program: string,
  numbers: readonly number[],
  bytes: Uint8Array,
  { what, ms, maxBuffer = maxPictureBytes }: { what: string; ms: number; maxBuffer?: number },
): Promise<JsonObject> {
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  return new Promise((resolve, reject) => {
    const child = execFile(
      process.execPath,
      ['--max-old-space-size=512', program, library, ...numbers.map(String)],
      { env: {}, timeout: ms, maxBuffer, killSignal: 'SIGKILL', windowsHide: true },
      (error, output) => {
        if (error?.killed) reject(new OstrelError('timeout', `The ${what} took too long to read.`));
        else resolve(asObject(tryParseJson(output)));
      },
    );
    // A reader that ends early closes its input; its answer says why.
    child.stdin?.on('error', () => {}).end(bytes);
  });
}
