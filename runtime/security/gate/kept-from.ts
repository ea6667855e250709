// What an agent wrote for the owner in a 1:1 lies in the workspace like all else, but is nobody else's to read unasked.
import { statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { isFileId } from '../../../common/ids.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { GateRequest, StepOfRun } from './gate-request.ts';
import { noteShown, ownersAlone } from './whose-files.ts';

type Needs = Pick<Services, 'kv' | 'clock' | 'runs' | 'paths'>;

/** Said beside the file's name in the question. */
export const keptText = 'It was written for you in a 1:1.';

/** The test of a path in a turn for others; nothing where all is open. */
export function keptFrom(services: Needs, runId: string | undefined): ((path: string) => boolean) | undefined {
  const people = runId ? colleaguesBehind(services, runId) : [];
  const alone = people.length > 0 ? ownersAlone(services) : undefined;
  if (!alone) return undefined;
  return (path) => {
    const found = alone.of(path);
    return found !== undefined && !people.every((id) => found.shown?.includes(id));
  };
}

/** A tool of this app leaves such files out of a folder that it shows; a coding agent's own would read them all. */
export function isKeptFrom(services: Needs, { path, capability, isFolder, elsewhere, runId }: StepOfRun): boolean {
  const isKept = capability === 'read' && path && !elsewhere ? keptFrom(services, runId) : undefined;
  if (!isKept || !path) return false;
  if (isKept(path)) return true;
  const real = resolveRealPath(path, services.paths.workspace);
  if (isFolder || !attempt(() => statSync(real).isDirectory())) return false;
  return ownersAlone(services)?.paths.some((one) => realPathWithin(real, one) && isKept(one)) === true;
}

/** Once the owner has said yes, they are not asked about the same file for the same people again. */
export function noteGiven(services: Needs, request: GateRequest): void {
  const { capability, path, hands = [], runId, elsewhere, isFolder } = request;
  const people = runId && !elsewhere ? colleaguesBehind(services, runId) : [];
  if (people.length === 0) return;
  const files = [...(capability === 'read' && path ? [path] : []), ...hands.filter((file) => !isFileId(file))];
  // A coding agent reads all that the folder holds.
  const real =
    path && !isFolder && isKeptFrom(services, request) ? resolveRealPath(path, services.paths.workspace) : '';
  const inside = real ? (ownersAlone(services)?.paths.filter((one) => realPathWithin(real, one)) ?? []) : [];
  for (const file of new Set([...files, ...inside])) noteShown(services, file, people);
}
