import { join } from 'node:path';
import { sha256Hex } from '../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import type { ToolContext } from '../tool-context.ts';

/** Keeps the whole of a masked text of which an answer shows only a part, and says how the agent reads it. */
export function wholeInFile({ services, runId }: Pick<ToolContext, 'services' | 'runId'>, text: string): string {
  const file = join(services.paths.temp, scratchNames.commands, runId, `${sha256Hex(text).slice(0, 12)}.txt`);
  const keep = () => {
    writeFileAtomic(file, text);
    return `files.read ${JSON.stringify({ path: file })} shows all of it`;
  };
  return guarded(services.log, 'long output not kept', keep, { runId }) ?? 'the rest could not be kept';
}
