import { type Stats, statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { masksIn } from '../../security/secrets/masking/values-behind.ts';
import type { Services } from '../../services.ts';
import { connectorFileAt } from '../../storage/connectors/written-connectors.ts';
import { decodeText } from '../files/text-encoding.ts';
import { maskText } from './masking.ts';

type MaskingServices = Pick<Services, 'secrets' | 'paths' | 'outside'>;

const maxWords = 400;
const maxFiles = 20;
const maxFileBytes = mebibyte;

export interface MaskedStep {
  /** A command, or what a coding agent hands to its own tool. */
  text: string;
  cwd?: string;
  /** The files that it writes. Those of a command stand in its text. */
  paths?: readonly string[];
}

/**
 * Why a step must not run that names a file and the mask of a value in it: it would write the mask over the value, or
 * look for what is not there. Only for a step that was allowed, or this would tell what stands in closed files.
 */
export function maskedStepRefusal(
  services: MaskingServices,
  { text: step, cwd, paths = [] }: MaskedStep,
): string | undefined {
  const masks = masksIn(step);
  if (masks.length === 0) return undefined;
  for (const path of paths.length > 0 ? paths.filter(isReadable) : filesNamed(step, cwd, services)) {
    // There, a handle is as good as the value.
    const handlesWork = connectorFileAt(services.paths, path) !== undefined;
    const text = attempt(() => decodeText(readFileSync(path))) ?? '';
    const hidden = new Set(masksIn(maskText(services, text)));
    const mask = masks.find((one) => hidden.has(one) && !text.includes(one) && !(handlesWork && /^secret:/.test(one)));
    if (mask)
      return `Not run: it names ${mask}, which is only how I see a value in ${path}. Written there, it would take the value's place. I change that file by a command that leaves the value's line alone, or write the whole text with files.write, which keeps the values.`;
  }
  return undefined;
}

/** A command that makes a new file of a masked text succeeds, and the file is worth nothing to a program. */
export function masksNote(command: string): string {
  const masks = [...new Set(masksIn(command))].filter((mask) => !/^(?:http|ws)/.test(mask));
  return masks.length > 0
    ? `\n[${masks.join(', ')} went into this command as these words, not as a value. Values go in through env; cp copies a file with its values.]`
    : '';
}

function filesNamed(command: string, cwd: string | undefined, { outside, paths }: MaskingServices): string[] {
  const from = cwd || paths.workspace;
  const words = [...new Set(command.split(/[\s"'`<>|&;()=,{}]+/))]
    .filter((word) => word && word.length < 1024 && !word.includes('://'))
    .slice(0, maxWords)
    .map((word) => word.replace(/^(?:~|\$HOME|\$env:USERPROFILE)(?=[\\/])/i, () => outside.home));
  const entered = words.map((word) => resolve(from, word)).filter((path) => statsOf(path)?.isDirectory());
  const folders = [from, ...entered.slice(0, 5)];
  const named = words.flatMap((word) => (isAbsolute(word) ? word : folders.map((folder) => resolve(folder, word))));
  return [...new Set(named)].filter(isReadable).slice(0, maxFiles);
}

function isReadable(path: string): boolean {
  const stats = statsOf(path);
  return stats?.isFile() === true && stats.size > 0 && stats.size <= maxFileBytes;
}

function statsOf(path: string): Stats | undefined {
  return attempt(() => statSync(path));
}
