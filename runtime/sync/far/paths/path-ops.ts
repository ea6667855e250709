import { join } from 'node:path';
import { eachField } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { readFields } from '../../../../common/fields/fields.ts';
import { isFileId } from '../../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { fileMethods } from '../../../../common/methods/files.ts';
import type { ParamsOf, Result } from '../../../../common/methods/methods.ts';
import {
  type PathEntry,
  type PathList,
  type PathRead,
  type PathWritten,
  pathStates,
} from '../../../../common/records/path.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { listPathHere } from '../../../media/paths/list-path-here.ts';
import { pathHere } from '../../../media/paths/path-here.ts';
import { readPathHere } from '../../../media/paths/read-path-here.ts';
import { writePathHere } from '../../../media/paths/write-path-here.ts';
import { storeUpload } from '../../../media/store/store-upload.ts';
import { noteOwners } from '../../../security/gate/whose-files.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';

/** The methods that open a path, by what they are called between PCs. */
export const pathMethods = {
  read: 'files.readPath',
  write: 'files.writePath',
  list: 'files.listPath',
  store: 'files.uploadPath',
  root: 'system.root',
} as const;

export type PathOp = keyof typeof pathMethods;
export type PathParams<Op extends PathOp> = Omit<ParamsOf<(typeof pathMethods)[Op]>, 'device'>;
export type PathResult<Op extends PathOp> = Result<(typeof pathMethods)[Op]>;

type Ops = { [Op in PathOp]: (services: Services, params: PathParams<Op>) => Promise<PathResult<Op>> };

/** On this PC, once it is decided that the caller may. */
export const pathOps: Ops = {
  read: async (services, { path, since }) => readPathHere(pathHere(services, path), since),
  write: async (services, { path, text, base }) => writePathHere(pathHere(services, path), text, base),
  list: async (services, { path }) => listPathHere(pathHere(services, path)),
  store: storePath,
  root: async ({ paths, rootMaps, settings }) => {
    rootMaps.writeRoot();
    const notice = settings.notice();
    const readme = join(paths.data, dataEntries.readme);
    return { path: paths.data, workspace: paths.workspace, readme, notices: notice ? [notice] : [] };
  },
};

/** Here, for the owner in person: what they have opened whole, or written, is no longer others' word alone. */
export async function ownersPathOp<Op extends PathOp>(
  services: Services,
  op: Op,
  params: PathParams<Op>,
): Promise<PathResult<Op>> {
  const { path, text, since } = asObject(params);
  const ownText = () => services.knowledge.ownersText(pathHere(services, asText(path)), asText(text));
  const answer = await pathOps[op](services, op === 'write' ? { ...params, text: ownText() } : params);
  // A pane that only looks again may be out of sight.
  const hasSeen = op === 'read' && asObject(answer).state === 'text' && since === undefined;
  if (hasSeen || op === 'write') noteOwners(services, pathHere(services, asText(path)));
  return answer;
}

async function storePath(services: Services, { path: given, unasked }: PathParams<'store'>) {
  const path = pathHere(services, given);
  // Agents can read the store's folder, so a path in an agent's block would be a way round the read switch.
  const step = { agentId: '', runId: undefined, capability: 'read', path } as const;
  if (unasked && services.security.check(step) !== 'open') {
    throw new OstrelError('forbidden', 'Agents may not read this file.', { details: { closedToAgents: true } });
  }
  // Whoever says whether it was asked for only shows it, and makes a new copy whenever the file has changed.
  const keptMs = unasked === undefined ? undefined : dayMs;
  return storeUpload(services, () => services.files.putPath(path), keptMs);
}

/** What another PC answers, which may run another version; nothing where it says too little. */
export const pathAnswers: { [Op in PathOp]: (answer: unknown) => PathResult<Op> | undefined } = {
  read(answer) {
    const { state, text, near } = asObject(answer);
    const known = pathStates.find((one) => one === state);
    const written = pathAnswers.write(answer);
    if (!written || !known || (known === 'text' && typeof text !== 'string')) return undefined;
    return eachField<PathRead>({ ...written, state: known, text: textIn(text), near: nearIn(near) });
  },
  write(answer) {
    const { path, size, stamp } = asObject(answer);
    if (typeof path !== 'string' || typeof stamp !== 'string') return undefined;
    return eachField<PathWritten>({ path, size: asNumber(size) ?? 0, stamp });
  },
  list(answer) {
    const { path, parent, entries, total, missing, near } = asObject(answer);
    if (typeof path !== 'string' || !Array.isArray(entries)) return undefined;
    const known = entriesIn(entries);
    return eachField<PathList>({
      path,
      parent: textIn(parent),
      entries: known,
      total: Math.max(asNumber(total) ?? 0, known.length),
      missing: missing === true || undefined,
      near: nearIn(near),
    });
  },
  store(answer) {
    const { id, name, mime, size, createdAt, textPreview, width, height, durationMs } = asObject(answer);
    if (!isFileId(id)) return undefined;
    return eachField<StoredFile>({
      id,
      name: asText(name),
      mime: asText(mime),
      size: asNumber(size) ?? 0,
      createdAt: asNumber(createdAt) ?? 0,
      textPreview: asText(textPreview) || undefined,
      width: asNumber(width),
      height: asNumber(height),
      durationMs: asNumber(durationMs),
    });
  },
  root(answer) {
    const { path, workspace, readme, notices } = asObject(answer);
    if (typeof path !== 'string' || typeof workspace !== 'string') return undefined;
    const read = { path, workspace, readme: asText(readme), notices: Array.isArray(notices) ? notices : [] };
    return eachField<PathResult<'root'>>(read);
  },
};

function textIn(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function nearIn(near: unknown): PathEntry[] | undefined {
  return near === undefined ? undefined : entriesIn(near);
}

function entriesIn(entries: unknown): PathEntry[] {
  return asObjects(entries).flatMap(({ name, path, folder }) =>
    typeof name === 'string' && typeof path === 'string'
      ? eachField<PathEntry>({ name, path, folder: folder === true })
      : [],
  );
}

/** As they come from another PC. */
export function readPathParams<Op extends PathOp>(op: Op, { device: _, ...sent }: JsonObject): PathParams<Op> {
  if (op === 'root') return {} as PathParams<Op>;
  return readFields(fileMethods[pathMethods[op as Exclude<PathOp, 'root'>]].fields, sent) as PathParams<Op>;
}
