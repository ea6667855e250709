// What a tool answered at more length than a model reads at once lies whole in the scratch folder of its turn.
import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import type { ToolContext } from '../tool-context.ts';

const outputName = /^answer-[\da-f]{12}\.txt$/;
const keptMs = 7 * dayMs;

/** Keeps the whole of a masked text of which an answer shows only a part, and says how the agent reads it. */
export function wholeInFile({ services, runId }: Pick<ToolContext, 'services' | 'runId'>, text: string): string {
  const { runs, log, paths } = services;

  // What is said at home is left nowhere for agents elsewhere to read.
  if (isNearbyTurn(runs.get(runId))) return 'a narrower call shows them';
  const keep = () => {
    const file = join(folderOf(paths), runId, `answer-${sha256Hex(text).slice(0, 12)}.txt`);
    removeOld(services);
    writeFileAtomic(file, text);
    return `files.read ${JSON.stringify({ path: file })} shows all of it`;
  };
  return guarded(log, 'long output not kept', keep, { runId }) ?? 'they could not be kept';
}

/** Removes those that hold what is being forgotten. */
export function* removeOutputs({ paths }: Pick<Services, 'paths'>, test: (text: string) => boolean): Turns<void> {
  for (const file of outputsIn(paths)) {
    const text = attempt(() => readFileSync(file, 'utf8'));
    if (text && test(text)) rmSync(file, { force: true });
    yield;
  }
}

function removeOld({ paths, clock }: Pick<Services, 'paths' | 'clock'>): void {
  for (const file of outputsIn(paths)) {
    const writtenAt = attempt(() => statSync(file))?.mtimeMs ?? 0;
    if (clock.now() - writtenAt > keptMs) attempt(() => rmSync(file, { force: true }));
  }
}

/** By their names alone: agents write in this folder, too, and may have put a link to another one in its place. */
function outputsIn(paths: Services['paths']): string[] {
  const namesIn = (folder: string) => attempt(() => readdirSync(folder)) ?? [];
  return namesIn(folderOf(paths)).flatMap((turn) => {
    const folder = join(folderOf(paths), turn);
    return namesIn(folder).flatMap((name) => (outputName.test(name) ? join(folder, name) : []));
  });
}

function folderOf({ temp }: Services['paths']): string {
  return join(temp, scratchNames.commands);
}
